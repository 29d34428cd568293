/*
 * Checks how setups and trades get their names, on minute bars built from lists of closes. Two
 * shared series feed the classifier: a steady rise whose last bar dips, and a swing that ends with
 * a turn at its low. Most cases change one fact of a setup that holds, so that a missing name can
 * be put down to that fact. The pullback that stays active and the type of a trade are tested by
 * themselves, the latter without bars.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { minute, start } from '../statistics/minutes.fixture';
import type { BiasStudy } from '../statistics/types';
import { activePullback } from './entry/active-pullback';
import { classifyJournalSetup, type SetupFacts } from './setup';
import { journalTradeType, type TradeTypeFacts } from './setup-labels';
import type { EntryOrder, FastAverageEntryReading, JournalSetup } from './types';

const tickSize = 0.25;

/** Minutes from their closes. Each opens at the close before it, and its longer wick is where it went. */
function barsOf(closes: readonly number[], last: Partial<Bar> = {}): Bar[] {
  // The first bar has no close before it and opens at its own. A close of 100.5 after one of 100
  // gives a high of 101 and a low of 100, so a steady rise of a half has bars with a range of 1.
  const bars = closes.map((c, index) => {
    const o = closes[index - 1] ?? c;
    return { time: start + index * minute, o, h: Math.max(o, c + 0.5), l: Math.min(o, c - 0.5), c };
  });
  // Only the named fields are replaced and the wicks aren't worked out again: the last bar of the
  // rise keeps its high of 120 when its open becomes 118.
  Object.assign(bars[bars.length - 1], last);
  return bars;
}

function facts(bars: Bar[], price: number, change: Partial<SetupFacts> = {}): SetupFacts {
  // One second after the last bar's close, so that bar is complete and its setup still has nearly
  // a minute to live.
  const now = bars[bars.length - 1].time + minute + 1000;
  return { bars, now, price, tickSize, endFor: ({ time }) => time + minute, ...change };
}

const range = (count: number) => Array.from({ length: count }, (_, index) => index);
/** Rises by a half a minute; the last bar dips to the mean of the last ten closes and turns up. */
const rising = barsOf([...range(40).map(index => 100 + index / 2), 119.5], { o: 118, l: 117.25 });
/** Swings between 100 and 110, then turns up at the support. */
const swinging = barsOf([...range(45).map(index => 105 + 5 * Math.sin((Math.PI * index) / 6)), 102], {
  o: 100.5,
  l: 99.75,
});
/**
 * The last bar of the rise, not of the swing, which is five bars longer. Times built on its end
 * suit only the rise.
 */
const last = rising[40];
const end = last.time + minute;

test('a bar that dipped to an average buys the dip, and only during the next bar', () => {
  // The ten closes before the last bar run from 115 to 119.5 with a mean of 117.25, exactly the
  // low of the dip. The quote of 118 is 0.75 above it, within the reach of four ticks. The mean of
  // 20 closes is 114.75, too far from the low to count as touched.
  const dip = facts(rising, 118, { trendDirection: 1 });
  const setup = classifyJournalSetup(dip);
  expect(setup).toEqual({
    side: 'buy',
    setupLabel: 'Buy the Dip on SMA 10',
    level: 117.25,
    time: end - 1,
    averages: [{ family: 'SMA', length: 10, price: 117.25 }],
  });
  // A setup's life includes the moment its bar ends and excludes the moment the next one ends. The
  // quote of 117 fails for another reason: it is below the average.
  expect(classifyJournalSetup({ ...dip, now: end + minute })).toBeUndefined();
  expect(classifyJournalSetup({ ...dip, now: end - 1 })).toBeUndefined();
  expect(classifyJournalSetup({ ...dip, price: 117 })).toBeUndefined();
});

test('a turn at a tested level needs a whole past of one contract', () => {
  // The troughs close at 100 with lows of 99.5, and the last bar turns up from 99.75. The quote
  // must stay near the support and inside the range.
  const turn = facts(swinging, 101.5);
  expect(classifyJournalSetup(turn)).toMatchObject({ side: 'buy', setupLabel: 'Buy the Support' });
  expect(classifyJournalSetup({ ...turn, rangeSetups: false })).toBeUndefined();
  const rolled = swinging.map((bar, index) => ({ ...bar, contractCode: index < 20 ? 'NQH5' : 'NQM5' }));
  expect(classifyJournalSetup(facts(rolled, 101.5))).toBeUndefined();
  // Bar 30 ends at minute 31 but knows of a trade at minute 42. One such bar discards the whole
  // past, not just itself, so no level is left to turn at.
  const late = swinging.map((bar, index) => (index === 30 ? { ...bar, lastTrade: end + minute } : bar));
  expect(classifyJournalSetup(facts(late, 101.5))).toBeUndefined();
});

/**
 * Its own expiry, three minutes after the confirmation, replaces the usual single bar. That is why
 * it still holds two minutes later.
 */
