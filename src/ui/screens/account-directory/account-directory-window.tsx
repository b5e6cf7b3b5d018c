/** The chart of accounts: as a directory, and as the picker that hands an account back to another window. */

import type { ScreenProps } from '../../routes.ts';
import { AccountDirectory } from './account-directory.tsx';
import { AccountPicker } from './account-picker.tsx';

export default function AccountDirectoryWindow({ isPicker, ...props }: ScreenProps & { isPicker?: boolean }) {
  return isPicker ? <AccountPicker {...props} /> : <AccountDirectory {...props} />;
}
