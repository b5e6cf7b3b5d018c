/** The signed-in user's own password and recovery code. */

import './change-password.css';
import { useId, useRef, useState, type FormEvent } from 'react';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Field } from '../../controls/field.tsx';
import { PasswordInput } from '../../controls/inputs.tsx';
import { Code } from '../../controls/number.tsx';
import { StatusLine, type StatusLineProps } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import type { ScreenProps } from '../../routes.ts';

export default function ChangePasswordWindow({ onClose }: ScreenProps) {
  const formId = useId();
  const [passwords, setPasswords] = useState({
    oldPassword: '',
    newPassword: '',
    newPasswordConfirmation: '',
  });
  const sight = useState(false);
  const [work, setWork] = useState<'saving' | 'issuing' | null>(null);
  const [status, setStatus] = useState<StatusLineProps>({});
  const [recoveryCode, setRecoveryCode] = useState('');
  const [copyNote, setCopyNote] = useState('');
  const isSaving = work === 'saving';
  const form = useRef<HTMLFormElement>(null);
  /** The text at fault is selected: typing replaces it. */
  const refuse = (message: string, field: keyof typeof passwords = 'oldPassword') => {
    setStatus({ state: 'error', message });
    form.current?.querySelector<HTMLInputElement>(`[name="${field}"]`)?.select();
  };

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (isSaving) return;
    setStatus({});
    const { oldPassword, newPassword, newPasswordConfirmation } = passwords;
    if (newPassword === oldPassword)
      return refuse('يجب أن تختلف كلمة المرور الجديدة عن كلمة المرور الحالية.', 'newPassword');
    if (newPassword !== newPasswordConfirmation)
      return refuse('تأكيد كلمة المرور الجديدة غير مطابق.', 'newPasswordConfirmation');
    setWork('saving');
    const answer = await ask('changePassword', passwords);
    if (answer.ok) return onClose();
    refuse(describeFailure(answer.error, 'تعذر تغيير كلمة المرور.'));
    setWork(null);
  };

  const issueCode = async () => {
    setStatus({});
    setCopyNote('');
    setWork('issuing');
    const answer = await ask('rotatePasswordRecoveryCode', { currentPassword: passwords.oldPassword });
    setWork((now) => (now === 'issuing' ? null : now));
    if (answer.ok) setRecoveryCode(answer.recoveryCode ?? '');
    else refuse(describeFailure(answer.error, 'تعذر إنشاء رمز استرداد جديد.'));
  };

  const copyCode = async () => {
    const isCopied = await navigator.clipboard?.writeText(recoveryCode).then(
      () => true,
      () => false,
    );
    setCopyNote(isCopied ? 'تم النسخ' : 'تعذر النسخ. انسخ الرمز يدويًا.');
  };

  const password = (name: keyof typeof passwords) => (
    <PasswordInput
      name={name}
      sight={sight}
      shows="كلمات المرور"
      autoFocus={name === 'oldPassword'}
      autoComplete={name === 'oldPassword' ? 'current-password' : 'new-password'}
      readOnly={isSaving} // a disabled field would lose the focus, and the next Enter with it
      value={passwords[name]}
      onChange={({ target }) => setPasswords({ ...passwords, [name]: target.value })}
    />
  );

  return (
    <Window
      title="تغيير كلمة المرور"
      icon="lock"
      onClose={onClose}
      hideMinimizeAndMaximize
      closeButton={isSaving ? 'disabled' : undefined}
    >
      <div className="window__body window__body--dialog" style={{ overflowY: 'auto' }}>
        <p className="soft">أدخل كلمة المرور الحالية ثم اختر كلمة مرور جديدة.</p>
        <form className="form change-password" id={formId} ref={form} onSubmit={(event) => void save(event)}>
          <Field label="كلمة المرور الحالية">{password('oldPassword')}</Field>
          <Field label="كلمة المرور الجديدة">{password('newPassword')}</Field>
          <Field label="تأكيد كلمة المرور الجديدة">{password('newPasswordConfirmation')}</Field>
        </form>
        <div>
          <StatusLine {...status} />
        </div>
        <section className="panel panel--pad" aria-label="رمز استرداد كلمة المرور">
          <h2 className="panel__title">رمز الاسترداد</h2>
          <p className="soft">أنشئ رمزًا واحفظه في مكان آمن لاستخدامه إذا نسيت كلمة المرور.</p>
          {recoveryCode && (
            <div className="toolbar">
              <output className="control change-password__code">
                <Code className="code--by-hand">{recoveryCode}</Code>
              </output>
              <Button onClick={() => void copyCode()}>نسخ</Button>
            </div>
          )}
          <div className="toolbar">
            <Button busy={work === 'issuing'} disabled={isSaving} onClick={() => void issueCode()}>
              {work === 'issuing' ? 'جار الإنشاء...' : 'إنشاء رمز استرداد جديد'}
            </Button>
            <p className="soft" role="status">
              {copyNote}
            </p>
          </div>
          {recoveryCode && (
            <p className="soft">هذا الرمز استبدل أي رمز سابق، ولن يظهر مرة أخرى بعد إغلاق النافذة.</p>
          )}
        </section>
      </div>
      <footer className="window__footer">
        <Button disabled={isSaving} onClick={onClose}>
          إلغاء
        </Button>
        <Button kind="primary" icon="check" type="submit" form={formId} busy={isSaving}>
          {isSaving ? 'جار الحفظ...' : 'حفظ'}
        </Button>
      </footer>
    </Window>
  );
}
