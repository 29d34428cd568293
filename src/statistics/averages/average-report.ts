import { html } from 'lit-html';
import type { MarketState } from '../../feeds/types';
import { missing, number, pct } from '../../shell/formats';
import { counted } from '../../shell/french';
import { runAnalysis } from '../analysis/analysis';
import { durationCells } from '../figures';
import { distributionLabel, movementLabel } from '../movement';
import { createMovementReport, historyLabel, type ReportContext } from '../movement-report';
import {
  type AverageKind,
  type CrossingCycles,
  createCrossingReader,
  summarizeCrossings,
} from './crossing-cycles';
/** Builds the dashboard "EMA/SMA Stat"; what it gives back draws it for a market and the chart's unit. */
export function createAverageReport(context: ReportContext) {
  const report = createMovementReport<CrossingCycles>(
    {
      prefix: 'average-stat',
      dialog: 'average-stats-dialog',
      status: 'average-stat-summary',
      rows: 'average-stat-rows',
      bars: 'average-stat-chart',
    },
    context,
  );

  return function drawAverageCrossReport(market: MarketState | undefined, selectedUnit: string): void {
    const frame = report.unit(selectedUnit);
    if (!frame) return;
    const kind: AverageKind = report.choice('kind') === 'SMA' ? 'SMA' : 'EMA';
    const length = Number(report.choice('length')) || 20;
    const source = report.source(
      frame,
      [kind, length],
      period => (record, signal, progress) =>
        runAnalysis({ type: 'average', record, frame, period, kind, length }, progress, signal),
    );
    if (!source) return;

    const direction = report.direction();
    const measure = report.measure();
    const show = (cycles: CrossingCycles, name?: string, tooShort = false) => {
      const { total, points, minutes, bins } = summarizeCrossings(cycles[direction], measure);
      const pending = cycles.pending === direction ? ' · 1 cycle en cours' : '';
      const none = tooShort
        ? 'Historique insuffisant pour cette moyenne.'
        : `Aucun cycle terminé dans ce sens${pending}${name ? ` · ${name}` : ''}.`;
      const median = `Médiane ${movementLabel(points ?? 0, measure)} · Inversion après ${number(minutes)} min`;
      return {
        status: total
          ? `${counted(total, 'cycle terminé')} · ${median}${pending} · ${name ?? historyLabel(frame)}`
          : none,
        rows: bins.map(
          ({ count, durations }, bin) => html`<tr>
            <th scope="row">${distributionLabel(bin, measure)}</th>
            <td>${total ? count : missing}</td>
            <td class="breakout-rate">${total ? pct((100 * count) / total) : missing}</td>
            ${durationCells(durations)}
          </tr>`,
        ),
        bins: bins.map(({ count }) => count),
        total,
      };
    };

    if (source !== 'live') {
      report.draw([source], () => show(source.data, source.name));
      return;
    }
    const series = market?.series.get(frame.key);
    const bars = series?.indicatorHistory ?? series?.closed ?? [];
    report.draw([frame, kind, length, series && bars, bars.length, bars.at(-1)], () => {
      const reader = createCrossingReader(frame, kind, length);
      bars.forEach(reader.add);
      return show(reader.result(), undefined, bars.length < length + 2);
    });
  };
}
