import { html, type TemplateResult } from 'lit-html';
import type { ExecutionMark } from '../../chart/quick-views/session-chart';
import { counted } from '../../shell/french';
import { highlighted, num, pnlValue, signedMoney, signedPoints } from '../formats';
import type { BacktestExecution } from '../launch/types';
import type { BacktestTrade } from '../run/types';
import type { TrackerBar } from '../types';

/** What the chart is opened for: one trade, or all that pass the filters. */
export interface ChartSubject {
  execution: BacktestExecution;
  trades: readonly BacktestTrade[];
  trade?: BacktestTrade;
}

/** Beyond so many marks their prices would hide the candles. */
export const mostLabels = 40;

const markOf = (time: number, price: number, direction: number, side: string): ExecutionMark => ({
  time,
  price,
  direction,
  color: direction > 0 ? '#79e4ba' : '#ff9eab',
  label: `${side} ${num(price)}`,
});

/** The fills within some candles; a crowd of them has no labels. */
export function executionMarks(
  { trade, trades }: ChartSubject,
  candles: readonly TrackerBar[],
): ExecutionMark[] {
  const [from, to] = [candles[0].time, candles[candles.length - 1].end];
  const fills: ExecutionMark[] = [];
  for (const { entryTime, entry, exitTime, exit, side } of trade ? [trade] : trades) {
    if (entryTime >= from && entryTime <= to) fills.push(markOf(entryTime, entry, side, 'E'));
    if (exitTime >= from && exitTime <= to) fills.push(markOf(exitTime, exit, -side, 'S'));
  }
  return fills.length > mostLabels ? fills.map(fill => ({ ...fill, label: '' })) : fills;
}

/** The line above the chart. */
export function subjectLine({ trade, trades, execution }: ChartSubject): TemplateResult | string {
  if (!trade)
    return `${counted(trades.length, 'trade retenu')}. Achats en vert, ventes en rouge. Les repères suivent la fenêtre du graphique.`;
  const excursion = (points: number) =>
    highlighted(
      `${signedPoints(points)} pts (${signedMoney(points * trade.quantity * execution.config.pointValue)})`,
      points,
    );
  return html`Entrée ${num(trade.entry)} · sortie ${num(trade.exit)} · PnL net ${pnlValue(trade.net)} · MAE ${excursion(trade.mae)} · MFE ${excursion(trade.mfe)} · ${trade.reason}`;
}
