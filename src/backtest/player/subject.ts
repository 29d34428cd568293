import { html, type TemplateResult } from 'lit-html';
import type { ExecutionMark } from '../../chart/quick-views/session-chart';
import { highlighted, num, pnlValue, signedMoney, signedPoints } from '../formats';
import type { BacktestExecution } from '../launch/types';
import type { BacktestTrade } from '../run/types';
import type { TrackerBar } from '../types';
import { countWhile } from './search';

/** What the chart is opened for: one trade, or all that pass the filters. */
export interface ChartSubject {
  execution: BacktestExecution;
  trades: readonly BacktestTrade[];
  trade?: BacktestTrade;
}

/** Beyond so many marks their prices would hide the candles, and drawing them would hold the page up. */
const mostLabels = 40;

const markOf = (time: number, price: number, direction: number, label: string): ExecutionMark => ({
  time,
  price,
  direction,
  color: direction > 0 ? '#79e4ba' : '#ff9eab',
  label,
});

/** The fills within some candles. Of a crowd, each candle keeps one buy and one sale, without their prices. */
export function executionMarks({ trade, trades }: ChartSubject, candles: readonly TrackerBar[]) {
  const [from, to] = [candles[0].time, candles[candles.length - 1].end];
  const fills: ExecutionMark[] = [];
  for (const { entryTime, entry, exitTime, exit, side } of trade ? [trade] : trades) {
    if (entryTime >= from && entryTime <= to) fills.push(markOf(entryTime, entry, side, 'E'));
    if (exitTime >= from && exitTime <= to) fills.push(markOf(exitTime, exit, -side, 'S'));
  }
  if (fills.length <= mostLabels)
    return {
      marks: fills.map(fill => ({ ...fill, label: `${fill.label} ${num(fill.price)}` })),
      thinned: false,
    };
  const byCandle = new Map<number, ExecutionMark>();
  for (const fill of fills)
    byCandle.set(
      fill.direction! * countWhile(candles.length, index => candles[index].time <= fill.time),
      fill,
    );
  return { marks: [...byCandle.values()].map(fill => ({ ...fill, label: '' })), thinned: true };
}

/** The line above the chart. */
export function subjectLine({ trade, trades, execution }: ChartSubject): TemplateResult | string {
  if (!trade)
    return `${trades.length} trades retenus. Achats en vert, ventes en rouge. Les repères suivent la fenêtre du graphique.`;
  const excursion = (points: number) =>
    highlighted(
      `${signedPoints(points)} pts (${signedMoney(points * trade.quantity * execution.config.pointValue)})`,
      points,
    );
  return html`Entrée ${num(trade.entry)} · sortie ${num(trade.exit)} · PnL net ${pnlValue(trade.net)} · MAE ${excursion(trade.mae)} · MFE ${excursion(trade.mfe)} · ${trade.reason}`;
}
