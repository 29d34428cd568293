import { soundPrices } from '../../market-time/candles/bars';
import { calendarDate } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import { ServiceError } from '../../shell/net/service-error';
import { finvizCsvRows, isPage } from './csv';

/** What an answer with candles must be about, and which of them count. */
export interface CandleReading {
  /** The ticker that was asked for. */
  symbol: string;
  /** The unit as Finviz names it, such as "i1" or "d". */
  frame: string;
  now?: number;
  /** Only candles before this time. */
  historyEnd?: number;
  /** The newest so many, where no end of the history is given. */
  count?: number;
}

const historyLength = 40 * 86_400_000;
const noon = 12 * 3_600_000;

/** The units below the day, by their minutes, as Finviz names them. */
export const finvizTimeframes: ReadonlyMap<number, string> = new Map([
  [1, 'i1'],
  [5, 'i5'],
  [15, 'i15'],
  [30, 'i30'],
  [60, 'h'],
]);

/** The failure of an answer that can't be read. */
export const unusableCandles = (): ServiceError =>
  new ServiceError('invalid', 'Mini-graphique Finviz indisponible.');

/** Reads the candles of a quote answer; one that belongs to something else counts for nothing. */
export function readFinvizMiniCandles(payload: unknown, reading: CandleReading): Bar[] {
  const { symbol, frame, now = Date.now(), historyEnd, count = 120 } = reading;
  const answer = (payload ?? {}) as Record<string, unknown>;
  const { ticker, timeframe, date, open, high, low, close, volume } = answer;
  const lists = [date, open, high, low, close] as number[][];
  const isSound = lists.every(list => Array.isArray(list) && list.length === lists[0].length);
  if (ticker !== symbol || timeframe !== frame || !isSound) throw unusableCandles();

  const isDaily = frame === 'd';
  const earliest = historyEnd === undefined || isDaily ? 1 : historyEnd - historyLength;
  const latest = Math.min(now + 1000, (historyEnd ?? Number.POSITIVE_INFINITY) - 1);
  const bars = new Map<number, Bar>();
  const [dates, opens, highs, lows, closes] = lists;
  for (const [index, seconds] of dates.entries()) {
    const time = seconds * 1000;
    const bar: Bar = { time, o: opens[index], h: highs[index], l: lows[index], c: closes[index] };
    if (!(time >= earliest && time <= latest) || !soundPrices(bar)) continue;
    const traded = Array.isArray(volume) ? volume[index] : undefined;
    if (Number.isFinite(traded) && traded >= 0) bar.v = traded;
    bars.set(time, bar);
  }
  if (!bars.size) throw unusableCandles();
  const rising = [...bars.values()].sort((a, b) => a.time - b.time);
  return historyEnd !== undefined && !isDaily ? rising : rising.slice(-count);
}

/** Noon UTC of a date written 2026-03-06 or 3/6/2026. */
function quoteDate(text: string): number | undefined {
  const [, month, day, year] = text.match(/^(\d{1,2})\/(\d{1,2})\/(\d{4})$/) ?? [];
  const date = calendarDate(year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : text);
  return date === undefined ? undefined : date + noon;
}

/** Reads the daily export of one stock; the bars keep the order of the file. */
export function parseFinvizStockHistoryCsv(csv: string, symbol: string): Bar[] {
  if (typeof csv !== 'string' || isPage(csv))
    throw new ServiceError('rights', 'Finviz a refusé l’export historique de ce titre.');
  const [header = [], ...rows] = finvizCsvRows(csv.replace(/^\uFEFF/, ''));
  const names = header.map(name => name.toLowerCase());
  const places = ['date', 'open', 'high', 'low', 'close'].map(name => names.indexOf(name));
  const [volumeAt, tickerAt] = [names.indexOf('volume'), names.indexOf('ticker')];
  if (places.includes(-1)) throw unusableCandles();
  return rows.flatMap(cells => {
    const [date, ...prices] = places.map(place => cells[place] ?? '');
    const [o, h, l, c] = prices.map(Number);
    const time = quoteDate(date);
    const isOther = tickerAt >= 0 && cells[tickerAt]?.toUpperCase() !== symbol;
    if (isOther || time === undefined || !soundPrices({ o, h, l, c })) return [];
    const traded = cells[volumeAt] ? Number(cells[volumeAt].replaceAll(',', '')) : Number.NaN;
    return [{ time, o, h, l, c, ...(traded >= 0 && Number.isFinite(traded) && { v: traded }) }];
  });
}
