/** What the views of the control centre share: their bar, the figures above and the table that explains them. */

import type { ReactNode } from 'react';
import { Button } from '../../controls/button.tsx';
import { Num } from '../../controls/number.tsx';
import { Empty, StatusLine } from '../../controls/status.tsx';
import { Table, type Column } from '../../controls/table.tsx';
import { Window } from '../../controls/window.tsx';
import type { Report } from '../../kits/report/use-report.ts';
import type { ScreenProps } from '../../routes.ts';
import type { ManufacturingScope } from './manufacturing-scope.ts';

export type ControlViewName = 'settlements' | 'inventory' | 'manufacturing-selector' | 'manufacturing';

export interface ControlViewProps extends ScreenProps {
  title: string;
  /** Kept by the window for the two views of manufacturing. */
  scope: ManufacturingScope;
  onView: (view: ControlViewName) => void;
}

export interface ControlView<Row> {
  title: string;
  figures: readonly { label: string; value: string }[];
  table: {
    title: string;
    count: string;
    columns: readonly Column<Row>[];
    rowKey: (row: Row) => string;
    nothing: string;
  };
}

interface ControlWindowProps<Row> extends ControlView<Row> {
  report: Report<{ rows: readonly Row[] }>;
  onClose: () => void;
}

/** After a failure the figures stay, with the reason above them. */
export function ControlWindow<Row>({ title, figures, table, report, onClose }: ControlWindowProps<Row>) {
  const isLoading = report.status === 'loading';
  const rows = report.result?.rows ?? [];
  return (
    <ControlFrame title={title} isLoading={isLoading} onRefresh={report.refresh} onClose={onClose}>
      {report.message && <StatusLine state="error" message={report.message} />}
      {isLoading ? (
        <Empty loading>جاري احتساب البيانات...</Empty>
      ) : (
        <>
          <section className="figures" aria-label={title}>
            {figures.map(({ label, value }) => (
              <p key={label} className="figure">
                <span className="figure__label">{label}</span>
                <span className="figure__value">
                  <Num>{value}</Num>
                </span>
              </p>
            ))}
          </section>
          <section className="panel panel--grow" aria-label={table.title}>
            <header className="panel__head">
              <h2 className="panel__title">{table.title}</h2>
              <span className="panel__aside">{table.count}</span>
            </header>
            <Table label={table.title} columns={table.columns} rows={rows} rowKey={table.rowKey} autoFocus>
              {!report.message && <Empty icon="report">{table.nothing}</Empty>}
            </Table>
          </section>
        </>
      )}
    </ControlFrame>
  );
}

interface ControlFrameProps {
  title: string;
  isLoading?: boolean;
  onRefresh?: () => void;
  onClose: () => void;
  /** Further buttons. */
  tools?: ReactNode;
  /** What the figures are about. */
  facts?: ReactNode;
  children?: ReactNode;
}

export const ControlFrame = (props: ControlFrameProps) => {
  const { title, isLoading, onRefresh, onClose, tools, facts, children } = props;
  return (
    <Window title={title} backdrop="document" onClose={onClose}>
      <div className="commandbar">
        <div className="commandbar__group">
          <Button icon="refresh" disabled={isLoading || !onRefresh} onClick={onRefresh}>
            تحديث
          </Button>
          {tools}
        </div>
        {facts}
      </div>
      <div className="window__body">{children}</div>
    </Window>
  );
};
