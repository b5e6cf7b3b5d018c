/** One user as administrators edit him. */

import type { AppUser, UserIdentity } from '../../../contract/company.ts';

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
  /** What was read of him last. */
  loaded: UserIdentity | null;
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
  loaded: null,
});

const identityOf = ({ username, displayName, isAdmin, isActive }: UserIdentity): UserIdentity => ({
  ...{ username, displayName, isAdmin, isActive },
});

export const userFormOf = (user: AppUser): UserForm => ({
  ...newUserForm(),
  ...identityOf(user),
  id: user.id,
  previousUsername: user.username,
  loaded: identityOf(user),
});

/** What a fresh list says of him, where nobody has typed anything else. The host compares what both have changed. */
export function withFreshUser(shown: UserForm, user: AppUser): UserForm {
  const [fresh, before] = [identityOf(user), shown.loaded ?? identityOf(user)];
  const typed = (Object.keys(fresh) as (keyof UserIdentity)[]).filter((name) => shown[name] !== before[name]);
  const pick = (from: UserIdentity) => Object.fromEntries(typed.map((name) => [name, from[name]]));
  return {
    ...{ ...shown, ...fresh, ...pick(shown) },
    previousUsername: user.username,
    loaded: { ...fresh, ...pick(before) },
  };
}

/** After a save: what is typed by now is compared with what is stored. */
export const withSavedUser = (shown: UserForm, user: AppUser): UserForm => ({
  ...shown,
  loaded: identityOf(user),
});

export function isTyped(form: UserForm): boolean {
  const untouched = { ...newUserForm(), ...form.loaded };
  const names = [
    'username',
    'displayName',
    'password',
    'passwordConfirmation',
    'isAdmin',
    'isActive',
  ] as const;
  return names.some((name) => form[name] !== untouched[name]);
}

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
