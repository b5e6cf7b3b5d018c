/** Which SQL Server holds the company files, and how the program signs in to it. */

import { useEffect, useId, useRef, useState, type FormEvent } from 'react';
import type { SqlServerStatus } from '../../../contract/sql-server.ts';
import { ask, bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Check } from '../../controls/check.tsx';
import { Field } from '../../controls/field.tsx';
import { PasswordInput, TextInput } from '../../controls/inputs.tsx';
import { AppSelect } from '../../controls/selects.tsx';
import { StatusLine } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import type { ScreenProps } from '../../routes.ts';
import {
  canConnect,
  emptyConnection,
  fillFromStatus,
  isStoredPasswordUsable,
  type ConnectionForm,
} from './connection-form.ts';

type Shown = Partial<SqlServerStatus> & Pick<SqlServerStatus, 'state'>;

const CONNECTION_FAILED = 'تعذر الاتصال بـ SQL Server Express';

export default function SqlServerConnectionWindow({ onClose }: ScreenProps) {
  const formId = useId();
  const serverName = useRef<HTMLInputElement>(null);
  const goOn = useRef<HTMLButtonElement>(null);
  const [status, setStatus] = useState<Shown>({ state: 'connecting' });
  const [form, setForm] = useState(emptyConnection);
  const [isConnecting, setConnecting] = useState(false);
  const isReady = status.state === 'ready';
  const isUnconfigured = status.state === 'unconfigured';
  const change = (changes: Partial<ConnectionForm>) => setForm((before) => ({ ...before, ...changes }));

  const apply = (answer: SqlServerStatus | { ok: false; error?: string }, fallback: string) => {
    if (!('state' in answer))
      return setStatus({ state: 'error', error: describeFailure(answer.error, fallback) });
    setStatus({ ...answer, error: answer.error && describeFailure(answer.error, CONNECTION_FAILED) });
    setForm((before) => fillFromStatus(before, answer));
  };

  useEffect(() => {
    void ask('getLocalSqlServerStatus').then((answer) => apply(answer, 'تعذر قراءة حالة SQL Server Express'));
  }, []);
  // The keys start where the next step is. A name that is proposed is replaced by a typed one.
  useEffect(() => {
    (isReady ? goOn : serverName).current?.focus();
    if (isUnconfigured) serverName.current?.select();
  }, [isReady, isUnconfigured]);

  const connect = async (event: FormEvent) => {
    event.preventDefault();
    if (isConnecting || !canConnect(form, status)) return;
    setConnecting(true);
    const answer = await ask('initializeLocalSqlServer', { ...form, database: 'MorConfig' });
    setConnecting(false);
    apply(answer, CONNECTION_FAILED);
    if ('state' in answer && answer.state === 'ready') goOn.current?.focus();
    else if (document.activeElement instanceof HTMLInputElement) document.activeElement.select();
  };

  const openCompanies = async () => {
    await bridge().openDatabaseWindow?.();
    onClose();
  };

  return (
    <Window
      title="إعداد الاتصال"
      onClose={onClose}
      hideMinimizeAndMaximize
      closeButton={isUnconfigured ? 'hidden' : undefined}
    >
      <div className="window__body window__body--dialog" style={{ overflowY: 'auto' }}>
        <div className="heading">
          <h2 className="heading__title">Microsoft SQL Server</h2>
          <p>أدخل بيانات SQL Server كما تستخدمها في SSMS. تُحفظ كلمة مرور SQL مشفّرة في Windows.</p>
        </div>
        <form className="form" id={formId} onSubmit={(event) => void connect(event)}>
          <Field label="اسم الخادم">
            <TextInput
              kind="code"
              ref={serverName}
              placeholder=".‎, SERVER\INSTANCE, or SERVER,1433"
              value={form.server}
              onChange={({ target }) => change({ server: target.value })}
            />
          </Field>
          <Field label="المصادقة">
            <AppSelect
              value={form.authMode}
              onChange={({ target }) =>
                change({ authMode: target.value === 'sql' ? 'sql' : 'windows', password: '' })
              }
            >
              <option value="windows">مصادقة Windows</option>
              <option value="sql">مصادقة SQL Server</option>
            </AppSelect>
          </Field>
          {form.authMode === 'sql' && (
            <>
              <Field label="اسم المستخدم">
                <TextInput
                  kind="code"
                  value={form.user}
                  onChange={({ target }) => change({ user: target.value })}
                />
              </Field>
              <Field label="كلمة المرور">
                <PasswordInput
                  value={form.password}
                  placeholder={isStoredPasswordUsable(form, status) ? 'محفوظة بأمان' : ''}
                  onChange={({ target }) => change({ password: target.value })}
                />
              </Field>
            </>
          )}
          <div className="field">
            <span />
            <div className="toolbar">
              <Check
                label="تشفير الاتصال"
                checked={form.encrypt}
                onChange={({ target }) => change({ encrypt: target.checked })}
              />
              <Check
                label="الوثوق بشهادة الخادم"
                checked={form.trustServerCertificate}
                onChange={({ target }) => change({ trustServerCertificate: target.checked })}
              />
            </div>
          </div>
        </form>
        <StatusLine state={status.error ? 'error' : 'idle'} message={status.error} />
      </div>
      <footer className="window__footer">
        <Button disabled={isUnconfigured} onClick={onClose}>
          إغلاق
        </Button>
        {isReady && (
          <Button kind="primary" icon="check" ref={goOn} onClick={() => void openCompanies()}>
            متابعة
          </Button>
        )}
        <Button
          kind="primary"
          icon="database"
          type="submit"
          form={formId}
          busy={isConnecting}
          disabled={!canConnect(form, status)}
        >
          {isConnecting ? 'جاري الاتصال...' : 'حفظ والاتصال'}
        </Button>
      </footer>
    </Window>
  );
}
