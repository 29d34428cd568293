/*
 * Pins the exact French text of numbers, prices and New York times. Prices share one precision
 * held by the module, so a test that sets a tick changes what `number` writes until it is reset.
 */
import { afterEach, expect, test } from 'vitest';
import {
  alertDate,
  extremeClock,
  fibLabel,
  minuteClock,
  monthName,
  number,
  pct,
  quoteDateTime,
  ratio,
  sessionDate,
  setPricePrecision,
  sign,
  smallSlope,
  timeFormat,
  variationDate,
  whole,
} from './formats';

// Without this, the eight decimals of the last tick below would carry over into later tests.
afterEach(() => setPricePrecision());

/** The locale's own spaces, written plainly. */
const plain = (text: string) => text.replace(/\s/g, ' ');

test('values are written as a trader in Québec reads them', () => {
  const written = {
    price: number(21_012.5),
    zero: number(0),
    negativeZero: number(-0.001),
    signed: sign(12.25),
    signedZero: sign(0),
    share: pct(1.25),
    signedShare: pct(0.4, true),
    multiple: ratio(1.82),
    count: whole(12_345),
    levels: [0.236, 0.5, 0.618].map(level => fibLabel(level * 100)).join(' '),
    slope: smallSlope(0.0031),
  };
  expect(Object.values(written).map(plain)).toEqual([
    '21 012,50',
    '0,00',
    '0,00',
    '+12,25',
    '0,00',
    '1,25 %',
    '+0,40 %',
    '1,82×',
    '12 345',
    '23,6 50 61,8',
    '+0,0031',
  ]);
});

test('a value that is not known is a dash, never a number or an error', () => {
  for (const write of [number, sign, pct, ratio, whole, minuteClock, alertDate])
    for (const value of [undefined, null, Number.NaN, Number.POSITIVE_INFINITY])
      expect(write(value)).toBe('—');
});

test.each([
  [undefined, '1,50', '1,12'],
  [1, '1,50', '1,12'],
  [0.005, '1,50', '1,123'],
  [0.0001, '1,50', '1,1235'],
  [0.00000025, '1,50', '1,12345679'],
])('prices follow a tick of %s', (tick, short, long) => {
  setPricePrecision(tick);
  expect([number(1.5), number(1.123456789)]).toEqual([short, long]);
});

test('times are those of New York on both sides of a clock change', () => {
  // New York is five hours behind UTC on 7 March and four on 14 March, so both instants are half
  // past midnight there.
  const winter = Date.UTC(2025, 2, 7, 5, 30, 12, 250);
  const summer = Date.UTC(2025, 2, 14, 4, 30, 12, 250);
  expect([extremeClock(winter), extremeClock(summer)]).toEqual(['00:30:12.250', '00:30:12.250']);
  // 03:00 UTC is still 23:00 of the day before in New York, whereas a trading date is read in UTC
  // and keeps its day.
  expect(alertDate(Date.UTC(2025, 2, 14, 3))).toBe('2025-03-13');
  expect(sessionDate(Date.UTC(2025, 2, 14))).toBe('2025-03-14');
  expect(plain(quoteDateTime(summer))).toMatch(/^2025-03-14.*00.*30.*12/);
});

test('the first of a month is the only day with an ordinal', () => {
  const may = (day: number) => Date.UTC(2026, 4, day, 5, 1);
  // 11 and 21 also contain a 1, but a neighbouring digit keeps it from becoming an ordinal.
  expect([1, 11, 21].map(day => variationDate(may(day)))).toEqual([
    '1er mai 2026',
    '11 mai 2026',
    '21 mai 2026',
  ]);
  expect(plain(timeFormat(may(1)))).toBe('1er mai, 01 h 01 min 00 s');
  expect(quoteDateTime(may(1))).toMatch(/^2026-05-01/);
  expect(monthName('2026-03')).toBe('mars 2026');
});
