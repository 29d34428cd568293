import { dailyMinutes } from '../../feeds/mini/symbols';
import type { MiniChartReading } from '../../feeds/mini/types';
import { decimal, moment } from '../../shell/formats';
import { labelUnit } from './baskets';

/** A price of the dock: two decimals, whatever the main chart's contract has. */
export const miniPrice = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** Date and time in New York. */
export const miniClock = moment({ dateStyle: 'short', timeStyle: 'medium' });
const day = moment({ dateStyle: 'medium' });

/** The parts that say something, as one line. */
export const line = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(' · ');

/** Says where the candles and the price of a card come from, and how old they are. */
export function sourceDetail(
  entry: MiniChartReading | undefined,
  symbol: string,
  count: number,
  unit: number,
): string {
  const { bars = [], minutes = unit, source, contract, delayCode, hours, quote } = entry ?? {};
  const last = bars.at(-1);
  const delay = Boolean(delayCode) && `code TWS ${delayCode}`;
  const isDaily = minutes === dailyMinutes;
  const shown = Math.min(bars.length, count);
  const candles =
    last &&
    line(
      source?.replace(/ · journalier$/i, ''),
      delay,
      contract !== symbol && contract,
      isDaily && unit !== dailyMinutes
        ? `Aperçu journalier · ${shown} séances · unité demandée ${labelUnit(unit)}`
        : `${labelUnit(minutes)} · ${shown}/${count} bougies`,
      hours === 'extended' && 'Heures étendues',
      `Dernière bougie ${isDaily ? day(last.time) : `${miniClock(last.time)} NY`}`,
    );
  const price =
    quote &&
    `Prix ${quote.source} · ${quote.observedAt ? 'coté' : 'reçu'} ${miniClock(quote.observedAt ?? quote.receivedAt)} NY`;
  // What is wrong comes first, then where the price comes from.
  return line(entry?.error, price, candles, !last && delay, entry?.historyStatus);
}
