/** The server reports what is wrong with a constraint first, and then that it was not made. */
import { SqlError } from '../../types.ts';

export function refusal(number: number, message: string): SqlError {
  return new SqlError(1750, 'Could not create constraint or index. See previous errors.', 16, [
    new SqlError(number, message),
  ]);
}
