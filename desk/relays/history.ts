import { calendarDay, globexSession } from '../../src/market-time/clock';
import { frames } from '../../src/market-time/frames';
import type { TapeBar } from '../tape';
import { isRegular, type RelayInstrument } from './instruments';

const minute = 60_000;
/** How far a page of each unit reaches, and how far the history. */
const pageBars = 600;
const reach = 400 * calendarDay;

/** One page of candles that end before a time. */
export function historyPage(instrument: RelayInstrument, query: URLSearchParams, now: number) {
  const frame = query.get('frame') ?? '';
  const before = Math.min(Number(query.get('before')), now);
  const from = Number(query.get('from') ?? 0);
  const extended = query.get('hours') === 'extended';
  const minutes = frames.find(({ key }) => key === frame)?.minutes ?? (frame === '1s' ? 1 / 60 : 0);
  if (!minutes || !Number.isFinite(before)) return undefined;
  const isDaily = frame === '1d';
  const count = Number(query.get('count')) || pageBars;
  const oldest = Math.max(from, now - reach);
  let bars: TapeBar[];
  if (isDaily)
    // Days come dated, as the broker writes them.
    bars = instrument
      .bars({ days: 1 }, oldest, before, count)
      .map(bar => ({ ...bar, time: globexSession(bar.time).date }));
  else
    bars = instrument
      .bars({ ms: minutes * minute }, oldest, before, from ? 20_000 : count)
      .filter(({ time }) => instrument.kind !== 'stock' || extended || isRegular(time));
  const first = bars[0]?.time;
  return {
    provider: 'IBKR',
    symbol: query.get('symbol'),
    frame,
    source: query.get('source'),
    before: Number(query.get('before')),
    ...(extended && { hours: 'extended' }),
    bars,
    complete: first === undefined || first - minutes * minute <= now - reach,
    nextBefore: first,
  };
}
