/*
 * Checks the bias log from the timeline of its entries to the words it shows. Readings are fed in
 * by hand at small made-up times, so the order of the calls matters: the steps of the first test
 * build on one timeline, each starting from the entries that the one before left. The last test
 * runs a whole journal pass instead, and compares what the reader tells with and without a future
 * in the market.
 */
import { expect, test, vi } from 'vitest';
import { testJournal, testMarket } from '../../pass/market.fixture';
import { biasLogDuration } from '../log-panels';
import type { BiasReading } from '../types';
import { formingText } from './texts';
import { createBiasTimeline } from './timeline';
import { dueUnits } from './turns';
import { createBiasLogReader } from './unit-reading';

const units = [
  { key: '1m', label: '1 min' },
  { key: '5m', label: '5 min' },
];
const reading = (direction: number, strength?: string): BiasReading => ({
  direction,
  strength,
  forming: { move: 2.25 },
  reasons: () => [],
});

test('a bias lasts until another one comes or the unit is no longer seen', () => {
  const timeline = createBiasTimeline(2);
  // A unit whose reading is left out gives undefined, which the timeline takes as no longer seen.
  const see = (time: number, ...[minute, five]: (BiasReading | undefined)[]) =>
    timeline.record(units, time, key => (key === '1m' ? minute : five));
  const told = (key: string) =>
    timeline.list(key).map(({ bias, start, end, interrupted }) => [bias, start, end, interrupted]);

  expect(see(10, reading(1, 'normale'), reading(0, 'faible'))).toBe(true);
  // Entries are compared by caption, and a neutral one leaves out its strength, so going from
  // "faible" to "forte" begins nothing.
  expect(see(20, reading(1, 'normale'), reading(0, 'forte'))).toBe(false);
  see(30, reading(1, 'forte'));
  // The 5m unit had no reading at 30, so its entry ends at 20, where it was last seen, and counts
  // as interrupted. The 1m entry was replaced and ends at 30, when its successor begins. Both
  // closed ones start at 10, so the higher id comes first.
  expect(told('all')).toEqual([
    ['Haussier fort', 30, undefined, undefined],
    ['Neutre / range', 10, 20, true],
    ['Haussier modéré', 10, 30, false],
  ]);
  // The second pause finds no open entry left to close, hence no change.
  expect(timeline.pause()).toBe(true);
  expect(timeline.pause()).toBe(false);
  expect(told('1m')[0]).toEqual(['Haussier fort', 30, 30, true]);

  see(40, reading(-1));
  see(50, reading(1));
  see(60, reading(-1));
  // The limit of 2 counts closed entries only: the open one from 60 comes on top, and those from
  // 10 and 30 have dropped out.
  expect(told('1m').map(([bias, start]) => [bias, start])).toEqual([
    ['Baissier', 60],
    ['Haussier', 50],
    ['Baissier', 40],
  ]);
  // A replay that went back.
  see(45, reading(1));
  expect(told('all')).toEqual([['Haussier', 45, undefined, undefined]]);
});

test('every unit is read once a second, those on screen in every pass', () => {
  const four = ['1m', '5m', '15m', '1h'].map(key => ({ key, label: key }));
  const due = (time: number, before?: number) => dueUnits(four, '5m', time, before).map(({ key }) => key);
  expect(due(10_100)).toHaveLength(4);
  // With four units the turns lie 250 ms apart. From 10,100 to 10,300 only 1h passes its mark, as
  // 10.85 becomes 11.05 with its share of 0.75; 5m is there because it is on screen.
  expect([due(10_300, 10_100), due(10_600, 10_300), due(10_800, 10_600), due(11_100, 10_800)]).toEqual([
    ['5m', '1h'],
    ['5m', '15m'],
    ['5m'],
    ['1m', '5m'],
  ]);
  // A gap of a full second, or a step back in time, moves every unit to another turn, so all are
  // due as in a first pass.
  expect([due(12_100, 11_100), due(7000, 12_100)]).toEqual([due(10_100), due(10_100)]);
});

test('the reasons of a bias are taken once, when it begins, and can be opened long after', async () => {
  const timeline = createBiasTimeline();
  const reasonsAt = (time: number) => [{ id: String(time), side: 1 as const, label: 'Structure' }];
  const taken = vi.fn(reasonsAt);
  const [unit] = units;
  for (let time = 10; time < 40; time++)
    timeline.record([unit], time, () => ({
      direction: Math.floor(time / 2) % 2,
      reasons: () => taken(time),
    }));
  // The direction flips every two passes, so 30 passes begin 15 entries; the other 15 must not ask
  // for reasons.
  expect(taken).toHaveBeenCalledTimes(15);
  const isPacked = () => new Promise(done => setTimeout(done, 50));
  for (const wait of [undefined, isPacked]) {
    await wait?.();
    for (const { start, reasons } of timeline.list(unit.key))
      expect(await reasons()).toEqual(reasonsAt(start));
  }
});

test('durations and forming candles in words', () => {
  const second = 1000;
  const day = 86_400 * second;
  expect(
    [day - second, day + 3661 * second, -second, 61_999].map(length => biasLogDuration(0, length)),
  ).toEqual(['23:59:59', '1 j 01:01:01', '00:00:00', '00:01:01']);
  expect(formingText({ move: 2.25, count: 37 })).toBe('Bougie en cours · +2,25 pts · 37/100 ticks');
  expect(formingText({ move: 0 })).toBe('Bougie en cours · 0 pts');
});

test('the bias of a replay knows nothing of its future', () => {
  const now = Date.parse('2026-03-05T10:37:20-05:00');
  const read = (future: boolean) => {
    const market = testMarket(now, { replay: true, future });
    const { journal, run } = testJournal(() => market);
    run();
    const readUnit = createBiasLogReader(journal.analyze)(journal.latest(market, now)!);
    // The reasons are called here so that the comparison sees their content and not two different
    // functions.
    return ['1m', '5m', '1h', '1d', 'tick'].map(key => {
      const found = readUnit(key);
      return { ...found, reasons: found?.reasons() };
    });
  };
  const past = read(false);
  expect(past.map(({ direction }) => typeof direction)).toEqual([
    ...Array.from({ length: 4 }, () => 'number'),
    'undefined',
  ]);
  expect(past[1].reasons!.length).toBeGreaterThan(5);
  expect(read(true)).toEqual(past);
});
