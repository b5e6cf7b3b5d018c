/** Typed lines are hours of work: nothing takes their place unasked. */

import { askUser } from '../../controls/questions.tsx';

export const askToLeave = (): Promise<boolean> =>
  askUser({
    title: 'تنبيه',
    sign: 'discard',
    text: 'هناك تعديلات غير محفوظة، وسيتم تجاهلها.',
    confirm: 'المتابعة بدون حفظ',
    cancel: 'متابعة التحرير',
  });
