/** Signs a user in to a company file, or gives him a new password for his recovery code. */

import { useEffect, useRef, useState } from 'react';
import type { CompanyFile } from '../../../contract/records.ts';
import { SAMPLE_COMPANY_FILES } from '../../../shared/company-files.ts';
import { ask, bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { useEnterKey } from '../../controls/enter-key.ts';
import { Field } from '../../controls/field.tsx';
import { Icon } from '../../controls/icon.tsx';
import { PasswordInput, TextInput } from '../../controls/inputs.tsx';
import { dropKeys, keysWaitFor } from '../../controls/lookups-under-way.ts';
import { StatusLine, type StatusLineProps } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import { useOnFocus } from '../../on-focus.ts';
import { LAST_USER_NAME_KEY, lastUserNameKey, readStored, writeStored } from '../../page-storage.ts';
import type { ScreenProps } from '../../routes.ts';
import { cleanText } from '../../../shared/values.ts';

/** As long as the window's farewell takes. */
const LEAVING_MS = 165;

const PATIENCE_MS = 4000;
const LONG_CHECK = 'بعد تحديث البرنامج يطول ذلك مرة واحدة: يحفظ نسخة من الملف أولاً.';

const noRecovery = { recoveryCode: '', newPassword: '', newPasswordConfirmation: '' };

/** On each desktop mostly the same person works, though not under the same name in all companies. */
const nameOfLastUser = ({ database }: CompanyFile): string =>
  [lastUserNameKey(database), LAST_USER_NAME_KEY]
    .map((key) => cleanText(readStored(localStorage, key)))
    .find(Boolean) ?? 'مدير';

type FieldName = 'username' | 'password' | keyof typeof noRecovery;

export default function PasswordWindow({ onClose }: ScreenProps) {
  const [company, setCompany] = useState<CompanyFile>(SAMPLE_COMPANY_FILES[0]!);
  const [isRecovery, setRecovery] = useState(false);
  const [typedName, setUsername] = useState<string | null>(null);
  const username = typedName ?? nameOfLastUser(company);
  const [password, setPassword] = useState('');
  const [recovery, setRecoveryFields] = useState(noRecovery);
  const sight = useState(false);
  const [status, setStatus] = useState<StatusLineProps>({});
  const [isBusy, setBusy] = useState(false);
  const [isLeaving, setLeaving] = useState(false);

  // Another company may be chosen while this window is open.
  useOnFocus(() => {
    void bridge()
      .getActiveDatabase?.()
      .then((chosen) => chosen && setCompany(chosen));
  });
  useEffect(() => void bridge().setPasswordRecoveryMode?.(isRecovery), [isRecovery]);
  useEffect(() => {
    if (!isLeaving) return;
    const timer = setTimeout(onClose, LEAVING_MS);
    return () => clearTimeout(timer);
  }, [isLeaving, onClose]);

  const leave = () => setLeaving(true);
  const fields = useRef<HTMLDivElement>(null);
  const selectField = (name: FieldName) => {
    const field = fields.current?.querySelector<HTMLInputElement>(`[name="${name}"]`);
    field?.focus();
    field?.select();
  };
  /** The text at fault is selected: typing replaces it. */
  const refuse = (message: string, field: FieldName) => {
    setStatus({ state: 'error', message });
    selectField(field);
  };

  const signIn = async () => {
    setBusy(true);
    setStatus({});
    // What is typed on is for the company: the next window gets it.
    let stay = () => {};
    void keysWaitFor(new Promise<void>((done) => (stay = done)));
    const patience = setTimeout(() => setStatus({ state: 'loading', message: LONG_CHECK }), PATIENCE_MS);
    const answer = await ask('verifyPassword', { database: company, username, password });
    clearTimeout(patience);
    if (answer.ok) {
      for (const key of [lastUserNameKey(company.database), LAST_USER_NAME_KEY])
        writeStored(localStorage, key, answer.user.username);
      return leave();
    }
    dropKeys();
    stay();
    refuse(
      answer.error
        ? describeFailure(answer.error, 'تعذر فتح الملف')
        : 'اسم المستخدم أو كلمة المرور غير صحيحة',
      'password',
    );
    setBusy(false);
  };

  const recover = async () => {
    setStatus({});
    if (!username.trim() || !recovery.recoveryCode.trim())
      return refuse('أدخل اسم المستخدم ورمز الاسترداد.', username.trim() ? 'recoveryCode' : 'username');
    if (recovery.newPassword !== recovery.newPasswordConfirmation)
      return refuse('تأكيد كلمة المرور الجديدة غير مطابق.', 'newPasswordConfirmation');
    setBusy(true);
    const answer = await ask('recoverPassword', { database: company, username, ...recovery });
    setBusy(false);
    if (!answer.ok) return refuse(describeFailure(answer.error, 'تعذر استعادة كلمة المرور.'), 'recoveryCode');
    setPassword(recovery.newPassword);
    setRecoveryFields(noRecovery);
    setRecovery(false);
    setStatus({ state: 'saved', message: 'تم تعيين كلمة المرور. اضغط موافق لفتح الملف.' });
  };

  const act = () => {
    if (!isBusy && !isLeaving) void (isRecovery ? recover() : signIn());
  };
  useEnterKey((focused) => {
    if (focused.closest('button')) return false;
    // Whoever types another name goes on with its password: sent without one, it would be typed on into the name.
    if (focused.matches('[name="username"]') && !isRecovery && password === '') selectField('password');
    else act();
    return true;
  });

  const recoveryField = (name: keyof typeof noRecovery) => ({
    name,
    value: recovery[name],
    onChange: ({ target }: { target: { value: string } }) =>
      setRecoveryFields((fields) => ({ ...fields, [name]: target.value })),
  });

  return (
    <Window
      title={isRecovery ? 'استرداد كلمة المرور' : 'كلمة المرور'}
      icon="lock"
      onClose={leave}
      hideMinimizeAndMaximize
      closeButton={isLeaving ? 'disabled' : undefined}
      isLeaving={isLeaving}
    >
      <div className="window__body window__body--dialog">
        <p className="soft">
          {isRecovery
            ? 'أدخل رمز الاسترداد ثم اختر كلمة مرور جديدة. ويمكن تركها فارغة.'
            : 'يرجى إدخال اسم المستخدم وكلمة المرور لفتح الملف'}
        </p>
        <div className="form" ref={fields}>
          <div className="field">
            <span className="field__label">قاعدة البيانات</span>
            <span className="chip chip--whole">
              <Icon name="database" />
              <span>{company.name}</span>
            </span>
          </div>
          <Field label="اسم المستخدم">
            <TextInput
              name="username"
              value={username}
              placeholder="مدير"
              onChange={({ target }) => setUsername(target.value)}
            />
          </Field>
          {isRecovery ? (
            <>
              <Field label="رمز الاسترداد">
                <TextInput kind="code" autoFocus {...recoveryField('recoveryCode')} />
              </Field>
              <Field label="كلمة المرور الجديدة">
                <PasswordInput
                  sight={sight}
                  shows="كلمات المرور"
                  disabled={isLeaving}
                  {...recoveryField('newPassword')}
                />
              </Field>
              <Field label="تأكيد كلمة المرور">
                <TextInput
                  kind="code"
                  type={sight[0] ? 'text' : 'password'}
                  {...recoveryField('newPasswordConfirmation')}
                />
              </Field>
            </>
          ) : (
            <Field label="كلمة المرور">
              <PasswordInput
                name="password"
                autoFocus
                sight={sight}
                disabled={isLeaving}
                value={password}
                onChange={({ target }) => setPassword(target.value)}
              />
            </Field>
          )}
          <div className="field">
            <span />
            <span>
              <Button
                kind="link"
                onClick={() => {
                  if (isBusy || isLeaving) return;
                  setRecovery(!isRecovery);
                  setStatus({});
                }}
              >
                {isRecovery ? 'العودة لتسجيل الدخول' : 'نسيت كلمة المرور؟'}
              </Button>
            </span>
          </div>
        </div>
        <StatusLine {...status} />
      </div>
      <footer className="window__footer">
        <Button disabled={isLeaving} onClick={leave}>
          إلغاء
        </Button>
        <Button
          kind="primary"
          icon="check"
          busy={isBusy}
          disabled={!username.trim() || isLeaving}
          onClick={act}
        >
          {isBusy ? 'جار التحقق...' : isRecovery ? 'استعادة' : 'موافق'}
        </Button>
      </footer>
    </Window>
  );
}
