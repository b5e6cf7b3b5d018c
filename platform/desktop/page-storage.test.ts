import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createPageStorage } from './page-storage.ts';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'storage-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const written = () => new Promise((done) => setTimeout(done, 20));

it('keeps what two programs of one user change at the same time', async () => {
  const file = join(folder, 'page-storage.json');
  const [one, two] = [createPageStorage(file), createPageStorage(file)];
  one.change('keys of the first company', 'F1');
  one.change('width', '200');
  await written();
  two.change('keys of the second company', 'F2');
  two.change('width', '300');
  await written();
  one.change('keys of the first company', null);
  await written();
  expect(createPageStorage(file).all()).toEqual({ 'keys of the second company': 'F2', width: '300' });
  two.change(null, null);
  await written();
  expect(createPageStorage(file).all()).toEqual({});
});

it('writes all that it knows where the file can not be read', async () => {
  const file = join(folder, 'page-storage.json');
  const storage = createPageStorage(file);
  storage.change('keys of the first company', 'F1');
  await written();
  writeFileSync(file, '{');
  storage.change('width', '200');
  await written();
  expect(createPageStorage(file).all()).toEqual({ 'keys of the first company': 'F1', width: '200' });
});
