import { expect, test } from 'vitest';
import type { PassMarket } from '../pass/record';
import { nativeSource } from './displayed-units';

const bar = (time: number) => ({ time, o: 1, h: 1, l: 1, c: 1 });
const [series, archived] = [[bar(1)], [bar(2)]];

test.each([
  ['zirivez', '5m', series],
  ['zirivez', '1h', undefined],
  ['ibkr', '5m', archived],
  ['ibkr', '15m', undefined],
  ['rithmic', '5m', undefined],
])('on %s the unit %s falls back only on bars that the feed made itself', (feedProvider, key, expected) => {
  const state = { feedProvider, brokerChartArchives: new Map([['5m', { bars: archived }]]) };
  const market = { state, replay: false, sources: { of: () => ({ closed: series }) } };
  expect(nativeSource(market as unknown as PassMarket, key)?.closed).toBe(expected);
});
