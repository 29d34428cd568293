/*
 * Checks the entry guards one reading at a time, then how they rank against each other, then the
 * reversal block and the order policy that rest on the same kind of readings. Most cases sit right
 * on a limit, with one value that blocks and its neighbour that passes. A single fixed clock is
 * shared by all the tests, so expiry is tested by moving the time handed in rather than by
 * waiting.
 */
import { expect, test } from 'vitest';
import type { LiveMarketState } from '../../../feeds/types';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { EntryConfluence } from '../../outlook/types';
import type { DailyFibonacciReaction } from '../../readings/daily-fibonacci';
import type { FastAverageExtension } from '../../readings/fast-average-extension';
import { currentJournalEntryPolicy } from '../current-policy';
import type { EntryReadings, JournalEntrySnapshot } from '../types';
import { journalConfluenceEntryBlock, journalEntryGuard } from './entry-guards';
import { journalReversalEntryBlock } from './reversal-block';

const now = 100 * minute;
/**
 * Gives the code of a block, or the reason that comes with a permission. Undefined therefore means
 * allowed with no exception needed.
 */
const codeOf = (readings: EntryReadings, side: number, price?: number) => {
  const guard = journalEntryGuard(readings, side, price, now);
  return guard.allowed ? guard.reason : guard.code;
};

test('an entry needs the direction of its unit and enough background units', () => {
  const unit: EntryConfluence = {
    key: '15m',
    label: '15 min',
    direction: 1,
    aligned: 3,
    total: 4,
    required: 3,
  };
  // Overrides single fields of a unit that passes for a long, so each expectation below shows the
  // effect of one change.
  const labelOf = (change: Partial<EntryConfluence>, side = 1) =>
    journalConfluenceEntryBlock({ ...unit, ...change }, side)?.label;
  expect(labelOf({})).toBeUndefined();
  expect(labelOf({}, -1)).toBe('Confluence LONG');
  // Two units are below the three required, which blocks even the side that the bias favours.
  expect(labelOf({ aligned: 2 })).toBe('Confluence LONG 2/4');
  expect(labelOf({ direction: 0 })).toBe('Biais 15 min neutre');
  expect(labelOf({ direction: undefined })).toBe('Biais 15 min indisponible');
  // Known without a price, unlike everything else.
  expect(codeOf({ confluence: { ...unit, direction: -1 } }, 1)).toBe('timeframe-confluence');
});

const extension: FastAverageExtension = {
  side: 1,
  rsi: 72,
  atr: 10,
  edge: 200,
  band: 210,
  unit: '5 min',
  threshold: 1.8,
  mean: 0.6,
  samples: 100,
};

test('an over-extended price waits only on enough cases', () => {
  // The distance is (219 - 200) / 10 = 1.9 ATR, above the threshold of 1.8. At 218 it is exactly
  // 1.8, which still passes.
  expect(codeOf({ extension }, 1, 219)).toBe('fast-average-extension');
  expect(codeOf({ extension }, 1, 218)).toBeUndefined();
  expect(codeOf({ extension }, -1, 219)).toBeUndefined();
  // One case short of the hundred needed, the threshold no longer counts.
  expect(codeOf({ extension: { ...extension, samples: 99 } }, 1, 219)).toBeUndefined();
  expect(journalEntryGuard({ extension }, 1, 219, now).reason).toBe(
    'LONG en attente · 5 min · RSI 72 au-dessus de 70 et prix au-dessus de la bande haute de Bollinger. Écart aux EMA/SMA 9/10 de 1,9 ATR · moyenne historique 0,6 ATR · P95 1,8 ATR (100 bougies, historique chargé).',
  );
});

test('the middle of a range waits for a confirmed break, and the day’s level has the last word', () => {
  // The confirmation ends one millisecond after now, because a confirmation that ends at now has
  // already expired.
  const confirmation = { side: 1, level: 148, confirmedAt: now, expiresAt: now + 1, reason: 'Exception' };
  // The middle third runs from 130 to 160, both bounds excluded: 150 lies inside, while 130 passes
  // below.
  const range = { low: 100, high: 190, unit: '5 min', confirmations: [confirmation] };
  const dailyFibonacci: DailyFibonacciReaction = {
    side: 1,
    status: 'testing',
    level: 150,
    ratio: 0.618,
    low: 145,
    high: 155,
    asOf: now,
    expiresAt: now + minute,
    time: now,
    label: '',
    reason: '',
    provisional: true,
    confirmed: false,
  };
  expect(codeOf({ range }, 1, 150)).toBe('Exception');
  // The price has to be beyond the confirmed level of 148; standing on it isn't enough.
  expect(codeOf({ range }, 1, 148)).toBe('middle-range');
  expect(codeOf({ range }, -1, 150)).toBe('middle-range');
  expect(codeOf({ range }, -1, 130)).toBeUndefined();
  // The confirmed break opens the range, yet the daily level still blocks. Without the
  // confirmation the range answers first.
  expect(codeOf({ range, dailyFibonacci }, 1, 150)).toBe('daily-fibonacci-reaction');
  expect(codeOf({ range: { ...range, confirmations: [] }, dailyFibonacci }, 1, 150)).toBe('middle-range');
  // No range is given here, and the price is a tick above the zone that ends at 155.
  expect(codeOf({ dailyFibonacci }, 1, 155.25)).toBeUndefined();
});

