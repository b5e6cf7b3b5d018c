/** What a return gives back: the invoice that is typed by its number. */

import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { rateTexts } from '../../kits/document/rate-texts.ts';
import type { DocumentProblem, OpenDocument } from '../../kits/document/use-document.ts';
import { returnedLines, type InvoiceState } from './invoice-form.ts';
import type { VariantTraits } from './invoice-variants.ts';

const refuse = (message: string): DocumentProblem => ({ message, field: 'sourceNumber' });

interface Source {
  load: (text: string) => Promise<DocumentProblem | undefined>;
  /** Where a stored return stands that only knows its source's id. */
  showNumber: (sourceId: string) => Promise<void>;
}

export function useSource(
  { set, fill, setStatus, latest, forShown }: OpenDocument<InvoiceState>,
  { source: list }: VariantTraits,
  readRates: () => Promise<void>,
): Source {
  return {
    /** The typed number is the source's place among the invoices of its kind. */
    load: async (text) => {
      const number = text.trim();
      set({ sourceInvoiceId: '' });
      if (number === '') return refuse('أدخل رقم المستند الأصلي للمرتجع');
      const position = /^[1-9]\d*$/.test(number) ? Number(number) : 0;
      const answer = await forShown(ask(list!, { show: { position } }));
      if (!answer) return undefined;
      if (!answer.ok) {
        return refuse(describeFailure(answer.error, 'تعذر قراءة الفواتير الأصلية من قاعدة البيانات'));
      }
      const source = position > 0 && answer.position === position ? answer.invoices[0] : undefined;
      if (!source) return refuse(`لم يتم العثور على المستند الأصلي رقم ${number}`);
      set({
        sourceInvoiceId: String(source.id),
        sourceNumber: number,
        supplier: source.supplier,
        currencyName: source.currencyName || latest().form.currencyName,
        ...rateTexts(source),
        warehouseName: source.warehouseName,
        lines: returnedLines(source.rows),
      });
      setStatus({});
      await readRates();
      return undefined;
    },
    showNumber: async (id) => {
      const answer = await forShown(ask(list!, { show: { id } }));
      if (answer?.ok && answer.invoices.length) fill({ sourceNumber: String(answer.position) });
    },
  };
}
