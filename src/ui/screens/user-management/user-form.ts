/** One user as administrators edit him. */

import type { AppUser } from '../../../contract/company.ts';

export interface UserForm {
  /** Null for a new user. */
  id: number | null;
  previousUsername: string;
  username: string;
  displayName: string;
  password: string;
  passwordConfirmation: string;
  isAdmin: boolean;
  isActive: boolean;
}

export const newUserForm = (): UserForm => ({
  id: null,
  previousUsername: '',
  username: '',
  displayName: '',
  password: '',
  passwordConfirmation: '',
  isAdmin: false,
  isActive: true,
});

/** What a fresh list says of a user; the passwords typed for him stay. */
export const storedFieldsOf = ({ username, displayName, isAdmin, isActive }: AppUser) => ({
  previousUsername: username,
  username,
  displayName,
  isAdmin,
  isActive,
});

export const userFormOf = (user: AppUser): UserForm => ({
  ...newUserForm(),
  id: user.id,
  ...storedFieldsOf(user),
});

const MINIMUM_PASSWORD_LENGTH = 6;

export const findPasswordFault = (
  { password, passwordConfirmation }: UserForm,
  tooShort = 'كلمة المرور الجديدة يجب ألا تقل عن 6 أحرف',
): string => {
  if (password.length < MINIMUM_PASSWORD_LENGTH) return tooShort;
  return password === passwordConfirmation ? '' : 'تأكيد كلمة المرور غير مطابق';
};

/** The first fault, or the empty text. The host checks again. */
export const findUserFault = (form: UserForm): string => {
  if (!form.username.trim()) return 'أدخل اسم المستخدم';
  return form.id === null ? findPasswordFault(form, 'كلمة المرور يجب ألا تقل عن 6 أحرف') : '';
};
