/*
 * Leads one chart entry through a pass, three readings of its marker and a second pass. The calls
 * share the entry kept in the closure, so their order is what is tested.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../../feeds/types';
import type { JournalChoices } from '../../panel/choices';
import type { JournalPass } from '../../pass/record';
import { createChartEntry } from './chart-entry';

test('an entry whose stop was touched between two passes doesn’t come back with the price', () => {
  const now = Date.parse('2026-03-03T15:00Z');
  const choices = { horizon: '15m', tradeMinutes: 30, rewardRisk: 2 } as JournalChoices;
  const contract = { id: 'CON.F.US.MNQ.H26', name: 'MNQH6' };
  const tracked = {
    side: 1,
    entry: 105,
    stop: 100,
    target: 115,
    durationMs: 1_800_000,
    orderType: 'limit',
    reference: { kind: 'support', price: 105, time: now },
    confirmed: true,
  };
  const entry = createChartEntry(() => ({}));
  const pass = {
    market: { contract, choices, replay: false, live: true, quote: { price: 106 }, now },
    bias: { plan: { direction: 1 } },
    grades: { tracked, markerAllowed: true },
  } as unknown as JournalPass;
  entry.follow(pass);
  const at = (price: number, later: number) =>
    entry.marker({ contract, last: { price, time: now } } as unknown as MarketState, now + later, choices)
      ?.tag;
  // The array is evaluated from left to right: 99 lies beyond the stop at 100, and the later 106
  // lies between stop and target again, so only a remembered ending hides it.
  expect([at(106, 50), at(99, 100), at(106, 150)]).toEqual(['Limite LONG', undefined, undefined]);
  // The pass proposes the same candidate again, which must not revive the ended entry.
  entry.follow(pass);
  expect(at(106, 200)).toBeUndefined();
});
