/** Small pieces that the list of orders, an order's details and its questions share. */

import type { OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { Icon } from '../../controls/icon.tsx';
import { Num } from '../../controls/number.tsx';
import { formatOrderAmount, invoiceSign, statusSign } from './order-values.ts';

export const Money = ({ amount, currency }: { amount: unknown; currency?: string }) => (
  <span className="num money">
    <Num>{formatOrderAmount(amount, currency)}</Num>
    {currency && <span className="quiet"> {currency}</span>}
  </span>
);

const Badge = ({ sign }: { sign: ReturnType<typeof statusSign> }) => (
  <span className={`badge badge--${sign.tone}`}>
    <Icon name={sign.icon} />
    {sign.label}
  </span>
);

export const OrderStatusBadge = ({ order }: { order: OrderInboxRecord }) => (
  <Badge sign={statusSign(order)} />
);

export function InvoiceStateChip({ order }: { order: OrderInboxRecord }) {
  const sign = invoiceSign(order);
  return sign && <Badge sign={sign} />;
}
