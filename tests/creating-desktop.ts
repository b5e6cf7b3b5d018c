/** A second desktop that creates company files when it is told to: see second-desktop.ts. */
import type { NewCompany } from '../src/contract/company.ts';
import { createCompanyFile } from '../src/company/creation.ts';
import { connectSecondDesktop } from './company.ts';

await connectSecondDesktop();
process.on('message', (form: NewCompany) => {
  void createCompanyFile(form).then(({ company }) => process.send!(company.database));
});
process.send!('ready');
