/** The company file itself, its users with their roles and sessions, and the log of what they did. */
import { bit, identity, longText, now, references, smallint, table, text, timestamp } from './engine/form.ts';
import { ensures } from './engine/prepare-tables.ts';

/** One row. */
export const companyProfile = table(
  'company_profile',
  {
    id: smallint().default(1).primaryKey(),
    descriptive_name: text().required(),
    database_name: text().required().unique(),
    created_at: timestamp().default(now),
  },
  { checks: { one_company_profile: 'id = 1' } },
);

export const appUsers = table(
  'app_users',
  {
    id: identity(),
    username: text().required(),
    password_salt: text(),
    password_hash: text(),
    recovery_salt: text(),
    recovery_hash: text(),
    is_admin: bit().default(true),
    created_at: timestamp().default(now),
    display_name: text(200),
    is_active: bit().default(true, 'df_app_users_is_active'),
    updated_at: timestamp().default(now, 'df_app_users_updated_at'),
    last_login_at: timestamp(),
    password_changed_at: timestamp(),
  },
  {
    indexes: { ix_app_users_login: ['username', 'is_active'] },
    fill: [
      `UPDATE dbo.app_users SET display_name = LEFT(username, 200) WHERE LTRIM(RTRIM(COALESCE(display_name, N''))) = N'';`,
    ],
  },
);

export const roles = table('roles', {
  id: identity(),
  role_code: text(50).required().unique(),
  role_name: text(150).required(),
  is_system: bit().default(false),
  is_active: bit().default(true),
});

export const permissions = table('permissions', {
  id: identity(),
  permission_code: text(100).required().unique(),
  permission_name: text(200).required(),
  module_name: text(80).required(),
});

export const userRoles = table(
  'user_roles',
  {
    user_id: references(appUsers).required(),
    role_id: references(roles).required(),
    assigned_at: timestamp().default(now),
  },
  { primaryKey: { columns: ['user_id', 'role_id'] } },
);

export const rolePermissions = table(
  'role_permissions',
  {
    role_id: references(roles).required(),
    permission_id: references(permissions).required(),
  },
  { primaryKey: { columns: ['role_id', 'permission_id'] } },
);

export const userSessions = table(
  'user_sessions',
  {
    id: identity(),
    user_id: references(appUsers).required(),
    session_token_hash: text(128).required().unique(),
    computer_name: text(200),
    ip_address: text(80),
    signed_in_at: timestamp().default(now),
    last_seen_at: timestamp().default(now),
    signed_out_at: timestamp(),
    signed_out_reason: text(80),
  },
  { indexes: { ix_user_sessions_active: ['signed_out_at', 'last_seen_at', 'user_id'] } },
);

export const auditLog = table(
  'audit_log',
  {
    id: identity(),
    user_id: references(appUsers),
    action_name: text(100).required(),
    entity_type: text(100).required(),
    entity_id: text(100),
    before_data: longText(),
    after_data: longText(),
    computer_name: text(200),
    created_at: timestamp().default(now),
  },
  { indexes: { ix_audit_log_entity: ['entity_type', 'entity_id', 'created_at'] } },
);

export const ensureUserRecoverySchema = ensures(appUsers);
