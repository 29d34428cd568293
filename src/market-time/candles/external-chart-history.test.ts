/*
 * Checks the merging of provider and live minutes, their aggregation into a larger unit, and the
 * verified candles with their caches. Times are counted in minutes from one fixed instant and
 * prices follow from them, so expected values can be worked out by hand. The cache tests depend on
 * object identity: reading the same series object again can reuse earlier results, while a shallow
 * copy of it starts with none.
 */
import { describe, expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar } from '../types';
import {
  aggregateExternalMinutes,
  externalMinuteHistory,
  fixedIntradayBounds,
  type VerifiableSeries,
  verifiedJournalCandleSource,
} from './external-chart-history';

const ten = Date.parse('2024-03-12T14:00:00Z');
/**
 * Each minute lies 1 above the one before, so in a plain run the last minute holds the high and
 * the first one the low.
 */
const bar = (at: number, fields: Partial<Bar> = {}): Bar => {
  const price = 100 + at;
  return { time: ten + at * minute, o: price, h: price + 1, l: price - 1, c: price, v: 1, ...fields };
};
const run = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => bar(from + index));
const starts = (bars: readonly Bar[]) => bars.map(({ time }) => (time - ten) / minute);
/** One bar a start, in rising time, as every list keeps them. */
const inTime = (bars: Bar[]) =>
  [...new Map(bars.map(item => [item.time, item])).values()].sort((a, b) => a.time - b.time);
const fiveMinutes = { key: '5m', minutes: 5 };

test('the provider owns the minutes before its cut-off, live observation the newer ones', () => {
  const source = { closed: run(0, 5), current: bar(5, { v: 7 }) };
  // The cut-off of 4.2 rounds down to minute 4, so only rows 1 and 3 count: row 4 lies on the
  // boundary and row 5 has not ended by 5.5.
  const rows = [bar(1, { v: 50 }), bar(3, { v: 50 }), bar(4, { v: 50 }), bar(5, { v: 50 })];
  const unsound = [bar(0, { l: 0 }), bar(0, { endTime: ten + 1 }), bar(0.5), bar(0, { v: NaN }), bar(9)];
  const merged = externalMinuteHistory([...rows, ...unsound], source, {
    now: ten + 5.5 * minute,
    cutoff: ten + 4.2 * minute,
  });
  expect(merged.closed.map(({ v }) => v)).toEqual([1, 50, 1, 50, 1]);
  expect(merged).toMatchObject({
    accepted: 2,
    latestAccepted: { time: ten + 3 * minute },
    current: { v: 7 },
  });

  // At exactly 6 the live minute 5 has ended, so it moves to the closed list.
  const later = externalMinuteHistory([], source, { now: ten + 6 * minute });
  expect(later.current).toBeUndefined();
  expect(starts(later.closed)).toEqual([0, 1, 2, 3, 4, 5]);
});

test('minutes make the bars of a unit, across gaps, and the forming one apart', () => {
  const closed = [...run(0, 7), bar(11, { partial: true })];
  const now = ten + 12.5 * minute;
  const all = aggregateExternalMinutes({ closed, current: bar(12) }, fiveMinutes, fixedIntradayBounds, now);
  expect(all.closed[0]).toEqual({
    time: ten,
    endTime: ten + 5 * minute,
    o: 100,
    h: 105,
    l: 99,
    c: 104,
    v: 5,
    hMinute: ten + 4 * minute,
    lMinute: ten,
    lastTime: ten + 4 * minute,
  });
  expect(starts(all.closed)).toEqual([0, 5]);
  // Minute 11 opens this bar, yet the bar starts at 10, the bound of its span. One partial minute
  // is enough to mark it partial.
  expect(all.current).toMatchObject({ time: ten + 10 * minute, c: 112, v: 2, partial: true });

  const none = aggregateExternalMinutes(
    { closed, current: bar(12) },
    fiveMinutes,
    fixedIntradayBounds,
    now,
    0,
  );
  expect(none).toMatchObject({ closed: [], current: { c: 112 } });
  expect(aggregateExternalMinutes({ closed }, fiveMinutes, () => undefined, now).closed).toEqual([]);
});

