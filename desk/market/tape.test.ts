/*
 * Checks the tape against itself: trades are the finest reading, and bars of every tested length
 * must equal what `fold` builds from them. Further tests cover closed hours, the rhythm of a day,
 * holes and the order book that follows the last trade. Most share one tape, whose results depend
 * on seed and keys and not on the order of reading; the holes test makes its own because it flips
 * a switch.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../clock';
import { followDepth } from './depth';
import { type BarLength, Tape, type TapeBar, type TapeTrade } from './tape';

/**
 * An offset of 860 ticks puts this contract 215 points above the common price.
 */
const mnq = { offset: 860, volume: 'mnq' } as const;
const minute = 60_000;
const tape = new Tape();

/** The bars that trades make, one by one. */
function fold(trades: TapeTrade[], length: BarLength): TapeBar[] {
  const bars: TapeBar[] = [];
  for (const { time, price, volume } of trades) {
    // The tape's own bounds give the start, so daily bars open at 18:00 New York, also across a
    // clock change.
    const { start } = tape.bounds(length, time);
    const bar = bars.at(-1);
    // Only the newest bar is looked at, so the trades must come in rising time.
    if (bar?.time !== start) bars.push({ time: start, o: price, h: price, l: price, c: price, v: volume });
    else {
      bar.h = Math.max(bar.h, price);
      bar.l = Math.min(bar.l, price);
      bar.c = price;
      bar.v += volume;
    }
  }
  return bars;
}

test.each([
  ['an ordinary day', '2026-03-04T18:00', '2026-03-05T17:00'],
  ['a day cut short by the present', '2026-03-05T18:00', '2026-03-06T09:47'],
  ['the days around a change to summer time', '2026-03-06T15:00', '2026-03-09T11:20'],
  ['the days around Christmas', '2026-12-23T15:00', '2026-12-28T11:20'],
  ['the days around a change to winter time', '2026-10-30T15:00', '2026-11-02T11:20'],
])('over %s the bars of every unit are those of its trades', (_, from, to) => {
  // The extra 1,234 ms end the range inside a five-second piece, so the last bar of each unit has
  // to be built from single trades.
  const [start, end] = [newYorkTime(from), newYorkTime(to) + 1234];
  // `trades` leaves out its first bound and includes its last, while `bars` does the reverse;
  // taking 1 from both gives the same stretch.
  const trades = tape.trades(mnq, start - 1, end - 1);
  const lengths: BarLength[] = [
    ...[1, 5, 10, 15, 30, 60, 300, 900, 1800, 3600, 7200, 14_400].map(seconds => ({ ms: seconds * 1000 })),
    { days: 1 },
  ];
  for (const length of lengths) {
    // The first bar may have begun before the trades that were read.
    const whole = fold(trades, length).filter(({ time }) => time >= start);
    expect(tape.bars(mnq, length, start, end, 1e6), JSON.stringify(length)).toEqual(whole);
    // A limit keeps the newest bars, not the first ones.
    expect(tape.bars(mnq, length, start, end, 3)).toEqual(whole.slice(-3));
  }
});

test('nobody trades in the break, at the weekend and on a holiday', () => {
  const between = (from: string, to: string) =>
    tape.trades(mnq, newYorkTime(from), newYorkTime(to) - 1).length;
  expect(between('2026-03-05T17:00', '2026-03-05T18:00')).toBe(0);
  expect(between('2026-03-06T17:00', '2026-03-08T18:00')).toBe(0);
  expect(between('2026-03-08T18:00', '2026-03-08T18:01')).toBeGreaterThan(0);
  expect(between('2026-03-06T16:59', '2026-03-06T17:00')).toBeGreaterThan(0);
  expect(between('2026-12-24T12:59', '2026-12-24T13:00')).toBeGreaterThan(0);
  expect(between('2026-12-24T13:00', '2026-12-27T18:00')).toBe(0);
});

test('the market is lively at the open, quiet at night, and at times a large order sweeps it', () => {
  const minutes = tape.bars(
    mnq,
    { ms: minute },
    newYorkTime('2026-03-04T18:00'),
    newYorkTime('2026-03-05T17:00'),
    1e4,
  );
  // A minute without a trade has no bar, so the full count of 1,380 shows that each minute traded.
  expect(minutes.length).toBe(23 * 60);
  const volume = (clock: string) =>
    minutes.find(({ time }) => time === newYorkTime(`2026-03-05T${clock}`))?.v ?? 0;
  expect(volume('09:30')).toBeGreaterThan(20 * volume('01:05'));

  const opening = tape.trades(mnq, newYorkTime('2026-03-05T09:30'), newYorkTime('2026-03-05T10:00'));
  const perMoment = new Map<number, number>();
  for (const { time } of opening) perMoment.set(time, (perMoment.get(time) ?? 0) + 1);
  // A sweep shows as many trades that carry the same millisecond.
  expect(Math.max(...perMoment.values())).toBeGreaterThan(100);
});

test('holes come and go with their switch, and leave the quarters of an hour as they are', () => {
  let holes = false;
  // The tape asks this function at each read and drops its kept minutes, pieces and trades when
  // the answer changes.
  const own = new Tape(1, { hasHoles: () => holes });
  const [from, to] = [newYorkTime('2026-03-01T18:00'), newYorkTime('2026-03-06T17:00')];
  const read = (minutes: number) => own.bars(mnq, { ms: minutes * minute }, from, to, 1e4);
  const [whole, quarters] = [read(1), read(15)];
  expect(whole).toHaveLength(5 * 23 * 60);
  holes = true;
  expect(read(1).length).toBeLessThan(whole.length - 5);
  // Holes only move trading within a quarter of an hour, so its prices and volume stay equal.
  expect(fold(own.trades(mnq, from - 1, to), { ms: 15 * minute })).toEqual(quarters);
  holes = false;
  expect(read(1)).toEqual(whole);
});

test('the order book stands around the last trade and never crosses', () => {
  const start = newYorkTime('2026-03-05T10:00');
  const changes = followDepth(tape, mnq);
  const book = { 1: new Map<number, number>(), 2: new Map<number, number>() };
  for (let time = start; time < start + minute; time += 250) {
    for (const { type, price, currentVolume } of changes(time))
      if (type === 1 || type === 2) {
        // Sizes replace the old ones and zero removes the level, as a client would keep its book.
        if (currentVolume) book[type].set(price, currentVolume);
        else book[type].delete(price);
      }
    const [ask, bid] = [Math.min(...book[1].keys()), Math.max(...book[2].keys())];
    expect(ask - bid).toBe(0.25);
    // A buyer took the ask and a seller the bid, so the last price is one of the two.
    expect([ask, bid]).toContain(tape.last(mnq, time).price);
  }
  // Closing sends a single reset and no levels.
  expect(changes(newYorkTime('2026-03-05T17:00')).map(({ type }) => type)).toEqual([6]);
});
