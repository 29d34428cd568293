import { expect, test } from 'vitest';
import type { OrderLevel } from '../chart-orders/types';
import { createGroupVenue, type GroupVenueServices } from './group-venue';
import type { GroupContext } from './types';

test('orders of another account that were placed in TWS have a row each, and none cancels the linked order of its id', () => {
  const placed = { role: 'order', price: 21_700 } as OrderLevel;
  const lines = [placed, placed, { ...placed, id: 'relay:DU1:7' }];
  const account = { key: 'ibkr:DU1', label: 'DU1', orders: lines.map(line => ({ id: 7, line })) };
  const context = {
    state: { current: () => ({ keys: [account.key] }) },
    accounts: () => [account],
    chartAccount: () => '1',
    brokers: [{ broker: 'ibkr', chartRow: () => account }],
  };
  const services = { groups: {}, accountVenue: () => undefined, isLinked: () => true };
  const levels = createGroupVenue(
    context as unknown as GroupContext,
    services as unknown as GroupVenueServices,
  ).levels();
  expect(new Set(levels.map(({ id }) => id)).size).toBe(3);
  expect(levels.map(({ cancel }) => cancel?.enabled)).toEqual([false, false, true]);
});
