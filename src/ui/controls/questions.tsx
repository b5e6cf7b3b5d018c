/** Questions and messages that a page asks itself, over its own content. */

import {
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { createPortal } from 'react-dom';
import { Button } from './button.tsx';
import { Icon } from './icon.tsx';
import { FailureText } from './status.tsx';

export interface Question {
  title: string;
  text: ReactNode;
  /** The sign tells the kind. `delete` also makes the acting button red, and cancelling the default. */
  sign?: 'question' | 'info' | 'warning' | 'error' | 'delete';
  /** Text of the button that acts. */
  confirm?: string;
  /** Null for a message, which can only be read. */
  cancel?: string | null;
}

interface DialogProps extends Omit<Question, 'text'> {
  children: ReactNode;
  busy?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

const TONES = { warning: 'warning', error: 'error', delete: 'error', question: undefined, info: undefined };

/** From the last button on to the first, and back: Tab would leave for the next window. */
function keepTabInside(event: KeyboardEvent, dialog: HTMLElement): void {
  const stops = [...dialog.querySelectorAll<HTMLElement>(':is(button, input, textarea, a):not(:disabled)')];
  const next = stops.indexOf(document.activeElement as HTMLElement) + (event.shiftKey ? -1 : 1);
  event.preventDefault();
  stops.at(next % stops.length)?.focus();
}

/** For screens that keep the dialog open while they work. Most use `askUser`. */
export function Dialog(props: DialogProps) {
  const {
    title,
    children,
    sign = 'question',
    confirm = 'موافق',
    cancel = 'إلغاء',
    busy,
    onConfirm,
    onCancel,
  } = props;
  const id = useId();
  const veil = useRef<HTMLDivElement>(null);

  // What lies beneath takes no key and no click meanwhile, and gets the focus back afterwards.
  useLayoutEffect(() => {
    const before = document.activeElement;
    const beneath = [...veil.current!.parentElement!.children].filter(
      (element) => element !== veil.current && !element.hasAttribute('inert'),
    );
    beneath.forEach((element) => element.toggleAttribute('inert', true));
    veil.current!.querySelector<HTMLElement>('[data-default]')?.focus();
    return () => {
      beneath.forEach((element) => element.removeAttribute('inert'));
      if (before instanceof HTMLElement) before.focus();
    };
  }, []);

  const isDefault = (isConfirm: boolean) => isConfirm === (sign !== 'delete' || cancel === null) || undefined;
  return createPortal(
    <div
      className="veil"
      ref={veil}
      onMouseDown={(event) => event.target === event.currentTarget && onCancel()}
      onKeyDown={(event) => {
        event.stopPropagation();
        // A key still held down from before must not answer.
        if (event.key === 'Enter' && event.repeat) event.preventDefault();
        if (event.key === 'Escape') onCancel();
        if (event.key === 'Tab') keepTabInside(event, event.currentTarget);
      }}
    >
      <div
        className="dialog"
        role="alertdialog"
        aria-modal="true"
        tabIndex={-1} // a click on its text leaves the keys in the dialog
        aria-labelledby={`${id}-title`}
        aria-describedby={`${id}-text`}
        data-tone={TONES[sign]}
      >
        <span className="dialog__sign">
          <Icon name={sign} />
        </span>
        <h2 className="dialog__title" id={`${id}-title`}>
          {title}
        </h2>
        <div className="dialog__text" id={`${id}-text`}>
          {children}
        </div>
        <div className="dialog__buttons">
          {cancel !== null && (
            <Button onClick={onCancel} data-default={isDefault(false)}>
              {cancel}
            </Button>
          )}
          <Button
            kind={sign === 'delete' ? 'danger' : 'primary'}
            busy={busy}
            onClick={onConfirm}
            data-default={isDefault(true)}
          >
            {confirm}
          </Button>
        </div>
      </div>
    </div>,
    document.getElementById('root')!,
  );
}

interface AskedQuestion extends Question {
  number: number;
  answer: (isConfirmed: boolean) => void;
}

let show: ((question: AskedQuestion) => void) | undefined;
let asked = 0;

/** `if (await askUser({ title: 'تأكيد حذف الفاتورة', text: …, sign: 'delete', confirm: 'تأكيد الحذف' })) …` */
export const askUser = (question: Question): Promise<boolean> =>
  new Promise((answer) => (show ? show({ ...question, number: ++asked, answer }) : answer(false)));

/** Shows a message until it has been read. */
export const tellUser = async (
  title: string,
  text: ReactNode,
  sign: Question['sign'] = 'info',
): Promise<void> => void (await askUser({ title, text, sign, cancel: null }));

/** Stands once in every page. Questions asked at the same time follow one another. */
export function QuestionHost() {
  const [questions, setQuestions] = useState<readonly AskedQuestion[]>([]);
  useEffect(() => {
    show = (question) => setQuestions((waiting) => [...waiting, question]);
    return () => (show = undefined);
  }, []);
  const question = questions[0];
  if (!question) return null;
  const answerWith = (isConfirmed: boolean) => () => {
    setQuestions((waiting) => waiting.slice(1));
    question.answer(isConfirmed);
  };
  return (
    <Dialog key={question.number} {...question} onConfirm={answerWith(true)} onCancel={answerWith(false)}>
      {typeof question.text === 'string' ? <FailureText text={question.text} /> : question.text}
    </Dialog>
  );
}
