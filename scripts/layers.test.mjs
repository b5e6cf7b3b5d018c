import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { inProject, runPackage } from './common.mjs';

const cases = [
  {
    file: 'src/data/upward.ts',
    imports: 'src/masters/target.ts',
    refused: 'src/data may import src/shared, src/contract, src/local',
  },
  {
    file: 'src/inventory/upward.ts',
    imports: 'src/accounting/target.ts',
    refused:
      'src/inventory may import src/shared, src/contract, src/local, src/data, src/schema, src/settings, src/masters',
  },
  {
    file: 'src/shared/upward.ts',
    imports: 'src/contract/target.ts',
    refused: 'src/shared may import no other folder',
  },
  {
    file: 'src/ui/reaching.ts',
    imports: 'src/data/target.ts',
    refused: 'src/ui may import src/shared, src/contract',
  },
  {
    file: 'src/data/direct.ts',
    imports: 'platform/sqlserver/target.ts',
    refused: 'src/data may import src/shared, src/contract, src/local',
  },
  {
    file: 'platform/desktop/back.ts',
    imports: 'src/shared/target.ts',
    refused: 'platform may import no other folder',
  },
  { file: 'src/masters/down.ts', imports: 'src/data/target.ts' },
  { file: 'src/ui/names.ts', imports: 'src/contract/target.ts' },
  { file: 'src/host/start.ts', imports: 'platform/desktop/target.ts' },
  { file: 'src/data/beside.test.ts', imports: 'platform/sqlserver/target.ts' },
];

let folder;
let report;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'layers-'));
  cpSync(inProject('tsconfig.json'), join(folder, 'tsconfig.json'));
  for (const { file, imports } of cases) {
    write(imports, 'export type Target = 1;\n');
    write(
      file,
      `import type { Target } from '${relative(dirname(file), imports).replaceAll('\\', '/')}';\nexport type Own = Target;\n`,
    );
  }
  write('src/local/one.ts', "import { two } from './two.ts';\nexport const one = () => two;\n");
  write('src/local/two.ts', "import { one } from './one.ts';\nexport const two = () => one;\n");
  const config = inProject('.dependency-cruiser.mjs');
  report = (
    await runPackage(
      'dependency-cruiser/bin/dependency-cruise.mjs',
      ['src', 'platform', '--config', config],
      {
        quiet: true,
        cwd: folder,
      },
    )
  ).output;
});

afterAll(() => rmSync(folder, { recursive: true }));

const write = (path, text) => {
  mkdirSync(join(folder, dirname(path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};

test.each(cases)('$file imports $imports', ({ file, refused }) => {
  const lines = report.split('\n').filter((line) => line.includes(`: ${file}`));
  if (refused) expect(lines).toEqual([expect.stringContaining(`${refused}: `)]);
  else expect(lines).toEqual([]);
});

test('circles are refused', () => {
  expect(report).toContain('no circles: src/local/one.ts');
});
