/** Which folder may import which, lowest first: each may import those before it. */

const order = [
  'src/shared',
  'src/contract',
  'src/local',
  'src/data',
  'src/schema',
  'src/settings',
  'src/masters',
  'src/inventory',
  'src/accounting',
  'src/documents',
  'src/maintenance',
  'src/company',
  'src/host',
];

const allowed = {
  ...Object.fromEntries(order.map((folder, index) => [folder, order.slice(0, index + 1)])),
  'src/ui': ['src/shared', 'src/contract', 'src/ui'],
  platform: ['platform'],
};
// Start-up hands the platform to everything else.
allowed['src/host'].push('platform');

const inside = (folders) => `^(${folders.join('|')})/`;

/** Tests and benches stand beside their subject and may use everything. */
const tests = '\\.(test|bench)\\.tsx?$';

const layers = Object.entries(allowed).map(([folder, folders]) => {
  const others = folders.filter((other) => other !== folder);
  return {
    name: `${folder} may import ${others.join(', ') || 'no other folder'}`,
    severity: 'error',
    from: { path: inside([folder]), pathNot: tests },
    to: { path: '^(src|platform|tests|scripts)/', pathNot: inside(folders) },
  };
});

export default {
  forbidden: [
    ...layers,
    { name: 'no circles', severity: 'error', from: {}, to: { circular: true } },
    {
      name: 'pages have no Node.js',
      severity: 'error',
      from: { path: inside(['src/shared', 'src/contract', 'src/ui']), pathNot: tests },
      to: { dependencyTypes: ['core'] },
    },
    { name: 'the file exists', severity: 'error', from: {}, to: { couldNotResolve: true } },
    {
      name: 'tests are imported by tests',
      severity: 'error',
      from: { pathNot: `${tests}|^tests/` },
      to: { path: tests },
    },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    tsPreCompilationDeps: true,
    tsConfig: { fileName: 'tsconfig.json' },
    enhancedResolveOptions: {
      exportsFields: ['exports'],
      conditionNames: ['import', 'require', 'node', 'default', 'types'],
    },
  },
};
