import { failureOf } from '../../feeds/relays/relay-error';
import { calendarDay, minute } from '../../market-time/time/clock';
import { ibkrEquityBounds, type TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import { validReplayCandle } from '../data/frames';
import type { ReplayBroker } from '../data/types';
import type { BrokerReaders, HistoryFrame } from './types';

/** For each length of bars: that length, the longest range of one read, and its name on screen. */
export const historyFrames = {
  '1m': { period: minute, window: 6 * calendarDay, label: '1 min' },
  '1s': { period: 1000, window: 30 * minute, label: '1 s' },
} as const;

/** Whether IBKR said that it can't serve a contract: another expiry may do. */
export const isUnknownContract = (error: unknown): boolean =>
  [166, 200].includes(failureOf(error).brokerCode ?? 0);

/** Whether a bar is sound, on its grid, and lies whole within [from, before). */
export function isWholeWithin(bar: Bar, period: number, from: number, before: number): boolean {
  return validReplayCandle(bar) && bar.time >= from && bar.time + period <= before && bar.time % period === 0;
}

/** Reads ranges of one symbol page by page, and keeps what the pages tell beside their bars. */
export function createWindowReader(
  read: BrokerReaders['read'],
  source: ReplayBroker,
  symbol: string,
  isStock: boolean,
) {
  const regularHours: TradingHours = {};
  const availableFrom: Record<HistoryFrame, number> = { '1m': -Infinity, '1s': -Infinity };
  const isTraded = ({ time }: Bar) => !isStock || ibkrEquityBounds({ key: '1d' }, time, regularHours);

  /** The bars of a range in rising time, and whether the relay has nothing older. */
  async function readWindow(
    from: number,
    to: number,
    frame: HistoryFrame,
    signal: AbortSignal,
    singlePage = false,
  ): Promise<{ bars: Bar[]; complete: boolean }> {
    const found = new Map<number, Bar>();
    let complete = false;
    for (let before = to; before > from; ) {
      signal.throwIfAborted();
      const page = await read({ source, symbol, frame, from, before, signal });
      signal.throwIfAborted();
      Object.assign(regularHours, page.regularHours);
      if (Number.isFinite(page.availableFrom)) availableFrom[frame] = page.availableFrom!;
      for (const bar of page.bars)
        if (isWholeWithin(bar, historyFrames[frame].period, from, before) && isTraded(bar))
          found.set(bar.time, bar);
      complete = page.complete === true;
      const { nextBefore = Number.NaN } = page;
      if (singlePage || complete || !Number.isSafeInteger(nextBefore) || nextBefore >= before) break;
      before = nextBefore;
    }
    return { bars: [...found.values()].sort((a, b) => a.time - b.time), complete };
  }

  return { readWindow, regularHours, availableFrom };
}

/** The reader of one symbol's ranges. */
export type WindowReader = ReturnType<typeof createWindowReader>;