const regime = {
  direction: 1,
  level: 118,
  bar: last,
  confirmedAt: end,
  expiresAt: end + 3 * minute,
  active: true,
  phase: 'confirmed',
} as SetupFacts['regime'];
/**
 * Names neither a bar nor a time of confirmation, so the latest bar and its end are used.
 */
const rangeBreakout = { direction: 1, boundary: 119, status: 'confirmed', text: '' } as const;
const breakRetest = { direction: 1, level: 118.5, breakIndex: 0, time: 0, retestTime: last.time } as const;
const reentry = {
  direction: 1,
  bar: last,
  level: 118,
  sma: 110,
  ema: 119,
  alignment: 'aligned',
  provisional: false,
} as NonNullable<SetupFacts['rangeReentries']>[number];

test.each<[string, Partial<SetupFacts>, string | undefined]>([
  ['a return into the range comes first', { regime, rangeReentries: [reentry] }, 'Buy the bounce back'],
  [
    'a return short of an average by less than a tick',
    { rangeReentries: [{ ...reentry, ema: 119.3 }] },
    undefined,
  ],
  [
    'a gap being filled hides the range',
    { regime, rangeReentries: [reentry], rangeSetups: false },
    'Buy the Resistance Breakout',
  ],
  [
    'a break of regime outlives the next bar',
    { regime, now: end + 2 * minute },
    'Buy the Resistance Breakout',
  ],
  [
    'a broken range one tick behind the quote',
    { rangeBreakout, price: 119.25 },
    'Buy the Resistance Breakout',
  ],
  ['a broken range less than a tick behind it', { rangeBreakout, price: 119.2 }, undefined],
  ['a broken level that was tested again', { breakRetest }, 'Buy the Resistance · retest'],
])('%s', (_, change, label) => {
  expect(classifyJournalSetup(facts(rising, 119.5, change))?.setupLabel).toBe(label);
});

test('a pullback is active during the next bar until the price undoes it', () => {
  const study: BiasStudy = {
    key: '1m',
    pending: false,
    bars: rising,
    volatility: [],
    potCases: [],
    cases: [],
    directions: rising.map(() => 1),
    averages: [{ kind: 'EMA', period: 20, values: rising.map(() => 118.25) }],
  };
  // The last bar closes at 120 here instead of 119.5. It is copied, since the other tests share
  // the rise.
  study.bars = rising.map((bar, index) => (index === 40 ? { ...bar, c: 120 } : bar));
  const invalidated = new Map<string, number>();
  const read = (price: number, now = end, strength: 'weak' | 'normal' = 'normal') =>
    activePullback(study, { direction: 1, strength }, price, now, invalidated);
  expect(read(119)).toMatchObject({
    direction: 1,
    level: 118.25,
    averages: [{ family: 'EMA', length: 20, price: 118.25 }],
  });
  // These are read before the price undoes the pullback, so the time or the weak trend alone must
  // explain each missing result.
  expect([read(119, end - 1), read(119, end + minute), read(119, end, 'weak')]).toEqual(
    Array(3).fill(undefined),
  );
  // The order matters: the map is shared by all reads and remembers that the price came back to
  // the average. A later quote of 119, which was fine before, no longer revives the pullback.
  expect(read(118.25)).toBeUndefined();
  expect(read(119)).toBeUndefined();
});

const idea = { side: 1, entry: 100 } as const;
const policy = (kind: string, price = 100) =>
  ({ allowed: true, action: 'buy', entry: 100, reference: { kind, price } }) as EntryOrder;
/**
 * The trigger price differs from the entry on purpose: a policy is matched by the 99.5 of its
 * reference, but without a policy the candidate's entry of 100 must equal that of the trade.
 */
const fastEntry = {
  side: 1,
  rejectionConfirmed: true,
  candidate: { entry: 100, triggerPrice: 99.5, triggerReached: true },
} as FastAverageEntryReading;
/**
 * The entry of 100 is past this level. With a level of 100.25 it would be a tick short, and the
 * breakout would lose its name.
 */
const setup: JournalSetup = { side: 'buy', setupLabel: 'Buy the Resistance Breakout', level: 99, time: 0 };
const [dip, breakout] = ['Buy the Dip on EMA/SMA 9/10', 'Buy the Resistance Breakout'];

test.each<[string, TradeTypeFacts, string | undefined]>([
  ['the zone of the fast averages', { entryPolicy: policy('fast-average-zone') }, dip],
  ['their trigger', { entryPolicy: policy('confirmed-immediate-trigger', 99.5), fastEntry }, dip],
  ['another trigger', { entryPolicy: policy('confirmed-immediate-trigger', 98), fastEntry }, undefined],
  ['their trigger without a policy', { fastEntry }, dip],
  ['a confirmed breakout', { entryPolicy: policy('confirmed-breakout') }, breakout],
  ['the setup of a breakout', { setup }, breakout],
  ['an entry before the broken level', { setup: { ...setup, level: 100.25 } }, undefined],
  ['a policy for another price', { entryPolicy: { ...policy('confirmed-breakout'), entry: 101 } }, undefined],
])('a trade on %s', (_, options, label) => {
  expect(journalTradeType(idea, options)).toBe(label);
});
