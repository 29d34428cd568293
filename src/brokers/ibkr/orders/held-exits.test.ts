import { expect, test } from 'vitest';
import type { StrategyScope } from '../../../ideas/accounts/types';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { refused } from '../../../trading/action-result';
import type { Operation } from '../../../trading/groups/operations';
import type { RelayIdeaNeeds } from '../../venue/idea-routes';
import { always, leader, openIbkr } from '../ibkr.fixture';
import { ibkrIdeaSource } from '../idea-source';
import { manageIbkrAccount } from './manage';
import { placeIbkrOrder } from './market-exit';

const unread = [{ status: 500 }, { status: 429 }, { answer: 'silence' }] as const;

test.each(unread)('without orders a position is closed while its account can’t be read: %o', async fault => {
  const { core, target, send, settled, faults, relay, wait, page } = await openIbkr();
  await settled(send());
  await wait(2000);
  faults.set({ answers: [{ path: '/ibkr-account', ...fault }] });
  await wait(15_000);
  void manageIbkrAccount(core, 'flat', target, always);
  await wait(4900);
  expect(relay.quantity(leader)).toBe(0);
  await wait(1000);
  expect(page.alarms).toEqual([expect.stringContaining('ne peut pas être lu. Regarde dans TWS : ')]);
});

test.each(unread)('a stop stays, and the alarm rings, while its account can’t be read: %o', async fault => {
  const { core, target, buyProtected, faults, relay, wait, page, settled } = await openIbkr();
  await buyProtected();
  faults.set({ answers: [{ path: '/ibkr-account', ...fault }] });
  await wait(3000);
  void manageIbkrAccount(core, 'flat', target, always);
  await wait(5000);
  expect([relay.quantity(leader), relay.openOrders(leader).length]).toEqual([1, 2]);
  expect(page.alarms).toEqual([expect.stringMatching(/^IBKR · DU4100112 · .*Ferme la position dans TWS\.$/)]);
  faults.clear();
  await wait(6000);
  await settled(manageIbkrAccount(core, 'flat', target, always));
  await wait(2000);
  expect([relay.quantity(leader), relay.openOrders(leader), core.dangers.warnings()]).toEqual([0, [], []]);
});

test('one failed read costs a close nothing', async () => {
  const { core, target, buyProtected, faults, relay, settled } = await openIbkr();
  await buyProtected();
  faults.set({ answers: [{ path: '/ibkr-account', status: 500, times: 1 }] });
  expect((await settled(manageIbkrAccount(core, 'flat', target, always))).outcome).toBe('accepted');
  expect([relay.quantity(leader), relay.openOrders(leader)]).toEqual([0, []]);
});

const ways = ['flat', 'reverse'] as const;
test.each(ways)(
  'late cancels of "%s" are told as such, and a stop that still works is not called gone',
  async way => {
    const { core, target, buyProtected, faults, relay, wait, page } = await openIbkr();
    await buyProtected();
    faults.set({ relayOrders: { cancelDelay: 30_000 } });
    void manageIbkrAccount(core, way, target, always);
    await wait(5000);
    expect(page.alarms).toEqual([expect.stringContaining('Annulation en attente dans TWS.')]);
    await wait(32_000);
    expect([relay.quantity(leader), relay.openOrders(leader)]).toEqual([1, []]);
    expect(page.alarms.at(-1)).toContain('SANS STOP');
  },
);

test.each([
  ['a stop has just filled', 2, 0],
  ['a stop has just filled', 1, 0],
] as const)('%s: a sale of %i on a long 2 opens nothing', async (_, quantity, left) => {
  const { core, target, send, settled, relay, wait } = await openIbkr();
  await settled(send({ quantity: 2 }));
  await wait(2000);
  relay.place(leader, { side: 'sell', size: 2 });
  const sale = { side: 'SELL', type: 'MKT', quantity } as const;
  await settled(placeIbkrOrder(core, target, sale, always));
  expect(relay.quantity(leader)).toBe(left);
});

test('a sale that finds a short in place of the long it was to take off doesn’t buy', async () => {
  const { core, target, send, settled, relay, wait } = await openIbkr();
  await settled(send());
  await wait(2000);
  relay.place(leader, { side: 'sell', size: 2 });
  const sale = { side: 'SELL', type: 'MKT', quantity: 1 } as const;
  await settled(placeIbkrOrder(core, target, sale, always));
  expect(relay.quantity(leader)).toBe(-1);
});

test('a market exit passes a pause and a reached limit, beside its stop too', async () => {
  const { core, target, buyProtected, settled, relay, wait, profiles, setRisk } = await openIbkr();
  await buyProtected();
  await setRisk({ contracts: 1, biasHorizon: '5m' });
  await settled(profiles.lock(ibkrKey(leader), 'pauseUntil', Date.now() + 60_000));
  const sale = { side: 'SELL', type: 'MKT', quantity: 1 } as const;
  const result = await settled(placeIbkrOrder(core, target, sale, always));
  await wait(1000);
  expect([result.outcome, relay.quantity(leader), relay.openOrders(leader)]).toEqual(['accepted', 0, []]);
});

test('a strategy leaves a position that the trader has protected', async () => {
  const { core, instrument, buyProtected, settled, relay, profiles } = await openIbkr();
  await buyProtected();
  const scope = { id: leader, key: ibkrKey(leader), contract: instrument, state: {} };
  const needs = {
    profiles,
    context: () => ({ scope }),
    busy: () => true,
    refuse: refused,
    run: (_kind: string, work: Operation) => work(always),
    entries: { closed: async () => {} },
  } as unknown as RelayIdeaNeeds;
  const signal = { side: 'sell', quantity: 1, close: true } as const;
  const source = ibkrIdeaSource(core, needs);
  const exit = async () => source.sendStrategyOrder({} as StrategyScope, signal, Date.now(), always);
  const result = await settled(exit());
  expect([result.outcome, relay.quantity(leader), relay.openOrders(leader)]).toEqual(['accepted', 0, []]);
});

test('what is told of a position outlasts a TWS that is closed, until the position is', async () => {
  const { core, target, send, settled, wait, faults, page } = await openIbkr();
  await settled(send());
  await wait(2500);
  faults.set({ relays: { twsClosed: true } });
  await wait(3000);
  const flat = () => settled(manageIbkrAccount(core, 'flat', target, always));
  const texts = () => core.dangers.warnings().map(({ text }) => text);
  await flat();
  const told = [expect.stringContaining('Position NON fermée')];
  const unread = expect.stringContaining('Long 1 à la dernière lecture. Relais IBKR ou TWS hors ligne.');
  for (const twsClosed of [true, false]) {
    faults.set({ relays: { twsClosed } });
    await wait(15_000);
    expect([texts(), page.alarms]).toEqual([twsClosed ? [unread, ...told] : told, told]);
  }
  await flat();
  await wait(5000);
  expect(texts()).toEqual([]);
});
