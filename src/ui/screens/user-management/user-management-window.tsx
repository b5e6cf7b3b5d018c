/** The people who may open the company file: who they are, what they may do, and new passwords for them. */

import './user-management.css';
import { useRef, useState, type FormEvent, type ReactNode } from 'react';
import type { AppUser } from '../../../contract/company.ts';
import { formatDateTimeShort } from '../../../shared/dates.ts';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Check } from '../../controls/check.tsx';
import { ChoiceList } from '../../controls/choice-list.tsx';
import { Field } from '../../controls/field.tsx';
import { PasswordInput, TextInput } from '../../controls/inputs.tsx';
import { keysWaitFor } from '../../controls/lookups-under-way.ts';
import { Code } from '../../controls/number.tsx';
import { askUser } from '../../controls/questions.tsx';
import { Empty, StatusLine, type StatusLineProps } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import { describeRenaming } from '../../kits/record-card/records.ts';
import { useTypedWork } from '../../kits/typed-work.ts';
import { useOnFocus } from '../../on-focus.ts';
import type { ScreenProps } from '../../routes.ts';
import {
  findPasswordFault,
  findUserFault,
  isTyped,
  newUserForm,
  userFormOf,
  withFreshUser,
  withSavedUser,
} from './user-form.ts';

const UserStatusBadge = ({ isActive }: { isActive: boolean }) => (
  <span className={`badge ${isActive ? 'badge--success' : 'badge--danger'}`}>
    {isActive ? 'نشط' : 'معطّل'}
  </span>
);

const UserRow = ({ user, isSelf }: { user: AppUser; isSelf: boolean }) => (
  <>
    <span className="badge users__initial" aria-hidden="true">
      {[...user.displayName][0]}
    </span>
    <span className="list__main">
      <span className="cut" title={user.displayName}>
        {user.displayName} {isSelf && <span className="badge">أنت</span>}
      </span>
      <span className="cut soft">
        <bdi>@{user.username}</bdi> {user.isAdmin ? 'مدير' : 'مستخدم'}
      </span>
    </span>
    <UserStatusBadge isActive={user.isActive} />
  </>
);

