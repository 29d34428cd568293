/*
 * Runs the catalogue and the decision on made-up bars whose averages and levels can be worked out
 * by hand. The helpers build a source and a buy rule, and `refusal` reduces the verdict to the
 * text that a table row expects.
 */
import { expect, test, vi } from 'vitest';
import type { TechnicalSource } from '../../../chart/series/unit-source';
import { randomBars } from '../../../market-time/candles/random-bars.fixture';
import type { Bar } from '../../../market-time/types';
import { technicalRiskConditions } from './conditions';
import { technicalModel } from './model';
import { technicalOrderBlock, technicalRiskDecision, technicalRiskRules } from './rules';

/**
 * A close of 1000 gives open 999, high 1001 and low 998, so each bar has a range of 3.
 */
const bar = (c: number, i: number): Bar => ({ time: i * 300_000, o: c - 1, h: c + 1, l: c - 2, c, v: 10 });
const unit = (closes: number[], more?: Partial<TechnicalSource>): TechnicalSource => ({
  closed: closes.map(bar),
  revision: 0,
  tickSize: 0.25,
  // Puts each level on the close of the bar that is asked about.
  indicatorLevel: (_type, { c }) => ({ price: c, estimated: false }),
  ...more,
});
const rising = (length: number) => Array.from({ length }, (_, i) => 1000 + i);
const flat = Array<number>(60).fill(1000);
const rule = (...buy: string[]) => [{ timeframe: '5m', buy, sell: [] }];
/**
 * Turns the special spaces of French number formatting into plain ones and drops the common
 * prefix. Undefined means that nothing refused.
 */
const refusal = (ids: string[], price: number | undefined, source?: TechnicalSource) =>
  technicalOrderBlock(rule(...ids), 'buy', price, () => source)
    ?.replace(/\s/g, ' ')
    .replace('Long bloqué · 5 min. ', '');

test('every condition can be read on enough bars, and none without any', () => {
  const unreadOn = (...sources: (TechnicalSource | undefined)[]) =>
    technicalRiskConditions
      .filter(({ test }) => sources.every(source => test(technicalModel(source, 1000)) === undefined))
      .map(({ id }) => id);
  // Not every market has a support, or liquidity on both sides.
  expect(unreadOn(...[1, 2, 3].map(seed => unit([], { closed: randomBars(420, { seed }) })))).toEqual([]);
  // Without a source each of these must answer undefined. A new condition changes the count, and a
  // duplicate id would lower it, since the set keeps one of each.
  expect(new Set(unreadOn(undefined)).size).toBe(189);
});

// A condition that is met wins over an earlier one that can't be read, and of two unreadable ones
// the first is reported. The unknown id "gone" is skipped. In the `range:2` row the price 1006
// stretches the forming bar to 998–1006, and 8 over the usual 3 gives 2.66667.
test.each<[string[], number | undefined, TechnicalSource, string?]>([
  [['sma:0:below'], undefined, unit(flat), 'Cotation récente indisponible.'],
  [['sma:0:below', 'gone'], 1000, unit(flat)],
  [['sma:6:below', 'sma:0:below'], 999, unit(flat), 'Le prix 999,00 est sous SMA 10 1 000,00.'],
  [
    ['sma:6:below', 'ema:6:below'],
    999,
    unit(flat),
    'Historique ou indicateur indisponible · Prix sous SMA 200 Close.',
  ],
  [
    ['sma-ema-200:below'],
    900,
    unit(rising(200)),
    'Le prix est sous les six SMA et EMA 200 High, Close et Low.',
  ],
  [['sma-ema-200:below'], 1099, unit(rising(200))],
  [['SMA:0:1', 'SMA:0:-1'], 1000, unit(flat)],
  [['cross:SMA:0:Bear', 'cross:SMA:0:Bull'], 1, unit([...flat, 1010]), 'Croisement SMA 10 vs 20 · haussier.'],
  [['stack:-1', 'stack:1'], 1300, unit(rising(200)), 'Alignement SMA haussier fort.'],
  [['rsi:30', 'rsi:70'], 1050, unit(rising(50)), 'RSI ≥ 70 · valeur 100,00.'],
  [['range:2'], 1006, unit(flat, { current: bar(1000, 60) }), 'Volatilité ≥ 2× la moyenne · valeur 2,66667.'],
  [['fib:0.5:below', 'fib:0.5:above'], 999, unit(flat, { current: bar(1000, 60) })],
  [
    ['fib:0.5:above'],
    1000,
    unit(flat, { current: bar(1000, 60) }),
    'Le prix 1 000,00 est au-dessus de Fibo 50 % 999,50.',
  ],
])('%j at %s', (ids, price, source, expected) => {
  expect(refusal(ids, price, source)).toBe(expected);
});

test('a condition that fails refuses, and a side without conditions has no decision', () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  // The error is thrown while the condition reads its level; the decision must count that as
  // unreadable and refuse, not let it escape.
  const indicatorLevel = () => {
    throw new Error('broken');
  };
  expect(refusal(['level:poc:below'], 1, unit(flat, { indicatorLevel }))).toMatch(
    /indisponible · Prix sous POC/,
  );
  // The missing price doesn't refuse here, because it is checked only for rows that have
  // conditions on the side.
  expect(technicalRiskDecision(rule('rsi:70'), 'sell', undefined, () => undefined)).toBeUndefined();
});

test('the older rule reads as a row', () => {
  const older = { timeframe: '5m', average: 'either', buy: 'below', sell: 'off' };
  // "either" expands to the EMA before the SMA, both at index 6, and "off" becomes an empty list.
  expect(technicalRiskRules(older)).toEqual(rule('ema:6:below', 'sma:6:below'));
});
