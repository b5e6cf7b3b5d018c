/** The orders that came from outside or were typed here, and the server that they come from. */

import './operations-center.css';
import { useState } from 'react';
import type { OrderInboxKind } from '../../../contract/order-inbox.ts';
import { Icon, type IconName } from '../../controls/icon.tsx';
import { Window } from '../../controls/window.tsx';
import type { ScreenProps } from '../../routes.ts';
import { OrderConnectionPage } from './order-connection-page.tsx';
import { Inspector } from './order-details.tsx';
import { OrderReview } from './order-review.tsx';
import type { Orders } from './use-inbox.ts';

type Section = OrderInboxKind | 'connection';

const sections: readonly { id: Section; label: string; icon: IconName }[] = [
  { id: 'sales', label: 'طلبات البيع', icon: 'invoice' },
  { id: 'purchase', label: 'طلبات الشراء', icon: 'material' },
  { id: 'connection', label: 'الاتصال', icon: 'link' },
];

const later: readonly { label: string; icon: IconName }[] = [
  { label: 'المدفوعات', icon: 'payment' },
  { label: 'المستحقات', icon: 'calendar' },
];

export default function OperationsCenterWindow({ onClose }: ScreenProps) {
  const [section, setSection] = useState<Section>('sales');
  const [inboxes, setInboxes] = useState<Partial<Record<OrderInboxKind, Orders>>>({});
  return (
    <Window title="مركز العمليات" isBranded backdrop="document" onClose={onClose}>
      <div className="window__body operations-center">
        <nav className="panel panel--pad sections" aria-label="مساحة العمل">
          <p className="soft">مساحة العمل</p>
          <ul className="quicks">
            {sections.map(({ id, label, icon }) => (
              <li key={id}>
                <button
                  type="button"
                  className="quick"
                  aria-current={id === section ? 'page' : undefined}
                  onClick={() => setSection(id)}
                >
                  <Icon name={icon} />
                  <span className="cut">{label}</span>
                  {id !== 'connection' && (
                    <span className="badge badge--count">{inboxes[id]?.length ?? 0}</span>
                  )}
                </button>
              </li>
            ))}
          </ul>
          <hr />
          <p className="soft">قريبًا</p>
          <ul className="quicks">
            {later.map(({ label, icon }) => (
              <li key={label}>
                <button type="button" className="quick" disabled>
                  <Icon name={icon} />
                  <span className="cut">{label}</span>
                  <span className="quiet">لاحقًا</span>
                </button>
              </li>
            ))}
          </ul>
          <p className="tip">
            <b className="panel__title">اتصال التطبيقات</b>افحص الحالة من صفحة الاتصال
          </p>
        </nav>
        {section === 'connection' ? (
          <>
            <OrderConnectionPage />
            <Inspector title="اتصال التطبيقات">تحقق من الخادم والمصدر من صفحة الاتصال.</Inspector>
          </>
        ) : (
          <OrderReview
            key={section}
            kind={section}
            orders={inboxes[section]}
            onOrders={(orders) => setInboxes((known) => ({ ...known, [section]: orders }))}
          />
        )}
      </div>
    </Window>
  );
}
