/** The SQL Server that the program works with. */

export interface SqlServerSettings {
  server: string;
  instance: string;
  /** The catalog of company files. */
  database: string;
  authMode: 'windows' | 'sql';
  user: string;
  encrypt: boolean;
  trustServerCertificate: boolean;
}

export interface SqlServerStatus extends SqlServerSettings {
  ok: boolean;
  state: 'unconfigured' | 'connecting' | 'ready' | 'error';
  hasStoredPassword: boolean;
  /** Who the program connects as. */
  login: string;
  /** What the set-up tool wrote last. */
  details?: string;
  error: string;
}
