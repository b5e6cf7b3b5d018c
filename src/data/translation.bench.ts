import { prepareSqlServerStatement } from './dialect/prepare.ts';

const statements: [name: string, text: string, values: unknown[]][] = [
  ['keyed read', 'SELECT id, name, is_active FROM warehouses WHERE id = $1', [5]],
  [
    'insert of 24 columns',
    `INSERT INTO sales_invoice_lines (${Array.from({ length: 24 }, (_, n) => `column_number_${n}`).join(', ')})
     VALUES (${Array.from({ length: 24 }, (_, n) => `$${n + 1}`).join(', ')}) RETURNING id`,
    Array.from({ length: 24 }, (_, n) => n),
  ],
  [
    'upsert',
    `INSERT INTO app_settings (setting_key, setting_value, updated_at) VALUES ($1, $2::jsonb, NOW())
     ON CONFLICT (setting_key) DO UPDATE SET setting_value = EXCLUDED.setting_value, updated_at = NOW()`,
    ['a', '{}'],
  ],
];

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const request = { input: () => undefined };
  for (const [name, text, values] of statements) {
    const rounds = 20_000;
    let start = 0;
    for (let round = -rounds; round < rounds; round += 1) {
      if (round === 0) start = performance.now();
      prepareSqlServerStatement(request, text, values);
    }
    const microseconds = ((performance.now() - start) * 1000) / rounds;
    row(`translate a statement: ${name}`, `${microseconds.toFixed(1)} µs`, '20 µs');
  }
}
