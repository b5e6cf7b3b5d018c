/** Chooses the four quick actions of the open company's workspace, and their hotkeys. */

import './desktop-shortcuts.css';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import { bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { AppSelect } from '../../controls/selects.tsx';
import { Window } from '../../controls/window.tsx';
import type { ScreenProps } from '../../routes.ts';
import {
  DEFAULT_QUICK_ACTION_HOTKEYS,
  DEFAULT_QUICK_ACTION_IDS,
  QUICK_ACTIONS,
  hotkeyFromKeyEvent,
  readHotkeys,
  readQuickActionIds,
  writeHotkeys,
  writeQuickActionIds,
} from '../../shell/quick-actions.ts';

/** Puts a value into a slot; the slot that held it takes the old one, so that all four stay different. */
const assign = (values: readonly string[], slot: number, value: string): string[] =>
  values.map((held, index) => (index === slot ? value : held === value ? values[slot]! : held));

export default function DesktopShortcutsWindow({ onClose }: ScreenProps) {
  const [database, setDatabase] = useState('');
  const [ids, setIds] = useState(DEFAULT_QUICK_ACTION_IDS);
  const [hotkeys, setHotkeys] = useState(DEFAULT_QUICK_ACTION_HOTKEYS);
  const [work, setWork] = useState<'loading' | 'saving' | null>('loading');
  /** The slot that waits for its hotkey, and why the last press was refused. */
  const [recording, setRecording] = useState<{ slot: number; refusal?: string } | null>(null);

  const slots = useRef<HTMLDivElement>(null);
  const isLoaded = work !== 'loading';
  useEffect(() => {
    if (isLoaded) slots.current?.querySelector<HTMLElement>('[role="combobox"]')?.focus();
  }, [isLoaded]);

  useEffect(() => {
    let isOpen = true;
    const load = async () => {
      const company = await bridge()
        .getActiveDatabase?.()
        .catch(() => null);
      if (!isOpen) return;
      const name = company?.database.trim() ?? '';
      setDatabase(name);
      setIds(readQuickActionIds(localStorage, name));
      setHotkeys(readHotkeys(localStorage, name));
      setWork(null);
    };
    void load();
    return () => {
      isOpen = false;
    };
  }, []);

  const record = (event: KeyboardEvent<HTMLButtonElement>, slot: number) => {
    if (recording?.slot !== slot) return;
    event.preventDefault();
    event.stopPropagation();
    const hotkey = hotkeyFromKeyEvent(event.nativeEvent);
    if (hotkey) setHotkeys(assign(hotkeys, slot, hotkey));
    else if (event.key !== 'Escape') {
      return setRecording({ slot, refusal: 'استخدم F1–F4 أو Ctrl/Alt مع رقم من 1 إلى 9' });
    }
    setRecording(null);
    event.currentTarget.blur();
  };

  const save = async () => {
    if (!database || work) return;
    setWork('saving');
    const quickActionIds = writeQuickActionIds(localStorage, database, ids);
    const keyboardShortcuts = writeHotkeys(localStorage, database, hotkeys);
    await bridge()
      .notifyDesktopShortcutsChanged?.({ database, quickActionIds, keyboardShortcuts })
      .catch(() => false); // stored all the same: the next workspace reads it
    onClose();
  };

  return (
    <Window title="تخصيص سطح المكتب" backdrop="shortcuts" onClose={onClose}>
      <section
        className="window__body window__body--dialog"
        style={{ overflowY: 'auto' }}
        aria-label="إعدادات الاختصارات"
      >
        <div className="toolbar">
          <div className="heading">
            <h2 className="heading__title">العمليات السريعة</h2>
            <p>اختر أربع عمليات لتظهر في البطاقة اليمنى بالصفحة الرئيسية.</p>
          </div>
          <div className="toolbar__end">
            <Button
              icon="undo"
              disabled={work !== null}
              onClick={() => {
                setIds(DEFAULT_QUICK_ACTION_IDS);
                setHotkeys(DEFAULT_QUICK_ACTION_HOTKEYS);
              }}
            >
              استعادة الافتراضي
            </Button>
          </div>
        </div>
        <div className="shortcut-slots" ref={slots}>
          {ids.map((id, slot) => {
            const number = slot + 1;
            const isRecording = recording?.slot === slot;
            const refusal = isRecording ? recording.refusal : undefined;
            return (
              <div key={number} className="panel shortcut-slot" role="group" aria-label={`الموقع ${number}`}>
                <span className="soft">الموقع {number}</span>
                <Icon name={QUICK_ACTIONS.find(({ action }) => action === id)?.icon ?? 'file'} />
                <AppSelect
                  ariaLabel={`المستند في الموقع ${number}`}
                  value={id}
                  disabled={work !== null}
                  onChange={({ target }) => setIds(assign(ids, slot, target.value))}
                >
                  {QUICK_ACTIONS.map(({ action, label }) => (
                    <option key={action} value={action}>
                      {label}
                    </option>
                  ))}
                </AppSelect>
                <button
                  type="button"
                  className="btn shortcut-slot__key"
                  aria-describedby={`shortcut-hint-${number}`}
                  aria-pressed={isRecording}
                  disabled={work !== null}
                  onClick={() => setRecording({ slot })}
                  onKeyDown={(event) => record(event, slot)}
                  onBlur={() => setRecording((now) => (now?.slot === slot ? null : now))}
                >
                  <span className="unseen">تسجيل اختصار لوحة المفاتيح للموقع {number}</span>
                  <kbd className="key">{hotkeys[slot]}</kbd>
                  {isRecording ? '…' : 'تغيير'}
                </button>
                <span
                  id={`shortcut-hint-${number}`}
                  className={`shortcut-slot__hint ${refusal ? 'field__note' : 'soft'}`}
                  role={isRecording ? 'status' : undefined}
                >
                  {refusal && <Icon name="error" />}
                  {refusal ??
                    (isRecording ? 'اضغط الاختصار الآن — Esc للإلغاء' : 'اضغط الحقل ثم اضغط الاختصار')}
                </span>
              </div>
            );
          })}
        </div>
      </section>
      <footer className="window__footer">
        <Button disabled={work === 'saving'} onClick={onClose}>
          إلغاء
        </Button>
        <Button kind="primary" icon="save" disabled={work !== null || !database} onClick={() => void save()}>
          {work === 'saving' ? 'جارٍ الحفظ...' : 'حفظ التخصيص'}
        </Button>
      </footer>
    </Window>
  );
}
