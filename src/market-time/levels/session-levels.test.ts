/*
 * Checks the session bands under candles, the opening prices and the verdict on a return to the
 * cash opening price. Times are written with their New York offset, so that the expected sessions
 * do not depend on the zone of the machine. Small helpers build flat bars and shorten the results
 * to text.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import { frames } from '../time/frames';
import type { Bar } from '../types';
import { sessionBands, sessionOpeningLevels, sessionOpeningTests } from './session-levels';

const at = (text: string) => Date.parse(text);
const frame = (key: string) => frames.find(item => item.key === key)!;
const bar = (time: number, c = 100, more: Partial<Bar> = {}): Bar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v: 1,
  ...more,
});
/**
 * Edges count in candles from the left, so 0.83 is five sixths into the first one; an asterisk
 * marks a band outside lane 0.
 */
const shape = (bars: Bar[], key: string, current?: Bar, now = Infinity) =>
  sessionBands(bars, frame(key), current, now).map(
    ({ short, left, right, lane }) => `${short} ${left.toFixed(2)}-${right.toFixed(2)}${lane ? ' *' : ''}`,
  );

test('bands lie under the part of each candle that traded in a session', () => {
  const afternoon = bar(at('2024-03-08T15:00-05:00'));
  expect(shape([afternoon, bar(afternoon.time + 60 * minute)], '1h')).toEqual([
    'Power 0.00-1.00',
    'MOC 0.83-1.00 *',
    'NY Close 1.00-2.00',
  ]);
  // At 15:30 the MOC band, which starts at 15:50 (50 of 60 minutes), is not there yet, though
  // Power already reaches the candle's right edge.
  expect(shape([afternoon], '1h', afternoon, afternoon.time + 30 * minute)).toEqual(['Power 0.00-1.00']);

  // A Monday's bar begins on Sunday evening.
  const monday = sessionBands([bar(at('2024-03-10T18:00-04:00'))], frame('1d'), undefined, Infinity);
  expect(monday.map(({ date, short }) => `${date.slice(8)} ${short}`)).toEqual([
    '10 Aussie',
    '10 Asia',
    ...['Pre NY', 'Éco / Rés.', 'NY / Ldn', 'NY Midi', 'NY PM', 'Power', 'MOC', 'NY Close'].map(
      s => `11 ${s}`,
    ),
    ...['Asia AL', 'Pré Europe', 'Europe'].map(s => `11 ${s}`),
  ]);

  // The missing minute 10:02 splits one session into two bands, yet the edges follow the position
  // in the list, so the second starts at 2 and not at 3.
  const minutes = [0, 1, 3].map(index => bar(at('2024-03-08T10:00-05:00') + index * minute));
  expect(shape(minutes, '1m')).toEqual(['NY / Ldn 0.00-2.00', 'NY / Ldn 2.00-3.00']);
});

test('opening prices appear once their minute is known', () => {
  const globex = at('2024-03-07T18:00-05:00');
  const cash = at('2024-03-08T09:30-05:00');
  const read = (reference: number, closed: Bar[], daily?: Bar) =>
    sessionOpeningLevels({ closed }, daily && { closed: [], current: daily }, reference).map(
      ({ label, price }) => `${label} ${price}`,
    );
  const closed = [bar(globex, 10), bar(cash, 20)];
  // One millisecond before 09:30 the cash opening is left out, although its bar is already in the
  // list.
  expect(read(cash - 1, closed)).toEqual(['Open Globex 18 h 00 10']);
  expect(read(cash, closed)).toEqual(['Open Globex 18 h 00 10', 'Open 09h30 20']);
  // Without minute bars the daily bar that starts at the Globex open supplies the price, but not
  // when it was observed only from a millisecond later.
  expect(read(cash, [], bar(globex, 11))).toEqual(['Open Globex 18 h 00 11']);
  expect(read(cash, [], bar(globex, 11, { observedFrom: globex + 1 }))).toEqual([]);
});

test('a return to the opening price is judged by the closes around it', () => {
  const open = at('2024-03-08T09:30-05:00');
  const minuteAt = (index: number, c: number, low = c) =>
    bar(open + index * minute, c, { l: low, h: Math.max(c, low) });
  // Minute 0 sets the opening price of 100, minute 1 closes at `before`, and minute 2 touches 100
  // and closes at `after`. Closes on the same side mean that the level held, on opposite sides
  // that it broke.
  const judge = (before: number, after: number, last?: number, current?: Bar) => {
    const closed = [
      minuteAt(0, 100),
      minuteAt(1, before),
      { ...minuteAt(2, after), l: Math.min(100, after), h: Math.max(100, after) },
      minuteAt(3, 105),
    ];
    const [test] = sessionOpeningTests({ closed, current }, open + 4 * minute, 0.25, last);
    return [test.result, test.direction];
  };
  expect(judge(103, 102)).toEqual(['Support testé et tenu', 1]);
  expect(judge(97, 98)).toEqual(['Résistance testée et tenue', -1]);
  expect(judge(97, 102, 104)).toEqual(['Reprise haussière en clôture', 1]);
  expect(judge(103, 98)).toEqual(['Cassure baissière en clôture', -1]);
  // A last price of 97 is back below the level that the closes had held, which takes the direction
  // away; a current bar at 100 keeps the test open.
  expect(judge(103, 102, 97)).toEqual(['Test sans rejet confirmé', 0]);
  expect(judge(103, 102, 97, minuteAt(4, 100))).toEqual(['Test en cours', 0]);
  // The only return to 100 was in minute 1, about an hour before the reference time.
  const late = sessionOpeningTests(
    { closed: [minuteAt(0, 100), minuteAt(1, 100)] },
    open + 63 * minute,
    0.25,
  );
  expect(late[0].result).toBe('Aucun retest récent');
});
