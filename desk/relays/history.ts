import { calendarDay, globexSession } from '../../src/market-time/time/clock';
import { frames } from '../../src/market-time/time/frames';
import type { TapeBar } from '../market/tape';
import { isRegular, type RelayInstrument, stockHours } from './instruments';

const minute = 60_000;
/** About how many candles a page holds, and how far the history reaches. */
const pageBars = 600;
const fullReach = 3 * 365 * calendarDay;
const shortReach = 28 * calendarDay;
/** Pages begin on a grid of half weeks: each has some trading, and the same ones come whenever the first was asked. */
const halfWeek = 3.5 * calendarDay;

/** One page of candles that end before a time. */
export function historyPage(
  instrument: RelayInstrument,
  query: URLSearchParams,
  now: number,
  isShort = false,
) {
  const frame = query.get('frame') ?? '';
  const before = Math.min(Number(query.get('before')), now);
  const from = Number(query.get('from') ?? 0);
  const extended = query.get('hours') === 'extended';
  const minutes = frames.find(({ key }) => key === frame)?.minutes ?? (frame === '1s' ? 1 / 60 : 0);
  if (!minutes || !Number.isFinite(before)) return undefined;
  const isDaily = frame === '1d';
  const count = Number(query.get('count')) || pageBars;
  const reach = isShort && instrument.kind === 'stock' ? shortReach : fullReach;
  const available = Math.floor((now - reach) / halfWeek) * halfWeek;
  const isPaged = !from && !query.has('count');
  const period = Math.ceil((pageBars * minutes * minute) / halfWeek) * halfWeek;
  const start = Math.max(available, (Math.floor(before / period) - 1) * period);
  const oldest = isPaged ? start : Math.max(from, available);
  const most = isPaged || from ? 20_000 : count;
  let bars: TapeBar[];
  if (isDaily)
    // Days come dated, as the broker writes them; each opens on the evening before its date.
    bars = instrument
      .bars({ days: 1 }, isPaged ? oldest - calendarDay / 4 : oldest, before, most)
      .map(bar => ({ ...bar, time: globexSession(bar.time).date }))
      .filter(({ time }) => time < before);
  else
    bars = instrument
      .bars({ ms: minutes * minute }, oldest, before, most)
      .filter(({ time }) => instrument.kind !== 'stock' || extended || isRegular(time));
  const first = bars[0]?.time;
  // A range without trading, such as a weekend, is not the end of the history.
  const isCut = bars.length >= most;
  return {
    provider: 'IBKR',
    symbol: query.get('symbol'),
    frame,
    source: query.get('source'),
    before: Number(query.get('before')),
    ...(extended && { hours: 'extended' }),
    bars,
    ...(instrument.kind === 'stock' && { regularHours: stockHours(before).regularHours }),
    availableFrom: available,
    ...(isPaged
      ? { start, period, complete: start <= available, nextBefore: start }
      : from
        ? { complete: from <= available && !isCut, nextBefore: isCut ? first : oldest }
        : { complete: first === undefined || first <= available, nextBefore: first }),
  };
}
