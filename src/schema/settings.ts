/** The small settings of a company file: a name and a JSON object each. */
import { longText, now, table, text, timestamp } from './engine/form.ts';

export const appSettings = table('app_settings', {
  setting_key: text().primaryKey(),
  setting_value: longText().default('{}'),
  updated_at: timestamp().default(now),
});
