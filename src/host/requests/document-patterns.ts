/** The company's own kinds of documents. Before one is made or deleted, the host asks in front of the window that wants it. */
import type { MessageBox } from '../../../platform/desktop/types.ts';
import type { DeletedPattern, documentPatternRequests } from '../../contract/master-data.ts';
import { getUsedDocumentPatternIds } from '../../documents/pattern-use.ts';
import {
  deleteDocumentPattern,
  getDocumentPatterns,
  persistDocumentPatternsSettings,
  readDocumentPatternsSettings,
} from '../../documents/patterns.ts';
import { isSystemPatternId } from '../../shared/documents/document-patterns.ts';
import { cleanText } from '../../shared/values.ts';
import { confirm, showMessage } from '../questions.ts';
import { change, readRecord, type Caller, type Handlers } from './handlers.ts';

export const documentPatternHandlers: Handlers<typeof documentPatternRequests> = {
  getDocumentPatterns: readRecord('settings', getDocumentPatterns, 'تعذر قراءة أنماط المستندات'),
  saveDocumentPatterns: change(
    async (settings) => ({
      settings: await persistDocumentPatternsSettings(settings),
      queued: false as const,
      offline: false as const,
    }),
    'تعذر حفظ أنماط المستندات',
  ),
  confirmCreateDocumentPattern: async (from) => ({
    ok: true,
    confirmed: await confirm(from, {
      title: 'تأكيد الإنشاء',
      message: 'هل تريد إنشاء نوع جديد؟',
      button: 'إنشاء',
    }),
  }),
  async requestDeleteDocumentPattern(pattern, from) {
    const reply = await tryToDelete(pattern, from);
    if (!reply.ok)
      await tell(from, { kind: 'error', title: 'خطأ', message: reply.error ?? COULD_NOT_DELETE });
    return reply;
  },
};

const COULD_NOT_DELETE = 'تعذر حذف نمط المستند';

const tryToDelete = change(
  async (pattern: { id: string }, from): Promise<DeletedPattern> => {
    const id = cleanText(pattern?.id);
    if (!id) throw new Error('معرّف النمط مطلوب');
    if (isSystemPatternId(id)) return { canDelete: false, reason: 'system' };
    const stored = (await readDocumentPatternsSettings()).patterns.find((each) => each.id === id);
    if (!stored) throw new Error('النمط غير موجود');
    if ((await getUsedDocumentPatternIds([id])).has(id)) {
      const message = 'نمط المستند المحدد مستخدم في مستند محفوظ\nلا يمكن الحذف.';
      await tell(from, { kind: 'error', title: 'خطأ', message });
      return { canDelete: false, reason: 'used' };
    }
    const isConfirmed = await confirm(from, {
      title: 'تأكيد الحذف',
      message: `هل تريد حذف نمط المستند «${stored.nameAr}»؟`,
      detail: 'لن يتم الحذف إذا اخترت إلغاء.',
      button: 'حذف',
    });
    if (!isConfirmed) return { canDelete: false, canceled: true };
    const settings = await deleteDocumentPattern(id);
    await tell(from, { kind: 'info', title: 'تم الحذف', message: `تم حذف نمط المستند «${stored.nameAr}».` });
    return { canDelete: true, deleted: true, settings };
  },
  COULD_NOT_DELETE,
  { canDelete: false },
);

type Notice = Pick<MessageBox, 'kind' | 'title' | 'message'>;

/** Nobody is left to read it once the window has closed. */
async function tell(from: Caller, notice: Notice): Promise<void> {
  if (from && !from.destroyed) await showMessage({ ...notice, buttons: ['إغلاق'], owner: from });
}
