/*
 * Plays whole days of result lookups against a fake clock and checks which companies are asked, in
 * which order and how often. `checks` wires `createResultChecks` to a mocked service and a
 * calendar held in `events`; merged results flow back into it, so the next look sees them as
 * known. `play` moves the clock, and the assertions read the symbols from the recorded requests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { parseEarnings } from './earnings-csv';
import type { EarningsEvent } from './earnings-event';
import { createResultChecks } from './published-results';

const today = '2026-01-28';
/**
 * The fixed offset holds because New York is on standard time in January.
 */
const at = (clock: string) => Date.parse(`${today}T${clock}-05:00`);
/** From the heaviest to the lightest. */
const companies = [
  'AAPL',
  'NVDA',
  'MSFT',
  'AMZN',
  'GOOGL',
  'AVGO',
  'META',
  'TSLA',
  'AMD',
  'COST',
  'NFLX',
  'ADI',
];
/**
 * The rows are sorted by symbol, so an expected order by weight can't come from the order of the
 * input.
 */
const announced = (symbols: readonly string[], date = today, slot = 'amc') =>
  parseEarnings(
    `symbol,date,time\n${symbols
      .toSorted()
      .map(name => `${name},${date},${slot}`)
      .join('\n')}`,
  );

function checks(announcements: EarningsEvent[], answer: () => unknown, key: string | undefined = 'key') {
  let events = announcements;
  const request = vi.fn(async (_: { symbol?: unknown }) => answer());
  const check = createResultChecks({
    credential: async () => key,
    request,
    events: () => events,
    // Matches by symbol alone and swaps the whole event, so a test must give a company no more
    // than one date.
    async merge(incoming) {
      const found = new Map(incoming.map(event => [event.symbol, event]));
      events = events.map(event => found.get(event.symbol) ?? event);
    },
  });
  return {
    asked: () => request.mock.calls.map(([{ symbol }]) => symbol),
    results: () => events.filter(({ actual }) => actual !== undefined).length,
    /** Looks twice a minute. */
    async play(from: number, to: number) {
      // The end is excluded: from 15:59 to 16:01 the checks run at 15:59:00, 15:59:30, 16:00:00
      // and 16:00:30. The system time moves along because the answers read `Date.now()`.
      for (let now = from; now < to; now += minute / 2) {
        vi.setSystemTime(now);
        await check(events, now);
      }
    },
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// Up to four are asked from 16:00 on, every ten minutes until the service has results, and then every minute. More of
// them would use up the looks by then.
test.each([
  [1, 1, '16:46', 2],
  [4, 4, '17:16', 8],
  [5, 5, '16:50', 5],
  [8, 8, '16:53', 8],
  [12, 8, '16:53', 8],
])(
  'of %i companies whose results are listed late, the heaviest %i are known by %s after %i looks',
  async (count, known, end, looks) => {
    const reportedDate = today;
    const evening = checks(announced(companies.slice(0, count)), () => ({
      quarterlyEarnings: Date.now() < at('16:45') ? [] : [{ reportedDate, reportedEPS: '1.5' }],
    }));
    await evening.play(at('15:59'), at('16:01'));
    expect(evening.asked()).toEqual(count > 4 ? [] : ['AAPL']);
    // With four companies the first looks fall at 16:00, 16:10, 16:20 and 16:30, all in vain. The
    // 45 minutes per company then put the second ones at 16:45, 16:55, 17:05 and 17:15, which
    // makes eight.
    await evening.play(at('16:01'), at(end));
    expect([evening.results(), evening.asked().length]).toEqual([known, looks]);
    expect(evening.asked().slice(0, count)).toEqual(companies.slice(0, Math.min(count, looks)));
    await evening.play(at(end), at('23:00'));
    // Nothing follows, as either all results are known or the eight looks of the day are spent.
    expect(evening.asked()).toHaveLength(looks);
  },
);

test('only results of the evening wait for the service, with those whose hour no source tells', async () => {
  const events = [
    ...announced(['ADP'], today, 'bmo'),
    ...announced(companies.slice(0, 3)),
    ...announced(companies.slice(3, 7), today, ''),
  ];
  const { play, asked } = checks(events, () => ({ quarterlyEarnings: [] }));
  await play(at('09:29'), at('09:31'));
  expect(asked()).toEqual(['ADP']);
  // ADP gets no second look: seven companies are still unasked, but after one request only 8 - 1 -
  // 1 = 6 looks would be left.
  await play(at('09:31'), at('16:45'));
  expect(asked()).toEqual(['ADP']);
  await play(at('16:45'), at('16:46'));
  expect(asked()).toEqual(['ADP', 'AAPL']);
});

test('results of earlier days get only the looks that the companies of today leave', async () => {
  const old = announced(['ADBE', 'ADP', 'AEP', 'APP'], '2026-01-20');
  const { play, asked } = checks([...old, ...announced(companies.slice(0, 6))], () => ({
    quarterlyEarnings: [],
  }));
  // Six companies of today are awaited. The first two looks leave 7 and 6, which is enough; a
  // third would leave 5, so the older results stop there.
  await play(at('09:00'), at('16:00'));
  expect(asked()).toHaveLength(2);
  await play(at('16:00'), at('23:00'));
  expect(asked().slice(2)).toEqual(companies.slice(0, 6));
  // Past midnight the count starts again and no company of the new day is waiting, so the older
  // results get their turn.
  await play(at('23:00') + 60 * minute, at('23:00') + 120 * minute);
  expect(asked().length).toBeGreaterThan(8);
});

test('an answer without quarters means an hour of rest', async () => {
  // An empty list of quarters would allow the next look after ten minutes; an answer with no list
  // at all blocks all companies until 17:00.
  const { play, asked } = checks(announced(companies.slice(0, 4)), () => ({}));
  await play(at('16:00'), at('17:00'));
  expect(asked()).toEqual(['AAPL']);
  await play(at('17:00'), at('17:01'));
  expect(asked()).toHaveLength(2);
});

test('nothing is asked without a key, and that costs none of the looks', async () => {
  const { play, asked } = checks(announced(companies), () => ({}), '');
  await play(at('16:00'), at('18:00'));
  expect(asked()).toEqual([]);
});
