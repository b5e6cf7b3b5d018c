/** A second desktop that creates company files when it is told to: see second-desktop.ts. */
import type { NewCompany } from '../src/contract/company.ts';
import { createCompanyFile } from '../src/company/creation.ts';
import { startDataAccess } from '../src/data/start.ts';
import { connectToTestServer } from './company.ts';

const { TEST_PORT = '', TEST_USER = '', TEST_PASSWORD = '', TEST_FOLDER = '' } = process.env;

startDataAccess({
  userDataFolder: TEST_FOLDER,
  protectedStorage: {
    isAvailable: () => true,
    protect: (text) => Buffer.from(text),
    unprotect: (bytes) => bytes.toString(),
  },
  sendEvent: () => undefined,
  localSignIn: () => ({ user: TEST_USER, password: TEST_PASSWORD }),
});
await connectToTestServer(TEST_PORT);
process.on('message', (form: NewCompany) => {
  void createCompanyFile(form).then(({ company }) => process.send!(company.database));
});
process.send!('ready');
