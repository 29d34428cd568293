/*
 * Checks which bars count as known at a given moment, using one-minute bars and bars of 100 trades
 * laid out from a fixed start. The bar check decides on single bars, the source functions build on
 * it to cut a list at that moment, and the last test follows such sources into the displayed
 * units. Most cases sit one millisecond or one trade beside a limit, so shifting a time or a count
 * changes what they prove.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { JournalRow, JournalSource } from '../types';
import { causalConsensusBar, causalConsensusSource, chartBiasLogSource } from './causal-source';
import { displayedJournalConsensusTimeframes } from './consensus-options';

const start = Date.UTC(2025, 2, 4, 15);
const frame = { key: '1m', minutes: 1 };

const minuteBar = (place: number, fields: Partial<Bar> = {}): Bar => ({
  time: start + place * minute,
  o: 100,
  h: 101,
  l: 99,
  c: 100,
  ...fields,
});
const closed = Array.from({ length: 600 }, (_, place) => minuteBar(place));

test('a replay reads only what had closed, at most the usual history', () => {
  const now = start + 500 * minute;
  // Bar 499 ends exactly at this time and counts as closed, while bar 500 only begins then. Of the
  // 500 closed bars the newest 420 remain, places 80 to 499.
  const known = causalConsensusSource({ closed }, frame, now, true)!;
  expect(known.closed).toHaveLength(420);
  expect(known.closed.at(-1)).toBe(closed[499]);
  expect(causalConsensusSource({ closed }, frame, now - 1, true)!.closed.at(-1)).toBe(closed[498]);
  // The same list as long as no other bar closes; a repaired one is read again.
  expect(causalConsensusSource({ closed }, frame, now - 2, true)!.closed).not.toBe(known.closed);
  const first = causalConsensusSource({ closed, revision: 1 }, frame, now, true)!.closed;
  // Bar 500 is still open 30 seconds later, so the remembered list comes back as the same object.
  // Below, a new revision alone is enough to have it rebuilt.
  expect(causalConsensusSource({ closed, revision: 1 }, frame, now + 30_000, true)!.closed).toBe(first);
  expect(causalConsensusSource({ closed, revision: 2 }, frame, now, true)!.closed).not.toBe(first);
});

test('a unit that has fallen silent has no say, unless its next bar forms', () => {
  const source = { closed: closed.slice(0, 10) };
  const end = start + 10 * minute;
  // A one-minute unit speaks for less than two minutes after its last close; at exactly two
  // minutes it is silent.
  expect(causalConsensusSource(source, frame, end + 2 * minute - 1, true)).toBeDefined();
  expect(causalConsensusSource(source, frame, end + 2 * minute, true)).toBeUndefined();
  const current = minuteBar(12, { lastTrade: end + 2 * minute + 5 });
  const read = (fields: Partial<JournalSource>, now = end + 2 * minute + 10) =>
    causalConsensusSource({ ...source, current, ...fields }, frame, now, true)?.current;
  expect(read({})).toBe(current);
  // The last trade, 5 ms into the bar, is still to come at 4 ms, so the bar is refused. The closed
  // bars are too old by then to stand alone, which leaves no source at all.
  expect(read({}, end + 2 * minute + 4)).toBeUndefined();
  expect(read({ partial: true })).toBeUndefined();
  expect(read({ inProgress: false })).toBeUndefined();
});

// The two flags are the expected answers for closed and for forming. Both need an end no later
// than the time asked about, so a full bar ending at 6 s is neither at 5 s.
test.each<[string, Partial<Bar>, boolean, boolean]>([
  ['full', { count: 100 }, true, false],
  ['one trade short', { count: 99 }, false, true],
  ['last trade to come', { count: 100, endTime: start + 6000 }, false, false],
  ['half a trade', { count: 0.5 }, false, false],
])('a bar of 100 trades, %s', (_, fields, isClosed, isForming) => {
  const bar = minuteBar(0, { endTime: start + 4000, ...fields });
  expect(causalConsensusBar(bar, { key: 'tick' }, start + 5000)).toBe(isClosed);
  expect(causalConsensusBar(bar, { key: 'tick' }, start + 5000, true)).toBe(isForming);
});

test('the log reads a forming bar of trades while it is fresh', () => {
  const full = minuteBar(0, { count: 100, endTime: start + 4000 });
  const current = { ...full, time: start + 5000, endTime: start + 6000, count: 40 };
  const source = { closed: [full], current };
  expect(chartBiasLogSource('tick', source, start + 7000)?.current).toBe(current);
  // The forming bar ended exactly 90 seconds ago and the full one 92, so both have reached the age
  // limit.
  expect(chartBiasLogSource('tick', source, start + 96_000)).toBeUndefined();
});

test('added units stand beside the consensus and are read from closed bars of their own', () => {
  const now = start + 30 * minute;
  const row = (key: string, direction: number): JournalRow => ({ key, label: key, levels: [], direction });
  const seen: string[] = [];
  const shown = displayedJournalConsensusTimeframes(
    ['tick', '1h', '30m', '1m', '5m'],
    [{ key: 'last-30m', label: '30 min', direction: 1 }],
    {
      now,
      live: true,
      replay: true,
      sourceFor: key => (key === '1m' ? { closed } : undefined),
      nativeSourceFor: key => ({ closed, fromMinutes: key === '1h' }),
      readUnit(key, source) {
        seen.push(key);
        // The lists run to 600 minutes but now is minute 30, so this fails if later bars get
        // through.
        expect(source.closed.at(-1)!.time).toBeLessThan(now);
        return row(key, key === '1m' ? 0 : -1);
      },
      readTicks: key => row(key, 1),
    },
  );
  // The 30m unit is left out, as the consensus passed in already has a 30 min row. The units
  // without a direction never reached readUnit.
  expect(shown.optionalTimeframes.map(({ label, direction }) => [label, direction])).toEqual([
    ['1 min', 0],
    ['5 min', -1],
    ['1 h', undefined],
    ['100 ticks', undefined],
  ]);
  expect(seen).toEqual(['1m', '5m']);
});
