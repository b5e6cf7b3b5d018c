/** Statements reach another database through an attachment to the connection of their own. SQLite allows ten. */
import type { OpenDatabase } from '../../context.ts';
import { SqlError } from '../../types.ts';

const mostAttached = 10;
const attachments = new Map<OpenDatabase, OpenDatabase[]>();

const schemaName = (database: OpenDatabase): string => `db${database.opening}`;

export function attach(to: OpenDatabase, other: OpenDatabase): string {
  const list = attachments.get(to) ?? [];
  attachments.set(to, list);
  const name = schemaName(other);
  const place = list.indexOf(other);
  if (place >= 0) {
    list.push(...list.splice(place, 1));
    return name;
  }
  if (list.length === mostAttached) {
    if (to.sqlite.inTransaction) {
      throw new SqlError(701, 'A transaction can reach at most ten other databases on this server.', 17);
    }
    to.sqlite.exec(`detach "${schemaName(list.shift()!)}"`);
  }
  to.sqlite.prepare(`attach ? as "${name}"`).run(other.path);
  list.push(other);
  return name;
}

/** Before a database is closed: no other connection may hold its file. */
export function detachEverywhere(database: OpenDatabase): void {
  attachments.delete(database);
  for (const [from, list] of attachments) {
    const place = list.indexOf(database);
    if (place < 0) continue;
    if (from.sqlite.inTransaction) {
      throw new SqlError(3702, `Cannot drop database "${database.name}" because it is currently in use.`);
    }
    from.sqlite.exec(`detach "${schemaName(database)}"`);
    list.splice(place, 1);
  }
}
