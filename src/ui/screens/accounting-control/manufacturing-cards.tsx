/** The indicators of manufacturing, each a button that asks which operations it comes from, and the days behind them. */

import { Fragment, useId, type CSSProperties } from 'react';
import { formatAmountFixed2, formatQuantityFixed2 } from '../../../shared/formats.ts';
import { Icon } from '../../controls/icon.tsx';
import { Num } from '../../controls/number.tsx';
import {
  barHeights,
  compareWithPreviousPeriod,
  MANUFACTURING_KPI_CARDS,
  MANUFACTURING_METRICS,
  trendTone,
  type Comparison,
  type MetricKey,
  type ProductionDay,
  type ProductionMetrics,
} from './manufacturing-figures.ts';

const SIGNS = { up: 'rise', down: 'fall', flat: 'level' } as const;

const Trend = ({ comparison, lowerIsBetter }: { comparison: Comparison; lowerIsBetter?: boolean }) => (
  <span className="figure__trend" data-tone={trendTone(comparison, lowerIsBetter)}>
    <Icon name={comparison.percentage === null ? 'level' : SIGNS[comparison.direction]} />
    {comparison.percentage === null ? (
      'لا توجد بيانات للفترة السابقة'
    ) : (
      <span>
        <Num>{formatAmountFixed2(comparison.percentage)}%</Num> عن السابقة
      </span>
    )}
  </span>
);

interface KpiCardProps {
  card: (typeof MANUFACTURING_KPI_CARDS)[number];
  current: ProductionMetrics;
  previous: ProductionMetrics;
  isSelected: boolean;
  onPress: () => void;
}

/** The figures lie over their button, which has a name of its own: it says what a press does. */
function ManufacturingKpiCard({ card, current, previous, isSelected, onPress }: KpiCardProps) {
  const id = useId();
  const { label, format, lowerIsBetter } = MANUFACTURING_METRICS[card.key];
  const value = current[card.key];
  return (
    <div className="production__card">
      <button
        type="button"
        className="figure"
        aria-pressed={isSelected}
        aria-label={`${label}، عرض العمليات المكوّنة للقيمة`}
        aria-describedby={id}
        onClick={onPress}
      />
      <div id={id} className="production__figure">
        <span className="production__value">
          <span className="figure__label">{card.label}</span>
          <span className="figure__value">
            <Num>{format(value)}</Num>
          </span>
        </span>
        {card.facts.length > 0 && (
          <span className="figure__facts">
            {card.facts.map((fact) => (
              <Fragment key={fact.label}>
                <span>{fact.label}</span>
                <Num>{fact.value(current)}</Num>
              </Fragment>
            ))}
          </span>
        )}
        {card.hasMeter && (
          <span className="progress">
            <span style={{ inlineSize: `${Math.min(Math.max(value ?? 0, 0), 100)}%` }} />
          </span>
        )}
        <Trend
          comparison={compareWithPreviousPeriod(value, previous[card.key])}
          lowerIsBetter={lowerIsBetter}
        />
      </div>
    </div>
  );
}

interface KpiCardsProps {
  current: ProductionMetrics;
  previous: ProductionMetrics;
  selectedMetricKey: MetricKey | '';
  onSelect: (key: MetricKey | '') => void;
}

export const ManufacturingKpiCards = ({ selectedMetricKey, onSelect, ...periods }: KpiCardsProps) => (
  <section className="figures" aria-label="ملخص أداء التصنيع">
    {MANUFACTURING_KPI_CARDS.map((card) => (
      <ManufacturingKpiCard
        key={card.key}
        card={card}
        {...periods}
        isSelected={card.key === selectedMetricKey}
        onPress={() => onSelect(card.key === selectedMetricKey ? '' : card.key)}
      />
    ))}
  </section>
);

const series = [
  { key: 'input', label: 'الإدخال' },
  { key: 'output', label: 'الإنتاج' },
  { key: 'waste', label: 'الهدر' },
] as const;

export function ManufacturingTrend({ days }: { days: readonly ProductionDay[] }) {
  const heights = barHeights(days);
  return (
    <section className="panel" aria-label="اتجاه التشغيل">
      <header className="panel__head">
        <h2 className="panel__title">اتجاه التشغيل</h2>
        <span className="soft">آخر {days.length} أيام لها حركة ضمن الفترة</span>
        <div className="chart__keys panel__aside" role="group" aria-label="مفتاح المخطط">
          {series.map(({ key, label }) => (
            <span key={key} className="chart__key">
              {label}
            </span>
          ))}
        </div>
      </header>
      {days.length === 0 ? (
        <div className="empty">لا توجد حركة لرسم الاتجاه ضمن هذا النطاق</div>
      ) : (
        <div className="chart" role="img" aria-label="مقارنة الإدخال والإنتاج والهدر حسب اليوم">
          {days.map((day, index) => (
            <div key={day.label} className="chart__group">
              {series.map(({ key, label }) => (
                <span
                  key={key}
                  className="chart__bar"
                  title={`${label} ${formatQuantityFixed2(day[key])}`}
                  style={{ '--value': heights[index]![key] } as CSSProperties}
                />
              ))}
              <span className="chart__label">{day.label}</span>
            </div>
          ))}
        </div>
      )}
    </section>
  );
}
