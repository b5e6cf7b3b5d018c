/** The surface's own files: built beside the program, or compiled on the spot when it runs from its sources. */

import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import settings from './surface/build.json' with { type: 'json' };

export interface SurfaceFiles {
  files: Map<string, Buffer>;
  /** Changes with any of them, so that browsers may keep them for good. */
  mark: string;
}

let ready: Promise<SurfaceFiles> | undefined;

export function surfaceFiles(): Promise<SurfaceFiles> {
  return (ready ??= read());
}

async function read(): Promise<SurfaceFiles> {
  const folder = join(import.meta.dirname, 'surface');
  const files = new Map<string, Buffer>();
  if (existsSync(join(folder, 'surface.js'))) {
    for (const name of readdirSync(folder)) files.set(name, readFileSync(join(folder, name)));
  } else {
    const { build } = await import('esbuild');
    const options = {
      ...settings,
      format: 'iife',
      absWorkingDir: folder,
      outdir: folder,
      write: false,
    } as const;
    for (const file of (await build(options)).outputFiles)
      files.set(basename(file.path), Buffer.from(file.contents));
  }
  const hash = createHash('sha256');
  for (const content of files.values()) hash.update(content);
  return { files, mark: hash.digest('hex').slice(0, 12) };
}