describe('verified candles', () => {
  const now = ten + 10.5 * minute;
  // A fault costs only the candle of its own span, so the one at 5 survives each change. A
  // rollover on minute 5 is accepted because the jump lies before that candle, not inside it.
  const broken: [string, (minutes: Bar[]) => void, number[]][] = [
    ['whole', () => {}, [0, 5]],
    ['missing minute', minutes => minutes.splice(2, 1), [5]],
    ['partial minute', minutes => (minutes[2].partial = true), [5]],
    ['extreme outside its minute', minutes => (minutes[2].hTime = ten), [5]],
    [
      'two contracts',
      minutes => minutes.splice(1, 2, bar(1, { contractCode: 'NQH4' }), bar(2, { contractId: 'NQM4' })),
      [5],
    ],
    ['rollover inside', minutes => (minutes[2].rollover = true), [5]],
    ['rollover at the start', minutes => (minutes[5].rollover = true), [0, 5]],
  ];
  test.each(broken)('%s', (_, change, expected) => {
    const minutes = run(0, 10);
    change(minutes);
    const source = verifiedJournalCandleSource({
      frame: fiveMinutes,
      minuteSource: { closed: minutes },
      now,
    });
    expect(starts(source!.closed)).toEqual(expected);
  });

  test("the provider's own complete candles go first, unless distrusted", () => {
    // Only the first can pass: the second starts inside a span, the third has its high after its
    // end, and the last has not ended. The rebuilt candle, its volume of 5 summed from five
    // minutes, stands in for the third.
    const native = [
      bar(0, { v: 99 }),
      bar(3, { v: 99 }),
      bar(5, { v: 99, hTime: ten + 11 * minute }),
      bar(10),
    ];
    const request = {
      frame: fiveMinutes,
      direct: { closed: native, current: bar(10) },
      minuteSource: { closed: run(0, 10) },
      now,
    };
    const trusted = verifiedJournalCandleSource(request)!;
    expect(trusted.closed.map(({ v, endTime }) => [v, endTime])).toEqual([
      [99, ten + 5 * minute],
      [5, ten + 10 * minute],
    ]);
    expect(trusted.current).toBe(request.direct.current);
    // The same array comes back because `direct` keys the cache and no list changed.
    // `verifyDirect` takes the native lists out of the inputs, which forces a new computation.
    expect(verifiedJournalCandleSource(request)!.closed).toBe(trusted.closed);
    expect(verifiedJournalCandleSource({ ...request, verifyDirect: true })!.closed.map(({ v }) => v)).toEqual(
      [5, 5],
    );
  });

  test('what is remembered never differs from a fresh look', () => {
    const source: VerifiableSeries & { sessionMinutes: Bar[] } = {
      closed: run(20, 40),
      sessionMinutes: run(0, 40),
    };
    const read = (minuteSource: VerifiableSeries, at: number) =>
      verifiedJournalCandleSource({ frame: fiveMinutes, minuteSource, now: ten + at * minute })!.closed;
    // These replace recent minutes, remove one far back, add an archive before the first known
    // minute, or append minutes that have not ended.
    const changes: ((at: number) => void)[] = [
      at => source.closed.push(bar(at)),
      at => (source.sessionMinutes = [...source.sessionMinutes.slice(1), bar(at)]),
      at => source.closed.splice(-3, 1, bar(at - 3, { v: 5, partial: at % 2 === 0 })),
      at => source.sessionMinutes.splice(-4, 1, bar(at - 4, { v: 7 })),
      () => source.sessionMinutes.splice(9, 1),
      () => (source.chartArchive = run(-30, 5)),
      at => source.closed.push(bar(at + 1), bar(at + 2)),
    ];
    for (let at = 40; at < 110; at++) {
      source.closed.push(bar(at));
      source.sessionMinutes.push(bar(at));
      // Runs at 42, 45 and so on up to 108, so each of the seven changes comes round at least
      // three times.
      if (at % 3 === 0) changes[(at / 3) % changes.length](at);
      // Both lists become new arrays of mostly the same records, so reuse has to rest on comparing
      // the records.
      source.closed = inTime(source.closed);
      source.sessionMinutes = inTime(source.sessionMinutes);
      expect(read(source, at + 1)).toEqual(read({ ...source }, at + 1));
    }
    // Time goes back here: minutes remembered as complete at 110 must not count at 60.
    expect(read(source, 60)).toEqual(read({ ...source }, 60));
  });

  test('a closed minute that arrives is seen, a daily unit is answered as it is', () => {
    const minuteSource = { closed: run(0, 9) };
    const read = () => verifiedJournalCandleSource({ frame: fiveMinutes, minuteSource, now })!;
    expect(starts(read().closed)).toEqual([0]);
    // The array stays the same object; its length and last record are what reveal the new minute,
    // which fills the gap in the second candle.
    minuteSource.closed.push(bar(9));
    expect(starts(read().closed)).toEqual([0, 5]);

    const direct = { closed: [bar(0)] };
    // Units above 1439 minutes skip verification, so the very object passed as `direct` is
    // returned.
    expect(verifiedJournalCandleSource({ frame: { key: '1d', minutes: 1440 }, direct, now })).toBe(direct);
    expect(verifiedJournalCandleSource({ frame: fiveMinutes, now })).toBeUndefined();
  });
});
