/** Server names as SQL Server tools write them: `.`, `(local)`, `localhost\SQLEXPRESS`, `tcp:host,1433`. */
import { hostname } from 'node:os';

export interface ServerAddress {
  host: string;
  instance: string | null;
  port: number | null;
  /** It names this computer. */
  local: boolean;
}

export function readAddress(name: string): ServerAddress {
  const [, host = '', instance = null, port = null] =
    /^(?:tcp:)?([^\\,]*)(?:\\([^,]*))?(?:,\s*(\d+))?$/i.exec(name.trim()) ?? [null, name];
  const own = ['', '.', '(local)', 'localhost', '127.0.0.1', '::1', hostname().toLowerCase()];
  const local = own.includes(host.trim().toLowerCase());
  return {
    host: local ? '127.0.0.1' : host.trim(),
    instance: instance?.trim() || null,
    port: port === null ? null : Number(port),
    local,
  };
}