/** A falling market, a hammer and, in its own minute, the push that follows. */
function turn(push: Partial<Bar> = {}): Bar[] {
  // Each bar closes 5 lower than the one before, from 195 down to 160, where the hammer opens.
  const falling = Array.from({ length: 8 }, (_, place) => ({
    o: 200 - 5 * place,
    h: 201 - 5 * place,
    l: 194 - 5 * place,
    c: 195 - 5 * place,
  }));
  // A body of 1 point, a lower wick of 10 and an upper wick of 0.25. Its low of 150 is the price
  // that the block must lose.
  const hammer = { o: 160, h: 161.25, l: 150, c: 161 };
  return [...falling, hammer, { o: 161, h: 170, l: 160.75, c: 169.5, ...push }].map((prices, place) => ({
    time: place * minute,
    ...prices,
  }));
}

test('a strong push after a hammer keeps shorts waiting until its low is lost', () => {
  const bars = turn();
  const end = bars.length * minute;
  const endFor = (bar: Bar) => bar.time + minute;
  // Takes the time and the forming bar apart from the list, so that the same prices can be read as
  // closed or as still moving.
  const read = (list: Bar[], at: number, current?: Bar) =>
    journalReversalEntryBlock(list, { now: at, tickSize: 0.25, endFor, current });
  const block = read(bars, end)!;
  expect(block).toMatchObject({ side: -1, invalidation: 150, pending: false });
  // A tick above the low the short still waits; at the low itself it is free again. Longs aren't
  // concerned.
  expect(codeOf({ reversal: block }, -1, 150.25)).toBe('opposing-reversal');
  expect(codeOf({ reversal: block }, -1, 150)).toBeUndefined();
  expect(codeOf({ reversal: block }, 1, 165)).toBeUndefined();

  // While the push forms it is the current bar; what comes later isn't read.
  const forming = bars[9];
  expect(read(bars.slice(0, 9), end - 1, forming)).toMatchObject({ side: -1, pending: true });
  // The same push is ignored when it stands among the closed bars a millisecond before its end.
  expect(read(bars, end - 1)).toBeUndefined();
  // Its last update is later than the time of reading, so the forming bar is left out.
  expect(read(bars.slice(0, 9), end - 1, { ...forming, lastTime: end })).toBeUndefined();

  // With a high of 175 the unchanged close of 169.5 is far from the top, and the push no longer
  // counts.
  expect(read(turn({ h: 175 }), end)).toBeUndefined();
  const lost = { time: end, o: 169, h: 169, l: 149, c: 150 };
  expect(read([...bars, lost], end + minute)).toBeUndefined();
  // The block has lapsed once more than two minutes have passed since the push ended.
  expect(read(bars, end + 2 * minute + 1)).toBeUndefined();
});

test('an order rests on an analysis and a quote of the last 15 seconds', () => {
  const contract = { id: '1', name: 'MNQZ5', tickSize: 0.25, tickValue: 0.5 };
  // The cast allows a state with just a contract and a last price.
  const state = { contract, last: { price: 160, time: now } } as LiveMarketState;
  const snapshot: JournalEntrySnapshot = {
    state,
    asOf: now,
    live: true,
    resistances: [],
    wicks: [],
    supports: [{ price: 150 }],
  };
  const ask = (change: Partial<JournalEntrySnapshot> = {}, at = now, side: 1 | -1 = 1) =>
    currentJournalEntryPolicy({ ...snapshot, ...change }, { side, durationMs: 30 * minute }, state, at);
  expect(ask()).toMatchObject({ allowed: true, orderType: 'limit', entry: 150 });
  expect(ask({}, now + 15_000).allowed).toBe(true);
  const stale = 'Analyse d’entrée périmée : actualise le Journal avant de préparer cet ordre.';
  expect(ask({}, now + 15_001).reason).toBe(stale);
  // An analysis dated after the time of the order counts as stale, even by a millisecond.
  expect(ask({ asOf: now + 1 }).reason).toBe(stale);
  // An equal copy isn't enough: the snapshot must hold the very state object that the order is
  // checked against.
  expect(ask({ state: { ...state } }).reason).toBe(stale);
  // The analysis is fresh here, but the last price is 15,001 ms old, so the refusal names the
  // quote.
  expect(ask({ asOf: now + 15_001 }, now + 15_001).reason).toMatch('Cotation absente ou périmée');
  // The quote is outside the middle of the range, the limit is not.
  const range = { low: 120, high: 180, confirmations: [] };
  // The middle third runs from 140 to 160. The quote of 160 is on its bound and passes, the limit
  // at 150 is halfway and doesn't.
  expect(ask({ range }, now)).toMatchObject({ allowed: false, reason: expect.stringMatching('Milieu') });
});
