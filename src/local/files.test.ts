/*
 * Runs both ways of writing a file against one path in a real temporary folder, so each
 * expectation builds on what the calls before it left there.
 */
import { mkdtempSync, readFileSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { makeFileOnce, replaceFile } from './files.ts';

const folder = mkdtempSync(join(tmpdir(), 'files-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a file that is made once keeps its first content, and no draft stays', () => {
  const path = join(folder, 'key');
  makeFileOnce(path, 'first');
  makeFileOnce(path, 'second');
  expect(readFileSync(path, 'utf8')).toBe('first');
  replaceFile(path, 'third');
  expect(readFileSync(path, 'utf8')).toBe('third');
  // A leftover draft would show up here as a second name beginning with "key.".
  expect(readdirSync(folder)).toEqual(['key']);
});
