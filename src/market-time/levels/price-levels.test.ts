/*
 * Checks the break-even stop and the bracket prices of a plan against figures that can be worked
 * out by hand. The break-even cases vary one field of a shared position at a time, while the
 * bracket cases go through a helper that reduces each level to tag, price and dollars.
 */
import { expect, test } from 'vitest';
import { type BracketSetting, breakEvenStop, targetStopLevels } from './price-levels';

/**
 * The average is off the grid on purpose: 100.1 is 400.4 ticks, so a long stops at tick 401
 * (100.25) and a short at tick 400 (100), each on its profitable side.
 */
const long = { average: 100.1, quantity: 2, lastPrice: 102, tickSize: 0.25 };
const short = { ...long, quantity: -1, lastPrice: 98 };
const beyond = 'Le cours doit dépasser ce niveau dans le sens de la position.';
const wholeTicks = 'Choisis un nombre entier positif ou nul de ticks.';
const required = 'Une position ouverte et un dernier prix sont requis.';

test.each([
  { name: 'long', position: long, offset: 0, expected: { price: 100.25 } },
  { name: 'long and two ticks', position: long, offset: 2, expected: { price: 100.75 } },
  { name: 'short', position: short, offset: 0, expected: { price: 100 } },
  { name: 'short and two ticks', position: short, offset: 2, expected: { price: 99.5 } },
  {
    name: 'an average on the grid, as floating point has it',
    position: { ...long, average: 0.1 + 0.2, tickSize: 0.1 },
    offset: 0,
    expected: { price: 0.3 },
  },
  {
    name: 'last price on the stop',
    position: { ...long, lastPrice: 100.25 },
    offset: 0,
    expected: { error: beyond },
  },
  { name: 'part of a tick', position: long, offset: 1.5, expected: { error: wholeTicks } },
  { name: 'no position', position: { ...long, quantity: 0 }, offset: 0, expected: { error: required } },
  {
    name: 'no last price',
    position: { ...long, lastPrice: Number.NaN },
    offset: 0,
    expected: { error: required },
  },
])('break-even stop: $name', ({ position, offset, expected }) => {
  expect(breakEvenStop(position, offset)).toEqual(expected);
});

/**
 * With two contracts one tick is worth 10 dollars, which gives the dollar figures below.
 */
const contract = { id: 'MNQ', tickSize: 0.25, tickValue: 5 };
const plan = { side: 'long', entry: 100, contracts: 2, levels: [] as BracketSetting[] };
const levels = (settings: [tag: string, value: number, unit: string][], more = {}) =>
  targetStopLevels(
    { ...plan, levels: settings.map(([tag, value, unit]) => ({ tag, value, unit })), ...more },
    contract,
  ).map(({ tag, price, dollars }) => [tag, price, dollars]);

test('targets and stops in every unit', () => {
  const settings: [string, number, string][] = [
    ['TP1', 4, 'points'],
    ['TP2', 2, 'percent'],
    ['TP3', 50, 'usd'],
    ['SL1', 0.1, 'ticks'],
    ['SL2', 0, 'ticks'],
    ['SL3', 98, 'price'],
    ['TP4', 1, 'points'],
    ['TP1', 1, 'pips'],
  ];
  // 50 dollars are 5 ticks, hence 101.25. A distance of 0.1 ticks rounds to 0 and is raised to 1,
  // while a value of 0, the tag TP4 and the unit pips each drop their level.
  expect(levels(settings)).toEqual([
    ['TP1', 104, 160],
    ['TP2', 102, 80],
    ['TP3', 101.25, 50],
    ['SL1', 99.75, 10],
    ['SL3', 98, 80],
  ]);
  expect(levels(settings, { side: 'short' }).slice(0, 2)).toEqual([
    ['TP1', 96, 160],
    ['TP2', 98, 80],
  ]);
  // Each of these spoils the plan as a whole, so even its sound levels are gone.
  for (const more of [{ contractId: 'NQ' }, { side: 'flat' }, { contracts: 0 }, { entry: Number.NaN }])
    expect(levels(settings, more)).toEqual([]);

  // The distance counts from the plan's entry of 100, not from the level's own 101, so the stop is
  // at 99. Without a tick value the dollars are null.
  const own = { tag: 'SL1', value: 1, unit: 'points', key: 'a', entryPrice: 101, entryOrderId: 7 };
  expect(targetStopLevels({ ...plan, levels: [own] }, { tickSize: 0.25 })).toEqual([
    {
      tag: 'SL1',
      label: 'SL1',
      price: 99,
      color: '#ff7d90',
      kind: 'target-stop',
      dollars: null,
      key: 'a',
      entryPrice: 101,
      entryOrderId: 7,
    },
  ]);
});
