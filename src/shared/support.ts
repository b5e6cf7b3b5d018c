/** Where users get help. The host opens no other addresses in the browser than those of these two hosts. */
export const SUPPORT_EMAIL_ADDRESS = 'help@morvane.example';
export const SUPPORT_MAIL_SUBJECT = 'طلب دعم: مورفان للمحاسبة';
export const SUPPORT_PHONE_NUMBER = '+1 202 555 0100';
/** A page that takes a new message from its address. */
export const SUPPORT_MAIL_COMPOSE_URL = 'https://mail.google.com/mail/';
export const SUPPORT_CHAT_URL = 'https://wa.me/12025550100';
