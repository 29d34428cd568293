import { calendarDay, hour, minute } from '../../../market-time/time/clock';
import { decimal, moment } from '../../../shell/formats';
import type { RoundTrip, TradeChart } from '../types';
import type { JournalSource } from './journal-key';

const exactTime = moment({
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  fractionalSecondDigits: 3,
});
const exactPrice = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 8 });

/** Whether both the time and the price of an execution are known. */
export const isKnown = (fill: RoundTrip['entry']): fill is RoundTrip['exit'] =>
  Number.isFinite(fill.time) && Number.isFinite(fill.price);

/** When and at what price an execution took place. */
export const executionText = (fill: RoundTrip['entry']): string =>
  isKnown(fill) ? `${exactTime(fill.time)} NY · ${exactPrice(fill.price)}` : 'Indisponible';

function candleLength(step: number): string {
  if (step < minute) return `${step / 1000} s`;
  if (step < hour) return `${step / minute} min`;
  return step < calendarDay ? `${step / hour} h` : `${step / calendarDay} j`;
}

/** Says what a trade's chart shows and what it lacks. */
export function chartStatus(
  chart: TradeChart,
  trade: RoundTrip,
  source: JournalSource,
  failure: string,
): string {
  const candles = chart.bars.length
    ? `Bougies ${candleLength(chart.step)}`
    : 'Bougies indisponibles · exécutions affichées';
  const rebuilt = source === 'VevozudU' && 'Entrée reconstituée à partir des exécutions';
  return [candles, isKnown(trade.entry) ? rebuilt : 'Entrée introuvable', failure]
    .filter(Boolean)
    .join(' · ');
}
