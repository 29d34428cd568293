/*
 * Checks the suggested start, the preview of the end and the refusals of a range against fixed New
 * York times in March 2026. Each row changes a shared valid range in one or two respects and
 * matches the text that comes out.
 */
import { expect, test } from 'vitest';
import { nyInputTime, replayStart } from '../../market-time/time/wall-time';
import { type AskedRange, endPreview, rangeEndLimit, rangeRefusal, suggestedStart } from './range';

const at = (text: string) => replayStart(`2026-03-${text}`)!;

// The 6th is a Friday. An hour before 18:30 the session is already closed, so the start falls back
// to 15:00, as it does on Saturday and Sunday.
test.each([
  ['03T10:30', '03T09:30'],
  ['06T18:30', '06T15:00'],
  ['07T12:00', '06T15:00'],
  ['08T21:00', '06T15:00'],
])('without a live price, %s suggests %s', (now, start) => {
  expect(nyInputTime(suggestedStart(undefined, at(now)))).toBe(`2026-03-${start}`);
});

const range: AskedRange = { start: at('04T10:00'), minutes: 30, bySecond: false };
const reach = {
  first: at('02T10:00'),
  defaultStart: at('02T10:00'),
  end: at('05T17:00'),
  maximumEnd: at('15T18:00'),
};

// Without a reach there is no limit, hence the empty text of the first row.
test.each<[Partial<AskedRange>, RegExp]>([
  [{}, /^$/],
  [{ reach }, /le 2026-03-04 10:30:00 NY$/],
  [
    { reach, minutes: Infinity },
    /05 17:00:00 NY · fin des données disponibles. Limite CME 2026-03-15 18:00:00 NY$/,
  ],
  [{ reach: { ...reach, end: at('17T10:00') }, minutes: Infinity }, /15 18:00:00 NY · rollover CME$/],
  [{ reach, start: at('06T10:00') }, /^Le début doit précéder/],
  [{ bySecond: true, minutes: 1800 }, /jusqu’à 24 h/],
])('end preview %#', (change, text) => {
  expect(endPreview({ ...range, ...change }, change.reach && rangeEndLimit(change.reach))).toMatch(text);
});

// The present is the 20th at 10:00, so a start at that very time is refused too.
test.each<[Partial<AskedRange>, number, RegExp]>([
  [{ bySecond: true, minutes: 1440 }, 0, /^$/],
  [{ start: Number.NaN }, 0, /heure passée/],
  [{ start: at('20T10:00') }, 0, /heure passée/],
  [{}, Number.NaN, /solde/],
  [{ minutes: Number.NaN }, 0, /fin passée/],
  [{ bySecond: true, minutes: 1441 }, 0, /24 h ou moins/],
  [{ reach, start: reach.maximumEnd }, 0, /prochain rollover/],
])('refusal %#', (change, balance, text) => {
  expect(rangeRefusal({ ...range, ...change }, balance, at('20T10:00')) ?? '').toMatch(text);
});
