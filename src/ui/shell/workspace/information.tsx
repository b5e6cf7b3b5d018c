/** The quiet cards of the workspace: the company file, the week, notes, and where to get help. */

import { useState } from 'react';
import { version } from '../../../../package.json';
import type { FileYear } from '../../../contract/records.ts';
import { SUPPORT_EMAIL_ADDRESS, SUPPORT_PHONE_NUMBER } from '../../../shared/support.ts';
import { Icon, type IconName } from '../../controls/icon.tsx';
import { Code } from '../../controls/number.tsx';
import { buildSupportMailUrl, openExternalLink, openSupportChat } from './support.ts';
import { pickWorkspaceTip } from './tips.ts';
import { buildWeekCalendarDays } from './week.ts';

export const FileInformation = (file: Record<'name' | 'database' | 'currency' | 'year', string>) => (
  <section className="panel panel--pad" aria-label="معلومات الملف">
    <h2 className="panel__title">معلومات الملف</h2>
    <dl className="facts">
      <dt>اسم الملف</dt>
      <dd>{file.name}</dd>
      <dt>قاعدة البيانات</dt>
      <dd>
        <Code>{file.database}</Code>
      </dd>
      <dt>العملة</dt>
      <dd>
        <Code>{file.currency}</Code>
      </dd>
      <dt>السنة</dt>
      <dd>
        <Code>{file.year}</Code>
      </dd>
    </dl>
  </section>
);

export const WeekCalendar = ({ today }: { today: string }) => (
  <section className="panel panel--pad" aria-label="تقويم">
    <h2 className="panel__title">
      تقويم <span className="panel__aside">هذا الأسبوع</span>
    </h2>
    <div className="week">
      {buildWeekCalendarDays(today).map(({ dateKey, day, name, active, fullLabel }) => (
        <span
          key={dateKey}
          className="week__day"
          title={fullLabel}
          aria-current={active ? 'date' : undefined}
        >
          {name}
          <b>{day}</b>
        </span>
      ))}
    </div>
  </section>
);

/** In January everybody types on in last year's file, unless it says whose days it holds. */
function YearNote({ fileYear, today }: Pick<NotesProps, 'fileYear' | 'today'>) {
  const year = <Code>{fileYear?.yearCode ?? today.slice(0, 4)}</Code>;
  if (fileYear?.isEnded) {
    const { nextFile } = fileYear;
    return (
      <li>
        أُغلقت سنة {year}
        {nextFile && `، والعمل مستمر في «${nextFile}»`}
      </li>
    );
  }
  if (fileYear && fileYear.dateTo < today) return <li>انتهت سنة الملف {year}، ولم تُدوَّر أرصدتها بعد</li>;
  return <li>السنة الحالية {year}</li>;
}

interface NotesProps {
  /** Null until it has been read. */
  fileYear: FileYear | null;
  today: string;
  isConnected: boolean;
}

export function Notes({ fileYear, today, isConnected }: NotesProps) {
  const [tip] = useState(pickWorkspaceTip);
  return (
    <section className="panel panel--pad" aria-label="مهم">
      <h2 className="panel__title">مهم</h2>
      <ul className="notes">
        <li>{isConnected ? 'قاعدة البيانات متصلة' : 'انقطع الاتصال بقاعدة البيانات'}</li>
        <YearNote fileYear={fileYear} today={today} />
        <li>النسخ التلقائية محفوظة على هذا الجهاز وحده</li>
      </ul>
      <div className="tip">
        <h3 className="panel__title">
          <Icon name="tip" />
          نصيحة
        </h3>
        <p>{tip}</p>
      </div>
    </section>
  );
}

interface ContactProps {
  icon: IconName;
  label: string;
  value: string;
  /** What a click does. */
  name: string;
  open: () => Promise<void>;
}

const Contact = ({ icon, label, value, name, open }: ContactProps) => (
  <button
    type="button"
    className="contact"
    aria-label={`${name}: ${label} ${value}`}
    title={name}
    onClick={() => void open()}
  >
    <Icon name={icon} />
    <span className="cut">
      {label}
      <br />
      <Code>{value}</Code>
    </span>
  </button>
);

export const SupportCenter = ({ database }: { database: string }) => (
  <section className="panel panel--pad" aria-label="مركز الدعم">
    <h2 className="panel__title">مركز الدعم</h2>
    <Contact
      icon="mail"
      label="البريد الإلكتروني"
      value={SUPPORT_EMAIL_ADDRESS}
      name="فتح Gmail لإرسال رسالة دعم"
      open={() => openExternalLink(buildSupportMailUrl(database))}
    />
    <Contact
      icon="chat"
      label="رقم الدعم"
      value={SUPPORT_PHONE_NUMBER}
      name="فتح WhatsApp للتواصل مع الدعم"
      open={openSupportChat}
    />
    <p className="quiet">
      إصدار التطبيق <Code>v{version}</Code>
    </p>
  </section>
);
