/*
 * Joins the two relays behind one interface for pages and days. IBKR pages pass straight through
 * and its days are gathered page by page, while Rithmic's answers come from minutes in both cases.
 */
import { closedIbkrChartBars } from '../../feeds/relays/ibkr-bars';
import type { ReadIbkrReplay } from '../../feeds/relays/replay-reader';
import { mergeBars } from '../../market-time/candles/bars';
import { loadRithmicDailyChart, type MinuteReader } from '../../market-time/candles/cme-daily-loader';
import { calendarDay, minute } from '../../market-time/time/clock';
import { stretchHistoryLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { BrokerReaders, DaysRequest } from './types';

/**
 * Walks back from the requested time, page after page, until enough closed days are held or
 * nothing older can be had.
 */
async function readIbkrDays(read: ReadIbkrReplay, request: DaysRequest): Promise<Bar[]> {
  const { symbol, equity, wanted, signal } = request;
  let before = Math.floor(request.before / minute) * minute;
  // Two years is the furthest that the walk goes.
  const from = before - 730 * calendarDay;
  let days: Bar[] = [];
  for (;;) {
    const page = await read({ symbol, frame: '1d', from, before, signal });
    const { regularHours, complete, nextBefore = Number.NaN } = page;
    // The original `request.before` decides which days are closed, not the page's moving end.
    const closed = closedIbkrChartBars(page.bars, { key: '1d' }, request.before, { equity, regularHours });
    days = mergeBars(days, closed, stretchHistoryLimit);
    // The next page must end strictly earlier than this one, otherwise the loop could ask for the
    // same page for ever. A missing `nextBefore` is NaN and fails the first test.
    const hasOlder = Number.isSafeInteger(nextBefore) && nextBefore > from && nextBefore < page.before;
    if (days.length >= wanted || complete || !hasOlder) return days;
    before = nextBefore;
  }
}

/** The history of replays through IBKR's relay and Rithmic's, which has minutes only. */
export function createBrokerReaders(readIbkr: ReadIbkrReplay, readRithmic: MinuteReader): BrokerReaders {
  return {
    async read({ source, ...request }) {
      if (source === 'ibkr') return readIbkr(request);
      // `source` and `frame` have no part in this call, which always gives minutes.
      return { bars: await readRithmic(request.symbol, request.from, request.before, request.signal) };
    },
    readDaily: request =>
      request.source === 'ibkr'
        ? readIbkrDays(readIbkr, request)
        : loadRithmicDailyChart(request, readRithmic),
  };
}
