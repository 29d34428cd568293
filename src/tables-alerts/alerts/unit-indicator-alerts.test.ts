import { expect, test, vi } from 'vitest';
import type { AlertEntry } from '../../feeds/alert-records';
import type { MarketState } from '../../feeds/types';
import { frames, rollingAlertFrames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import type { AlertChoices } from './alert-choices';
import { alertIndicators } from './alert-journal';
import { unitAlertGroups, unitAlertSignals } from './unit-alert-catalogue';
import { createUnitIndicatorObserver } from './unit-indicator-alerts';

test('the catalogue has 98 signals of their own, each in a family of the log', () => {
  expect([unitAlertGroups.length, unitAlertSignals.length]).toEqual([21, 98]);
  expect(new Set(unitAlertSignals.map(({ id }) => id)).size).toBe(98);
  const families = new Set(alertIndicators.map(([key]) => key));
  expect(unitAlertSignals.filter(({ indicator }) => !families.has(indicator))).toEqual([]);
  const labels = (...ids: string[]) =>
    ids.map(id => unitAlertSignals.find(signal => signal.id === `unit:${id}`)?.label);
  expect(
    labels('fvg:touch:-1', 'bull-block:created', 'bsl:touch', 'channel:bottom:-1', 'candlestick:doji'),
  ).toEqual([
    'FVG baissier · retour dans la zone',
    'Bullish Order Block · formation',
    'BSL · niveau atteint',
    'Canal · bas franchi ↓',
    'Doji',
  ]);
});

const above = 'unit:vwap:1';
const rising = 'unit:regression:1';

/** A unit with a VWAP of 10 whose bars close at given prices, and what its signals did. */
function watch(...signals: string[]) {
  const closed: Bar[] = Array.from({ length: 20 }, (_, time) => ({ time, o: 5, h: 5, l: 5, c: 5 }));
  const source = {
    closed,
    revision: 0,
    tickSize: 0.25,
    indicatorLevel: () => ({ price: 10, estimated: false }),
  };
  const state = { series: new Map([['5m', source]]) } as unknown as MarketState;
  const said: string[] = [];
  let choices: AlertChoices = {};
  const choose = (...chosen: string[]) => {
    choices = { '5 min': Object.fromEntries(chosen.map(id => [id, true])) };
  };
  choose(...signals);
  const observe = createUnitIndicatorObserver({
    frames: frames.filter(({ key }) => key === '5m'),
    choices: () => choices,
    source: () => source,
    emit(_state, { label }, { id }, { value = '' }, bar, time) {
      said.push(`${id} ${bar.c} ${value}`.trim());
      return { scope: label, time } as AlertEntry;
    },
    end: (_state, _entry, time) => said.push(`ends ${time}`),
  });
  let time = 20;
  const look = (prime?: boolean) => observe(state, time, prime);
  look();
  return {
    said,
    choose,
    look,
    close(c: number, prime?: boolean) {
      closed.push({ time: ++time, o: c, h: c, l: c, c });
      source.revision++;
      look(prime);
    },
    correct(c: number) {
      closed[closed.length - 1] = { ...closed[closed.length - 1], c };
      source.revision++;
      look();
    },
  };
}

test('an event alerts at each bar on which it holds, a state once until it ends', () => {
  const { said, close } = watch(above, rising);
  for (const price of [11, 12, 9, 13]) close(price);
  expect(said).toEqual([`${above} 11 Niveau 10,00`, `${rising} 11`, `${above} 13 Niveau 10,00`]);
  for (let i = 0; i < 20; i++) close(13 - i / 4);
  expect(said.slice(3)).toEqual([expect.stringMatching(/^ends /)]);
});

/** Counts the alerts of a sliding window whose signal holds at each minute, as the clock and the trades go on. */
function slide(looks: [clock: number, traded?: number][], start: Partial<MarketState> = {}): number {
  const minute = 60_000;
  const emit = vi.fn();
  const choices = { '30 min continu': { [above]: true } };
  const observe = createUnitIndicatorObserver({
    frames: rollingAlertFrames,
    choices: () => choices,
    source(_state, _unit, now) {
      const time = now - (now % minute);
      const closed = [9, 11].map((c, i) => ({ time: time - (3 - i) * 30 * minute, o: c, h: c, l: c, c }));
      return { closed, revision: 0, tickSize: 0.25, indicatorLevel: () => ({ price: 10, estimated: false }) };
    },
    emit,
    end() {},
  });
  const state = { series: new Map(), ...start } as MarketState;
  for (const [clock, traded] of looks) {
    if (traded) state.last = { price: 11, time: traded * 1000 };
    observe(state, clock * 1000);
  }
  return emit.mock.calls.length;
}

test('a sliding window alerts once while late trades and the clock disagree on the minute', () => {
  expect(slide([[58], [60], [58], [61], [59], [62]])).toBe(1);
});

test('a sliding window stands still while the market does', () => {
  const close: [number, number] = [59, 59];
  expect(slide([close, [60], [120], [600]])).toBe(0);
  expect(slide([close, [60], [600], [3600, 3600], [3660]])).toBe(1);
  // A page that opens at the weekend has seen no trade.
  expect(slide([[59], [60], [120], [600]], { historyQuote: { price: 11, time: 59_000 } })).toBe(0);
});

test('a bar that is corrected, a signal just chosen and priming only give the reference', () => {
  const { said, close, correct, choose, look } = watch(above);
  correct(11);
  expect(said).toEqual([]);
  close(9);
  close(11, true);
  choose(above, rising);
  look();
  close(12);
  expect(said).toEqual([]);
  choose();
  look();
  close(9);
  choose(above);
  close(11);
  expect(said).toEqual([]);
  close(9);
  close(12);
  expect(said).toEqual([`${above} 12 Niveau 10,00`]);
});
