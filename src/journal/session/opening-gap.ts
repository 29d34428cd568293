import { barAtTime, firstBarFrom } from '../../market-time/candles/bars';
import type { TradingHours } from '../../market-time/time/equity-bounds';
import { followsGlobexBreak } from '../../market-time/time/globex-rest';
import type { Bar, PriceMark } from '../../market-time/types';
import { mixesContracts } from '../readings/observed-bar';
import { isCompleteMinute, isObservedMinute, minuteLength, minuteLists, minuteReader } from './minutes';
import { openingWindow } from './regular-session';
import type { MinuteSource, OpeningGapReading, OpeningWindow } from './types';

export interface OpeningGapOptions {
  tickSize?: number;
  /** The last live price. */
  quote?: PriceMark;
  /** A New York stock, with its listed hours. */
  equity?: boolean;
  regularHours?: TradingHours;
}

const quoteLife = minuteLength;
/** A fill counts as advancing for so long after its last step. */
const progressLife = 5 * minuteLength;

/** The forming minute, as long as it is the minute of `now` and knows nothing later. */
function formingMinute({ current }: MinuteSource, now: number): Bar | undefined {
  return current && now < current.time + minuteLength && isObservedMinute(current, now) ? current : undefined;
}

/** The complete minute that starts at a time, once it is over. */
function closedMinute(lists: readonly (readonly Bar[])[], time: number, now: number): Bar | undefined {
  if (time + minuteLength > now) return undefined;
  for (const bars of lists) {
    const bar = barAtTime(bars, time);
    if (bar && isCompleteMinute(bar)) return bar;
  }
  return undefined;
}

/** When the futures last traded before an opening: days ago where a holiday lies between, and earlier than usual. */
function closeBefore(lists: readonly (readonly Bar[])[], { start, previousCloseAt }: OpeningWindow): number {
  const ends = lists.map(bars => (bars[firstBarFrom(bars, start) - 1]?.time ?? 0) + minuteLength);
  const end = Math.max(...ends);
  return followsGlobexBreak(end, start) ? end : previousCloseAt;
}

/** The known minutes of a contract in an opening's session up to now. */
function* knownMinutes(
  lists: readonly (readonly Bar[])[],
  forming: Bar | undefined,
  contract: string | undefined,
  { start, end }: OpeningWindow,
  now: number,
): Generator<Bar> {
  const cutoff = Math.min(now, end);
  const fits = ({ contractCode }: Bar) => !contract || !contractCode || contractCode === contract;
  const isWhole = (bar: Bar) => isCompleteMinute(bar) && fits(bar);
  const isKnown = (bar: Bar) => isObservedMinute(bar, bar.time + minuteLength) && fits(bar);
  const readMinute = minuteReader(lists, start);
  for (let time = start; time + minuteLength <= cutoff; time += minuteLength) {
    const bar = readMinute(time, isWhole) ?? readMinute(time, isKnown);
    if (bar) yield bar;
  }
  if (forming && forming.time >= start && forming.time < end && fits(forming)) yield forming;
}

/**
 * The gap of the latest opening, the New York session's or the futures day's, and how much of it the market has filled.
 * Nothing when one of its two prices isn't known for certain, or when it is smaller than a tick.
 */
export function readJournalOpeningGap(
  source: MinuteSource | undefined,
  now: number,
  options: OpeningGapOptions,
): OpeningGapReading | undefined {
  const { tickSize = 0, quote } = options;
  if (!source || !Number.isFinite(now) || !(tickSize > 0)) return undefined;
  const window = openingWindow(now, options);
  if (!window) return undefined;
  const { opening, start, end } = window;
  const lists = minuteLists(source);
  const previousCloseAt = opening === 'globex' ? closeBefore(lists, window) : window.previousCloseAt;
  const forming = formingMinute(source, now);
  const closeTime = previousCloseAt - minuteLength;
  const closeBar = closedMinute(lists, closeTime, now);
  const isOpening = forming?.time === start && !forming.partial && !forming.incomplete;
  const openBar = closedMinute(lists, start, now) ?? (isOpening ? forming : undefined);
  if (!closeBar || !openBar || mixesContracts([closeBar, openBar])) return undefined;
  const contract = closeBar.contractCode || openBar.contractCode;

  const precision = tickSize * 1e-6;
  const change = openBar.o - closeBar.c;
  const size = Math.abs(change);
  if (size < tickSize - precision) return undefined;
  const direction = Math.sign(change);
  const depthOf = (price: number) => (openBar.o - price) * direction;
  let covered = 0;
  let advancedAt = -Infinity;
  const measure = (price: number, time: number) => {
    const depth = depthOf(price);
    if (depth <= covered + precision) return;
    covered = depth >= size - precision ? size : depth;
    advancedAt = time;
  };
  for (const { time, h, l } of knownMinutes(lists, forming, contract, window, now)) {
    measure(direction > 0 ? l : h, Math.min(time + minuteLength, now));
    if (covered >= size) break;
  }

  const isLive =
    quote !== undefined &&
    Number.isFinite(quote.price) &&
    quote.time >= start &&
    quote.time < end &&
    quote.time <= now &&
    now - quote.time <= quoteLife;
  if (isLive && covered < size) measure(quote.price, quote.time);

  const remaining = size - covered;
  const status = remaining === 0 ? 'filled' : covered > 0 ? 'partial' : 'open';
  const inProgress =
    status === 'partial' &&
    isLive &&
    now < end &&
    depthOf(quote.price) > precision &&
    now - advancedAt <= progressLife;
  return {
    opening,
    start,
    closeTime,
    previousCloseAt,
    openPrice: openBar.o,
    previousClose: closeBar.c,
    change,
    size,
    direction,
    covered,
    remaining,
    status,
    inProgress,
  };
}
