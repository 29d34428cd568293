/*
 * Feeds hand-made minute bars and a fixed `now` to `rollingFourHourJournalSource`, then compares
 * the candle and the account of its minutes. The cases cover a full window, the daily break,
 * shortened days, repaired minutes and input that must give no candle. Prices that count up by one
 * show which minute a candle value came from.
 */
import { describe, expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar } from '../types';
import { rollingFourHourJournalSource } from './journal-window';

const at = (text: string) => Date.parse(`2024-03-11T${text}-04:00`);

/** Minutes from one New York time of Monday 2024-03-11 up to another, priced 1, 2, 3 ... */
function minutes(from: string, to: string, fields: Partial<Bar> = {}): Bar[] {
  // The end is excluded: '06:00' to '10:07' gives 247 bars, the last one at 10:06 with price 247.
  const start = at(from);
  return Array.from({ length: (at(to) - start) / minute }, (_, index) => {
    const price = index + 1;
    // `fields` is spread last, so it can override a price or blank the volume.
    return { time: start + index * minute, o: price, h: price, l: price, c: price, v: 1, ...fields };
  });
}

test('four whole hours and the forming minute make the candle', () => {
  const now = at('10:07:30');
  const [current] = minutes('10:07', '10:08', {
    c: 500,
    h: 500,
    firstTrade: now - 20_000,
    lastTrade: now - 100,
  });
  const { current: candle, rollingWindow } = rollingFourHourJournalSource(
    { closed: minutes('06:00', '10:07'), current },
    now,
  );
  expect(rollingWindow).toMatchObject({
    start: at('06:07'),
    kind: 'observed',
    partial: false,
    formingPartial: false,
  });
  expect(rollingWindow).toMatchObject({ observedMinutes: 240, missingMinutes: 0, firstTime: at('06:07') });
  // The window starts at 06:07, the eighth closed bar, hence the open of 8. The low of 1 is the
  // forming minute's, whose own prices start again at 1. Volume is 240 closed minutes plus the
  // forming one.
  expect(candle).toMatchObject({
    time: at('06:07'),
    endTime: now,
    o: 8,
    l: 1,
    h: 500,
    c: 500,
    v: 241,
    partial: false,
  });
  expect(candle!.lastTime).toBe(now - 100);
});

test('the daily break is not expected, and its minutes do not count', () => {
  const { rollingWindow } = rollingFourHourJournalSource(
    { closed: minutes('14:00', '18:30') },
    at('18:30:00'),
    {
      globex: true,
    },
  );
  // From 14:30 to 17:00 are 150 minutes and from 18:00 to 18:30 another 30; the bars inside the
  // break are dropped.
  expect(rollingWindow).toMatchObject({ expectedMinutes: 180, observedMinutes: 180, partial: false });
});

// With `now` 30 minutes after the 18:00 opening, the window starts at 14:30. A 16:00 close leaves
// 90 minutes plus 30. Trading that stops at 12:59 is not taken for a close, so the full 150 plus
// 30 stay expected.
test.each([
  ['an early close', '2026-01-19T13:00-05:00', '2026-01-19T18:00-05:00', 0, 30],
  ['a close within the window', '2026-01-19T16:00-05:00', '2026-01-19T18:00-05:00', 90, 120],
  ['New Year’s Day', '2025-12-31T17:00-05:00', '2026-01-01T18:00-05:00', 0, 30],
  ['a hole before an early close', '2026-01-19T12:59-05:00', '2026-01-19T18:00-05:00', 0, 180],
])('after %s only what was traded is expected', (_, end, opening, observed, expectedMinutes) => {
  const minutesFrom = (time: number, count: number) =>
    minutes('00:00', '23:00')
      .slice(0, count)
      .map((bar, index) => ({ ...bar, time: time + index * minute }));
  const [close, start] = [Date.parse(end), Date.parse(opening)];
  const closed = [...minutesFrom(close - 300 * minute, 300), ...minutesFrom(start, 30)];
  const { rollingWindow } = rollingFourHourJournalSource({ closed }, start + 30 * minute, { globex: true });
  expect(rollingWindow).toMatchObject({ expectedMinutes, observedMinutes: observed + 30 });
});

test('repaired minutes fill the gaps, but never replace a complete minute by an incomplete one', () => {
  const closed = minutes('06:07', '10:07').filter(({ time }) => time !== at('08:00'));
  const now = at('10:07:10');
  expect(rollingFourHourJournalSource({ closed }, now)).toMatchObject({
    current: { partial: true },
    rollingWindow: { missingMinutes: 1, partial: true },
  });
  // Only 08:00 is whole here. If its two partial neighbours replaced the stored minutes, two
  // minutes would be missing instead of none.
  const repairedMinutes = new Set(
    minutes('07:59', '08:02').map(bar => ({ ...bar, partial: bar.time !== at('08:00') })),
  );
  const repaired = rollingFourHourJournalSource({ closed }, now, { repairedMinutes });
  expect(repaired.rollingWindow).toMatchObject({ missingMinutes: 0, partial: false });
});

describe('what is not observed is not shown', () => {
  const forming = minutes('10:07', '10:08', { partial: true, v: undefined });
  // Each row holds a name, the closed bars, the forming bar, the expected window and whether a
  // candle is shown. A last minute of 10:05 is exactly 120 seconds old at 10:07, which already
  // counts as stale.
  const cases: [string, Bar[], Bar | undefined, object, boolean][] = [
    ['nothing', [], undefined, { kind: 'pending', missingMinutes: 240 }, false],
    [
      'two silent minutes',
      minutes('09:00', '10:06'),
      undefined,
      { kind: 'stale', lastTime: at('10:05') },
      false,
    ],
    [
      'only the forming minute',
      [],
      forming[0],
      { kind: 'observed', observedMinutes: 0, partial: true },
      true,
    ],
    [
      'bars made without trades',
      minutes('09:00', '10:07', { synthetic: true }),
      undefined,
      { kind: 'pending' },
      false,
    ],
    ['an old history', minutes('03:00', '04:00'), undefined, { kind: 'stale', lastTime: at('03:59') }, false],
  ];
  test.each(cases)('%s', (_, closed, current, expected, shown) => {
    const source = rollingFourHourJournalSource({ closed, current }, at('10:07:00'));
    expect(source.rollingWindow).toMatchObject(expected);
    expect(Boolean(source.current)).toBe(shown);
    // The forming bar carries `v: undefined`, so the key itself must be gone from the candle.
    expect(source.current && 'v' in source.current).toBeFalsy();
  });

  test('no time, no source', () => {
    expect(rollingFourHourJournalSource(undefined, at('10:07:00')).rollingWindow.kind).toBe('pending');
    // A time that is not a number must give zero expected minutes, not NaN.
    expect(
      rollingFourHourJournalSource({ closed: [] }, NaN, { globex: true }).rollingWindow.expectedMinutes,
    ).toBe(0);
  });
});
