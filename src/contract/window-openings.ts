/** Windows that one window opens from another. */

import { withArgument } from './forms.ts';

export const openingRequests = {
  openWarehousePickerWindow: withArgument<{ search: string }, void>(),
};
