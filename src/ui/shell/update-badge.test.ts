/*
 * Checks the text of the update badge for each state listed. The version appears only once the
 * update is ready, and an empty text stands for nothing to tell.
 */
import { expect, test } from 'vitest';
import type { UpdateStatus } from '../../contract/application.ts';
import { updateStatusText } from './update-badge.tsx';

test.each<[UpdateStatus | null, string]>([
  [{ state: 'ready', version: '2.4.0' }, 'تحديث جاهز v2.4.0'],
  [{ state: 'available' }, 'تحديث متاح'],
  [{ state: 'downloading', version: '2.4.0' }, 'جارٍ تنزيل التحديث'],
  [{ state: 'checking' }, 'جارٍ التحقق'],
  [{ state: 'not-available', error: 'offline' }, ''],
  [null, ''],
])('the badge of %j says "%s"', (status, text) => expect(updateStatusText(status)).toBe(text));