export default function UserManagementWindow({ onClose }: ScreenProps) {
  const firstField = useRef<HTMLInputElement>(null);
  const [users, setUsers] = useState<readonly AppUser[]>([]);
  const [activeUserId, setActiveUserId] = useState(0);
  const [form, setForm] = useState(newUserForm);
  const [isPasswordOpen, setPasswordOpen] = useState(false);
  const [isLoading, setLoading] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const [status, setStatus] = useState<StatusLineProps>({});

  const isNew = form.id === null;
  const isSelf = form.id === activeUserId;
  const selected = users.find(({ id }) => id === form.id);
  const refuse = (message: string) => setStatus({ state: 'error', message });

  const load = async () => {
    setLoading(true);
    const answer = await ask('listUsers');
    setLoading(false);
    if (!answer.ok) {
      refuse(describeFailure(answer.error, 'تعذر قراءة المستخدمين'));
      return setUsers([]);
    }
    setUsers(answer.users);
    setActiveUserId(answer.activeUserId);
    setForm((shown) => {
      const fresh = answer.users.find(({ id }) => id === shown.id);
      return fresh ? withFreshUser(shown, fresh) : shown;
    });
  };
  useOnFocus(() => void load());

  const { leaveFor, noteSave } = useTypedWork(() => isTyped(form));
  const edit = (next: typeof form) => {
    setForm(next);
    setPasswordOpen(false);
    setStatus({});
  };

  const askToChange = () => {
    const renaming = describeRenaming(selected?.displayName, form.displayName);
    return askUser({
      title: 'تأكيد تعديل المستخدم',
      text: `${renaming} هل تريد تعديل المستخدم ${selected?.username ?? form.username}؟`.trim(),
      confirm: 'تأكيد التعديل',
      isExpected: renaming === '',
    });
  };
  const save = async () => {
    if (isSaving) return;
    const fault = findUserFault(form);
    if (fault) return refuse(fault);
    setStatus({});
    if (!isNew && !(await askToChange())) return;
    setSaving(true);
    const answer = await (isNew ? ask('createUser', form) : ask('updateUser', form));
    setSaving(false);
    if (!answer.ok) return refuse(describeFailure(answer.error, 'تعذر حفظ المستخدم'));
    setForm((shown) => (isNew ? userFormOf(answer.user) : withSavedUser(shown, answer.user)));
    setStatus({
      state: 'saved',
      message: isNew ? 'تم إنشاء المستخدم بنجاح' : 'تم تحديث المستخدم بنجاح',
    });
    await load();
  };

  const setPassword = async () => {
    if (!selected || isSaving) return;
    const fault = findPasswordFault(form);
    if (fault) return refuse(fault);
    setStatus({});
    setSaving(true);
    const { id, username } = selected;
    const answer = await ask('resetUserPassword', { id, username, password: form.password });
    setSaving(false);
    if (!answer.ok) return refuse(describeFailure(answer.error, 'تعذر إعادة تعيين كلمة المرور'));
    setForm((shown) => ({ ...shown, password: '', passwordConfirmation: '' }));
    setPasswordOpen(false);
    setStatus({ state: 'saved', message: 'تم تعيين كلمة المرور وإنهاء الجلسات الأخرى' });
    await load();
  };

  const submit = (event: FormEvent) => {
    event.preventDefault();
    void noteSave(keysWaitFor(isPasswordOpen ? setPassword() : save()));
  };

  const text = (name: 'username' | 'displayName' | 'password' | 'passwordConfirmation') => ({
    value: form[name],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [name]: target.value }),
  });
  const flag = (name: 'isAdmin' | 'isActive', label: string, note: ReactNode) => (
    <div>
      <Check
        label={label}
        disabled={isSelf}
        aria-description={String(note)}
        checked={form[name]}
        onChange={({ target }) => setForm({ ...form, [name]: target.checked })}
      />
      <p className="soft">{note}</p>
    </div>
  );

  return (
    <Window
      title="إدارة المستخدمين"
      icon="user"
      backdrop="admin"
      onClose={() => leaveFor(onClose)}
      end={
        <Button kind="quiet" icon="refresh" tabIndex={-1} busy={isLoading} onClick={() => void load()}>
          تحديث
        </Button>
      }
    >
      <section className="commandbar" aria-label="ملخص المستخدمين">
        <p>
          إجمالي المستخدمين <b>{users.length}</b>
        </p>
        <p>
          المستخدمون النشطون <b>{users.filter(({ isActive }) => isActive).length}</b>
        </p>
        <p>
          مديرو النظام <b>{users.filter(({ isActive, isAdmin }) => isActive && isAdmin).length}</b>
        </p>
        <div className="commandbar__end">
          <Button
            icon="new"
            onClick={() =>
              leaveFor(() => {
                edit(newUserForm());
                firstField.current?.focus();
              })
            }
          >
            مستخدم جديد
          </Button>
        </div>
      </section>
      <div className="window__body">
        <p className="soft">هوية مستقلة لكل شخص يدخل إلى ملف الشركة</p>
        <div className="users">
          <section className="panel">
            <h2 className="panel__title">
              <span className="soft">الدليل</span>
              المستخدمون
              <span className="panel__aside">{isLoading ? 'جارٍ التحميل' : `${users.length} مستخدم`}</span>
            </h2>
            {users.length === 0 ? (
              <Empty icon="user" loading={isLoading}>
                {isLoading ? 'جارٍ التحميل' : 'لا يوجد مستخدمون'}
              </Empty>
            ) : (
              <ChoiceList
                label="قائمة المستخدمين"
                items={users}
                itemKey={({ id }) => id}
                selectedKey={form.id}
                onSelect={(user) => leaveFor(() => edit(userFormOf(user)))}
              >
                {(user) => <UserRow user={user} isSelf={user.id === activeUserId} />}
              </ChoiceList>
            )}
          </section>
          <section className="panel">
            <h2 className="panel__title">
              <span className="soft">{isNew ? 'إنشاء' : 'تعديل'}</span>
              <span className="cut">
                {isNew ? 'مستخدم جديد' : (selected?.displayName ?? 'بيانات المستخدم')}
              </span>
            </h2>
            <form className="users__editor" onSubmit={submit}>
              <div className="users__fields">
                <div className="form">
                  <Field label="الاسم الظاهر">
                    <TextInput
                      ref={firstField}
                      autoFocus
                      placeholder="مثال: محاسب الفرع"
                      {...text('displayName')}
                    />
                  </Field>
                  <Field label="اسم المستخدم">
                    <TextInput kind="code" placeholder="accountant" {...text('username')} />
                  </Field>
                </div>
                {(isNew || isPasswordOpen) && (
                  <fieldset className="form">
                    <legend className="panel__title">
                      {isNew ? 'كلمة المرور الأولى' : 'تعيين كلمة مرور جديدة'}
                    </legend>
                    <Field label="كلمة المرور">
                      <PasswordInput
                        autoFocus={isPasswordOpen}
                        autoComplete="new-password"
                        {...text('password')}
                      />
                    </Field>
                    <Field label="التأكيد">
                      <PasswordInput autoComplete="new-password" {...text('passwordConfirmation')} />
                    </Field>
                    {isPasswordOpen && (
                      <div className="toolbar">
                        <Button onClick={() => setPasswordOpen(false)}>إلغاء</Button>
                        <Button busy={isSaving} type="submit">
                          تعيين وإنهاء الجلسات
                        </Button>
                      </div>
                    )}
                  </fieldset>
                )}
                {flag('isAdmin', 'مدير نظام', 'إدارة المستخدمين والإعدادات')}
                {flag('isActive', 'حساب نشط', 'يمكنه تسجيل الدخول إلى الشركة')}
                {!isNew && (
                  <dl className="facts">
                    <dt>آخر دخول</dt>
                    <dd>
                      <Code>{formatDateTimeShort(selected?.lastLoginAt)}</Code>
                    </dd>
                    <dt>الجلسات الحالية</dt>
                    <dd>{selected?.activeSessionCount ?? 0}</dd>
                  </dl>
                )}
              </div>
              <div className="toolbar users__footer">
                <StatusLine {...status} />
                {!isNew && !isPasswordOpen && (
                  <Button icon="lock" onClick={() => setPasswordOpen(true)}>
                    إعادة تعيين كلمة المرور
                  </Button>
                )}
                <Button kind="primary" icon="save" type="submit" busy={isSaving} disabled={isPasswordOpen}>
                  {isSaving ? 'جارٍ الحفظ' : isNew ? 'إنشاء المستخدم' : 'حفظ التعديلات'}
                </Button>
              </div>
            </form>
          </section>
        </div>
      </div>
    </Window>
  );
}
