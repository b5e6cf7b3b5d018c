/** Who did what to users and sessions. */
import type { SqlServerClient } from '../data/server/client.ts';
import { cleanText } from '../shared/values.ts';

export interface AuditEntry {
  /** Who acts. */
  userId: number | null | undefined;
  action:
    | 'user.create'
    | 'user.update'
    | 'user.password_reset'
    | 'session.disconnect'
    | 'session.login'
    | 'session.logout';
  entityType: 'app_user' | 'user_session';
  entityId: number;
  before?: object;
  after?: object;
  computerName: string;
}

export async function writeAudit(client: SqlServerClient, entry: AuditEntry): Promise<void> {
  const asJson = (value: object | undefined) => (value ? JSON.stringify(value) : null);
  await client.query(
    `INSERT INTO audit_log (user_id, action_name, entity_type, entity_id, before_data, after_data, computer_name)
VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [
      entry.userId || null,
      entry.action,
      entry.entityType,
      String(entry.entityId),
      asJson(entry.before),
      asJson(entry.after),
      cleanText(entry.computerName) || null,
    ],
  );
}
