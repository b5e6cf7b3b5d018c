/** Who works on the company file now, on which desktop. Administrators can end a session. */

import './active-users.css';
import { useEffect, useEffectEvent, useState } from 'react';
import type { UserSession } from '../../../contract/company.ts';
import { formatDateTimeShort } from '../../../shared/dates.ts';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Empty, StatusLine } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { describeFailure } from '../../failures.ts';
import type { ScreenProps } from '../../routes.ts';

const REREAD_INTERVAL_MS = 15_000;

export default function ActiveUsersWindow({ onClose }: ScreenProps) {
  /** Null until the first answer. */
  const [sessions, setSessions] = useState<readonly UserSession[] | null>(null);
  const [endingId, setEndingId] = useState<number | null>(null);
  const [message, setMessage] = useState('');

  const load = async () => {
    const answer = await ask('listActiveUserSessions');
    setMessage(answer.ok ? '' : describeFailure(answer.error, 'تعذر قراءة الجلسات الحالية'));
    setSessions(answer.ok ? answer.sessions : []);
  };
  const reload = useEffectEvent(load);
  useEffect(() => {
    void reload();
    const timer = setInterval(() => void reload(), REREAD_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);

  const end = async ({ id }: UserSession) => {
    setEndingId(id);
    const answer = await ask('disconnectUserSession', id);
    setEndingId(null);
    if (!answer.ok) return setMessage(describeFailure(answer.error, 'تعذر إنهاء الجلسة'));
    if (!answer.isCurrent) return load();
    onClose();
  };

  return (
    <Window
      title="المستخدمون الحاليون"
      icon="user"
      backdrop="admin"
      onClose={onClose}
      end={
        <Button kind="quiet" icon="refresh" tabIndex={-1} busy={!sessions} onClick={() => void load()}>
          تحديث
        </Button>
      }
    >
      <div className="window__body">
        <div className="heading">
          <p>الجلسات المفتوحة الآن على ملف الشركة</p>
          <p>
            <span className="badge badge--success">{sessions?.length ?? 0} جلسة نشطة</span> آخر نشاط يتحدث
            تلقائياً. إنهاء جلسة سيمنعها من الاستمرار عند نبضة التحقق التالية.
          </p>
        </div>
        <section className="panel panel--grow">
          {!sessions?.length ? (
            <Empty icon="user" loading={!sessions}>
              {sessions ? 'لا توجد جلسات نشطة' : 'جارٍ التحميل'}
            </Empty>
          ) : (
            <div className="scroll">
              <table className="report sessions" aria-label="الجلسات النشطة">
                <colgroup>
                  <col />
                  <col style={{ inlineSize: '20%' }} />
                  <col style={{ inlineSize: 142 }} />
                  <col style={{ inlineSize: 142 }} />
                  <col style={{ inlineSize: 126 }} />
                </colgroup>
                <thead>
                  <tr>
                    {['المستخدم', 'الجهاز', 'وقت الدخول', 'آخر نشاط', 'الإجراء'].map((label) => (
                      <th key={label} scope="col">
                        {label}
                      </th>
                    ))}
                  </tr>
                </thead>
                <tbody>
                  {sessions.map((session) => (
                    <tr key={session.id} aria-current={session.isCurrent || undefined}>
                      <td title={`${session.displayName}\n@${session.username}`}>
                        <span className="badge" aria-hidden="true">
                          {[...session.displayName][0]}
                        </span>{' '}
                        {session.displayName} <bdi className="soft">@{session.username}</bdi>{' '}
                        {session.isCurrent && <span className="badge badge--success">هذه الجلسة</span>}
                      </td>
                      <td className={session.computerName && 'code'} title={session.computerName}>
                        {session.computerName || 'جهاز غير معروف'}
                      </td>
                      <td className="code">{formatDateTimeShort(session.signedInAt)}</td>
                      <td className="code">{formatDateTimeShort(session.lastSeenAt)}</td>
                      <td>
                        <Button
                          kind="danger"
                          busy={endingId === session.id}
                          aria-label={`${session.isCurrent ? 'تسجيل الخروج' : 'إنهاء الجلسة'}: ${session.displayName}`}
                          onClick={() => void end(session)}
                        >
                          {session.isCurrent ? 'تسجيل الخروج' : 'إنهاء الجلسة'}
                        </Button>
                      </td>
                    </tr>
                  ))}
                </tbody>
              </table>
            </div>
          )}
        </section>
        <StatusLine state={message ? 'error' : 'idle'} message={message} />
      </div>
    </Window>
  );
}
