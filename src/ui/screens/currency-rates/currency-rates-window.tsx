/** The company's currencies with their rates, and the form that adds one. */

import type { ScreenProps } from '../../routes.ts';
import { CurrencyEditor } from './currency-editor.tsx';
import { CurrencyList } from './currency-list.tsx';

export default function CurrencyRatesWindow({ onClose, isEditor }: ScreenProps & { isEditor?: boolean }) {
  return isEditor ? <CurrencyEditor onClose={onClose} /> : <CurrencyList onClose={onClose} />;
}
