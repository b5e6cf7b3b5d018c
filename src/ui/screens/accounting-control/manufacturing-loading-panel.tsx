/** What is being done while the follow-up of manufacturing is read. */

import { useEffect, useState } from 'react';
import { Icon } from '../../controls/icon.tsx';
import { Code } from '../../controls/number.tsx';
import { cardLabel } from '../../../shared/lookup.ts';
import type { ManufacturingReportSelection } from './manufacturing-scope.ts';

const MANUFACTURING_LOADING_STAGES = [
  'قراءة العمليات',
  'احتساب الإنتاج والهدر',
  'مقارنة الفترة السابقة',
  'تجهيز التقرير',
];

/** Time goes on before the host answers. */
const STAGES_BY_TIME = [
  { after: 450, stage: 1 },
  { after: 1250, stage: 2 },
];
const SLOW_AFTER = 5000;

/** The shape of what is to come. */
const blocks = (count: number, className: string) =>
  Array.from({ length: count }, (_, index) => <span key={index} className={className} />);

interface LoadingPanelProps {
  appliedSelection: ManufacturingReportSelection;
  /** What the host's answers have come to. */
  loadingStage: number;
}

export function ManufacturingAnalysisLoadingPanel({ appliedSelection, loadingStage }: LoadingPanelProps) {
  const [stageByTime, setStageByTime] = useState(0);
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timers = STAGES_BY_TIME.map(({ after, stage }) => setTimeout(() => setStageByTime(stage), after));
    timers.push(setTimeout(() => setSlow(true), SLOW_AFTER));
    return () => timers.forEach(clearTimeout);
  }, []);
  const current = Math.max(stageByTime, loadingStage);
  const { fromDate, toDate, materialNumber, materialName, warehouseName } = appliedSelection;
  return (
    <div className="analysis" role="status" aria-live="polite" aria-busy="true">
      <div className="production analysis__ghost" aria-hidden="true">
        <div className="figures">{blocks(4, 'figure')}</div>
        <div className="panel">
          <div className="chart">{blocks(7, 'analysis__bar')}</div>
        </div>
        <div className="panel panel--pad">{blocks(5, 'analysis__row')}</div>
      </div>
      <section className="panel panel--pad analysis__card">
        <h2 className="panel__title">نُحضّر تحليل التصنيع</h2>
        <p className="soft">
          نراجع عمليات الفترة المحددة ونقارنها بالفترة السابقة لاحتساب الإنتاجية والهدر والتكلفة.
        </p>
        <p role="group" aria-label="نطاق التقرير المحدد" className="analysis__scope">
          <span>
            <Code>{fromDate}</Code> — <Code>{toDate}</Code>
          </span>
          <span>{cardLabel(materialNumber, materialName) || 'كل المواد'}</span>
          <span>{warehouseName || 'كل المستودعات'}</span>
        </p>
        <ol className="analysis__stages">
          {MANUFACTURING_LOADING_STAGES.map((label, stage) => (
            <li key={label} aria-current={stage === current ? 'step' : undefined}>
              {stage < current ? <Icon name="check" /> : stage === current && <span className="spinner" />}
              {label}
            </li>
          ))}
        </ol>
        <p className="soft analysis__slow">
          {isSlow && 'الفترة تحتوي على بيانات كثيرة، وما زال التحليل جارياً.'}
        </p>
      </section>
    </div>
  );
}
