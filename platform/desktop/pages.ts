/** Serves the program's pages, from the folder they were built into or through a development server. */

import { readFile } from 'node:fs/promises';
import { request, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';
import type { Duplex } from 'node:stream';

export interface Pages {
  serve(path: string, from: IncomingMessage, to: ServerResponse): Promise<void>;
  /** The development server's own channel, by which it tells pages that they have changed. */
  upgrade(from: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Links to the pages' style sheets, for the dialogs of the surface. */
  styles(): Promise<string>;
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

export const typeOf = (path: string): string =>
  types[extname(path).toLowerCase()] ?? 'application/octet-stream';

/** `prepare` puts the desktop's own part into the head of each page. */
export function createPages(source: string, prepare: (html: string) => string): Pages {
  return /^https?:\/\//.test(source) ? served(new URL(source), prepare) : built(source, prepare);
}

function built(folder: string, prepare: (html: string) => string): Pages {
  return {
    async serve(path, _from, to) {
      const file = normalize(join(folder, path));
      if (!file.startsWith(normalize(folder + sep))) return void to.writeHead(404).end();
      let content: Buffer;
      try {
        content = await readFile(file);
      } catch {
        return void to.writeHead(404, { 'Content-Type': 'text/plain' }).end(`There is no page file ${path}`);
      }
      const isPage = file.endsWith('.html');
      const keep = path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-store';
      to.writeHead(200, { 'Content-Type': typeOf(file), 'Cache-Control': keep });
      to.end(isPage ? prepare(content.toString('utf8')) : content);
    },
    upgrade: (_from, socket) => void socket.destroy(),
    async styles() {
      const page = await readFile(join(folder, 'index.html'), 'utf8').catch(() => '');
      return (page.match(/<link\b[^>]*>/g) ?? []).filter((link) => /rel="?stylesheet/.test(link)).join('');
    },
  };
}

function served(server: URL, prepare: (html: string) => string): Pages {
  const headersFor = (from: IncomingMessage) => ({
    ...from.headers,
    host: server.host,
    'accept-encoding': 'identity',
  });
  return {
    serve: (_path, from, to) =>
      new Promise((done) => {
        const fail = (error: Error) => {
          if (!to.headersSent) to.writeHead(502, { 'Content-Type': 'text/plain' });
          to.end(`The development server does not answer: ${error.message}`);
          done();
        };
        request(new URL(from.url ?? '/', server), { headers: headersFor(from) }, (answer) => {
          const { 'content-length': _length, ...headers } = answer.headers;
          const isPage = headers['content-type']?.startsWith('text/html') ?? false;
          to.writeHead(
            answer.statusCode ?? 502,
            isPage ? { ...headers, 'cache-control': 'no-store' } : headers,
          );
          if (!isPage) return void answer.pipe(to).on('close', done);
          const parts: Buffer[] = [];
          answer.on('data', (part: Buffer) => parts.push(part));
          answer.on('end', () => {
            to.end(prepare(Buffer.concat(parts).toString('utf8')));
            done();
          });
          answer.on('error', fail);
        })
          .on('error', fail)
          .end();
      }),
    upgrade(from, socket, head) {
      const onward = connect(Number(server.port || 80), server.hostname, () => {
        const headers = Object.entries({ ...from.headers, host: server.host, origin: server.origin });
        onward.write(
          `GET ${from.url} HTTP/1.1\r\n${headers.map(([name, value]) => `${name}: ${String(value)}\r\n`).join('')}\r\n`,
        );
        onward.write(head);
        onward.pipe(socket).pipe(onward);
      });
      onward.on('error', () => socket.destroy());
      socket.on('error', () => onward.destroy());
    },
    styles: () => Promise.resolve('<link rel="stylesheet" href="/look/index.css?direct">'),
  };
}
