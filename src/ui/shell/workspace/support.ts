/** The ways to the people who help: a mail that is half written, and a chat. */

import {
  SUPPORT_CHAT_URL,
  SUPPORT_EMAIL_ADDRESS,
  SUPPORT_MAIL_COMPOSE_URL,
  SUPPORT_MAIL_SUBJECT,
} from '../../../shared/support.ts';
import { ask } from '../../bridge.ts';

export function buildSupportMailUrl(databaseName: string): string {
  const body = [
    'مرحباً فريق الدعم،',
    '',
    'أحتاج مساعدة في برنامج مورفان للمحاسبة.',
    '',
    `قاعدة البيانات: ${databaseName || 'غير محددة'}`,
    '',
    'تفاصيل المشكلة:',
    '',
  ].join('\n');
  const message = { view: 'cm', fs: '1', to: SUPPORT_EMAIL_ADDRESS, su: SUPPORT_MAIL_SUBJECT, body };
  const address = new URL(SUPPORT_MAIL_COMPOSE_URL);
  address.search = String(new URLSearchParams(message));
  return address.href;
}

const isSupportAddress = (address: string): boolean =>
  [SUPPORT_MAIL_COMPOSE_URL, SUPPORT_CHAT_URL].includes(address.split('?', 1)[0]!);

/** The host opens it in the user's browser. Where that fails, the page does, but only for the addresses of support. */
export async function openExternalLink(address: string): Promise<void> {
  const answer = await ask('openExternalUrl', address);
  if (!answer.ok && isSupportAddress(address)) window.open(address, '_blank', 'noopener,noreferrer');
}

export const openSupportChat = (): Promise<void> => openExternalLink(SUPPORT_CHAT_URL);
