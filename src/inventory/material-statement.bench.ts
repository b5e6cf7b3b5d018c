/** The statement of a material with 20,000 movements, as its window reads it. */
import { openTestCompany } from '../../tests/company.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { readFinishedMaterialStatement } from './material-statement.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  await company.query(
    'UPDATE sales_invoice_lines SET material_id = 1 WHERE line_no = 3 AND invoice_id <= 20000',
  );
  const read = (fromDate: string) => () =>
    readFinishedMaterialStatement(company.databaseName, { materialId: 1, fromDate, toDate: '2026-12-31' });
  row('Statement of a material with 20,000 movements', await measureAsync(read('')), '1 s');
  row('… in its last year', await measureAsync(read('2026-01-01')), '1 s');
  await company.close();
}
