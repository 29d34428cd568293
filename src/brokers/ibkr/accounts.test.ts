/*
 * Drives the accounts client against the relay of a simulated world, in one process and on fake
 * time. A typical test sets a fault, lets time pass so that the polls meet it, and then reads what
 * the client tells: its status, its snapshot and the code it stored. Several clients over one
 * session area stand for several windows. The later tests take the relay updater alone, with a
 * mocked message in place of a real restart.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { createWorld } from '../../../desk/world';
import type { IbkrContractRow } from '../../feeds/relays/ibkr-contracts';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { ibkrRiskMetrics } from './account/metrics';
import { withAwayAccounts } from './account/reads';
import { createIbkrAccounts } from './accounts';
import { createIbkrRelayUpdater, ibkrRelayUpgradePlan } from './relay-update';
import type { IbkrRelaySnapshot } from './snapshot';

const at = '2026-03-06T10:05';
// The clock is faked before a test opens anything, since a timer that was set on the real clock
// wouldn't move with wait.
beforeEach(() => void vi.useFakeTimers({ now: newYorkTime(at) }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The client of the accounts beside the relay of the simulated world. */
function openAccounts(changed = () => {}) {
  const world = createWorld({ at });
  const relays = connectRelaysInProcess(world);
  // The windows that openWindow makes share this area, and through it a code that one of them
  // links or drops.
  const session = createMemoryArea();
  const granted = async () => true;
  vi.stubGlobal('fetch', relays.fetch);
  vi.stubGlobal('chrome', { storage: { session }, permissions: { contains: granted, request: granted } });
  const health = { set: vi.fn() };
  const openWindow = () => createIbkrAccounts({ session, health, isOpen: () => true, changed });
  const code = () => relays.state.running.get(8765)!.code;
  return {
    accounts: openWindow(),
    openWindow,
    session,
    stored: () => session.get(),
    health,
    code,
    fault: world.faults,
    hand: world.relayBrokers.ibkr,
    wait: (ms: number) => vi.advanceTimersByTimeAsync(ms),
  };
}

test('a relay is linked by its code, which others get once TWS is connected', async () => {
  const { accounts, stored, health, code, wait } = openAccounts();
  await expect(accounts.connectRelay('  ')).rejects.toThrow('Colle le code affiché');
  expect(accounts.status().notice).toContain('Colle le code affiché');
  await expect(accounts.connectRelay('wrong')).rejects.toThrow(
    'Code du relais IBKR refusé. Relie le relais en cours.',
  );
  expect([accounts.status().code, await stored()]).toEqual(['', {}]);

  const snapshot = await accounts.connectRelay(` ${code()} `);
  expect(snapshot.accounts).toEqual(['DU4100112', 'DU4100113']);
  // Lets work that is already due finish, such as storing the code, without moving the clock.
  await wait(0);
  expect(await stored()).toEqual({ ibkrRelaySession: code() });
  expect(health.set).toHaveBeenLastCalledWith('ibkr', 'stable', '2 compte(s) confirmé(s).');
});

test('without TWS the link waits, then keeps the code and goes on asking', async () => {
  const { accounts, stored, code, fault, wait } = openAccounts();
  fault.set({ relays: { twsClosed: true } });
  // The catch is attached before time moves: the link fails during the wait, and a rejection
  // without a handler would fail the run.
  const linked = accounts.connectRelay(code()).catch((error: Error) => error.message);
  await wait(16_000);
  expect(await linked).toContain('Relais lancé, mais TWS n’est pas connecté.');
  // The code is held, which lets the polls go on, but it isn't stored for other windows before TWS
  // is connected.
  expect([accounts.status().code, await stored()]).toEqual([code(), {}]);
  fault.set({ relays: { twsClosed: false } });
  await wait(2000);
  expect(accounts.snapshot()?.connected).toBe(true);
});

test('the accounts stay listed, as offline, while the same relay is linked again', async () => {
  const { accounts, code, fault, wait } = openAccounts();
  await accounts.connectRelay(code());
  const same = code();
  fault.set({ relays: { down: true } });
  // Not awaited, as with the relay down the link is still trying while the test looks.
  void accounts.connectRelay(same, { automatic: true }).catch(() => {});
  await wait(1000);
  expect(accounts.summary()).toMatchObject({ accounts: ['DU4100112', 'DU4100113'], connected: false });
  expect(accounts.canTrade('DU4100112')).toBe(false);
});

test('an account that TWS leaves out is unread: its position stays, and decides nothing', async () => {
  const { accounts, code, fault, wait, hand } = openAccounts();
  const id = 'DU4100112';
  hand.place(id);
  await accounts.connectRelay(code());
  const held = () => accounts.snapshot()?.positions?.filter(row => row.account === id).length;
  // Two ways of not being listed: TWS answers without the account, then TWS is closed altogether.
  // In both, the last known position row has to survive.
  for (const relays of [{ unlisted: true }, { unlisted: false, twsClosed: true }]) {
    fault.set({ relays });
    await wait(6000);
    expect([accounts.summary().accounts, held()]).toEqual([[id, 'DU4100113'], 1]);
    expect([accounts.canTrade(id), accounts.isUnread(id), accounts.isReadSince(0, id)]).toEqual([
      false,
      true,
      false,
    ]);
    // tradePositions is undefined and not 0: the kept row must not be counted, nor the account
    // taken for flat.
    const { available, tradePositions } = ibkrRiskMetrics(accounts.snapshot(), id, undefined);
    expect([available, tradePositions]).toEqual([false, undefined]);
  }
  // Another mode has other accounts.
  fault.set({ relays: { twsClosed: false }, now: 'switchMode' });
  // On a change of mode withAwayAccounts returns the new snapshot as it is, so the kept row goes
  // with the old accounts.
  await wait(6000);
  expect([accounts.summary().accounts, held()]).toEqual([['U4100112'], 0]);
});

test('a contract keeps its name while TWS is closed: an exit can be asked for', () => {
  const named = { month: '202603', contracts: { mnq: { conId: 7 } as IbkrContractRow } };
  const before: IbkrRelaySnapshot = { connected: true, mode: 'paper', accounts: ['DU1'], ...named };
  // Month and contracts are left out here, not set to undefined: in the spread over the earlier
  // snapshot an undefined key would overwrite the known names.
  const closed: IbkrRelaySnapshot = { connected: false, mode: 'paper', accounts: [] };
  expect(withAwayAccounts(closed, before)).toMatchObject({ accounts: ['DU1'], ...named });
  expect(withAwayAccounts({ ...closed, mode: 'live' }, before).accounts).toEqual([]);
});

// The callback watches an account from within the report of a change, which may begin a new run of
// polls while the older one is still finishing. If that one then cancelled the new run's timer,
// reading would stop; going offline and back twice would show it.
test('the polls go on when the chart leaves an account that TWS no longer lists', async () => {
  const { accounts, code, fault, wait } = openAccounts(() =>
    accounts.watchAccount(accounts.summary().accounts[0], 'MNQH6'),
  );
  await accounts.connectRelay(code());
  for (const twsClosed of [true, false, true, false]) {
    fault.set({ relays: { twsClosed } });
    await wait(10_000);
    expect(accounts.summary().connected).toBe(!twsClosed);
  }
});

test('a position keeps its age when the relay gets a new code, not when TWS changes its mode', async () => {
  const { accounts, code, fault, wait, hand } = openAccounts();
  hand.place('DU4100112');
  const { positions } = await accounts.connectRelay(code());
  const since = () => accounts.positionTime('DU4100112', positions![0].conId);
  const first = since();
  expect(first).toBeDefined();
  // Twenty seconds pass so that a start time taken anew after the recode would differ from the
  // first.
  await wait(20_000);
  fault.set({ now: 'recode' });
  await wait(2000);
  await accounts.connectRelay(code());
  expect(since()).toBe(first);
  fault.set({ now: 'switchMode' });
  await wait(3000);
  expect(since()).toBeUndefined();
});

// The code itself is right; the link fails because the simulated relay runs in paper mode and the
// profile asks for live.
test('a relay for another mode is not adopted', async () => {
  const { accounts, code } = openAccounts();
  const profile = { mode: 'live', orders: false } as const;
  await expect(accounts.connectRelay(code(), { automatic: true, profile })).rejects.toThrow(
    'un autre mode TWS',
  );
  expect(accounts.status().code).toBe('');
});

test('a lost relay is told and found again; a changed code ends the polls; a stop forgets the code', async () => {
  const { accounts, stored, code, fault, wait } = openAccounts();
  await accounts.connectRelay(code());
  // An unreachable relay keeps its code, so it is found again without a new link. A refused code
  // is dropped instead, and the accounts have to be linked anew.
  fault.set({ relays: { down: true } });
  await wait(2000);
  expect(accounts.status()).toMatchObject({ online: false, notice: expect.stringContaining('injoignable') });
  fault.set({ relays: { down: false } });
  await wait(2000);
  expect(accounts.status()).toMatchObject({ online: true, notice: undefined });

  fault.set({ now: 'recode' });
  await wait(2000);
  expect(accounts.status()).toMatchObject({ online: false, code: '' });

  await accounts.connectRelay(code());
  expect(await accounts.stopRelay('')).toBe(true);
  expect([accounts.status().code, await stored()]).toEqual(['', {}]);
});

test('a relay that one window links or stops is so in the others, which miss nothing by it', async () => {
  const { accounts, openWindow, code, fault, wait } = openAccounts();
  const other = openWindow();
  const isLinked = () => [accounts, other].map(window => window.status().code === code());
  await accounts.connectRelay(code());
  await wait(100);
  expect(isLinked()).toEqual([true, true]);
  fault.set({ now: 'recode' });
  await wait(2000);
  expect(isLinked()).toEqual([false, false]);
  await other.connectRelay(code());
  await wait(100);
  expect(isLinked()).toEqual([true, true]);
  expect(await accounts.stopRelay('')).toBe(true);
  await wait(100);
  expect([other.status(), other.snapshot()]).toEqual([
    expect.objectContaining({ code: '', notice: 'Relais IBKR déconnecté.' }),
    undefined,
  ]);
});

test('a relay that gets another code while an order runs is linked as soon as that is over', async () => {
  const { accounts, openWindow, code, fault, wait } = openAccounts();
  const other = openWindow();
  await accounts.connectRelay(code());
  await wait(100);
  let isWorking = true;
  // Stands in for a running order in the second window, which must not change its relay before
  // isWorking turns false.
  other.setTrader({ isWorking: () => isWorking, ticket: () => ({}) });
  fault.set({ now: 'recode' });
  await accounts.connectRelay(code());
  // The old code is refused meanwhile.
  await wait(5000);
  expect(other.status().code).toBe('');
  isWorking = false;
  await wait(1000);
  expect(other.summary()).toMatchObject({ connected: true });
});

const trading: IbkrRelaySnapshot = {
  connected: true,
  accounts: ['DU1'],
  relayVersion: '2.20.573',
  ordersEnabled: true,
  positionsReady: true,
  ordersReady: true,
  positions: [],
  orders: [],
};
const order = {
  id: 1,
  account: 'DU1',
  conId: 1,
  symbol: 'x',
  side: 'BUY',
  type: 'LMT',
  quantity: 1,
} as const;

// The short position belongs to DU2, which the snapshot doesn't list, and still holds the update
// back. A refused order doesn't, as it no longer works. A read-only relay is ready even with its
// positions unread.
test.each<[string, Partial<IbkrRelaySnapshot>, string | undefined]>([
  ['current', { relayVersion: '2.20.574' }, undefined],
  ['newer', { relayVersion: '2.21.0' }, undefined],
  ['flat', {}, 'ready'],
  ['not yet read', { ordersReady: false }, 'sync'],
  ['in a position', { positions: [{ account: 'DU2', conId: 1, symbol: 'x', quantity: -1 }] }, 'busy'],
  ['with a working order', { orders: [{ ...order, status: 'Submitted' }] }, 'busy'],
  ['with refused orders', { orders: [{ ...order, status: 'Erreur IBKR 201' }] }, 'ready'],
  ['read-only', { ordersEnabled: false, positionsReady: false }, 'ready'],
])('a relay that is %s: %o', (_, change, state) => {
  expect(ibkrRelayUpgradePlan({ ...trading, ...change })?.state).toBe(state);
});

test('no relay is restarted under an open position, and none twice at once', async () => {
  const { session, stored } = openAccounts();
  await session.set({ ibkrRelaySession: 'old' });
  // The last poll shows a flat account and a new read a working order: the update has to go by the
  // new read.
  let snapshot: IbkrRelaySnapshot = { ...trading, orders: [{ ...order, status: 'Submitted' }] };
  const message = vi.fn(async () => ({
    ok: true,
    provider: 'ibkr',
    port: 8765,
    code: 'new-code-of-the-relay',
  }));
  let isBusy = false;
  const { update, observe } = createIbkrRelayUpdater({
    session,
    message,
    isBusy: () => isBusy,
    // The last poll knew of nothing.
    snapshot: () => trading,
    read: async () => snapshot,
    changed() {},
  });
  await expect(update('old')).rejects.toThrow('quand les positions seront à plat');
  snapshot = trading;
  isBusy = true;
  await expect(update('old')).rejects.toThrow('les ordres terminés');
  expect(message).not.toHaveBeenCalled();

  isBusy = false;
  await Promise.all([update('old'), update('old')]);
  expect(message).toHaveBeenCalledOnce();
  expect(await stored()).toEqual({ ibkrRelaySession: 'new-code-of-the-relay' });
  await expect(update('new-code-of-the-relay')).rejects.toThrow('Vérification de la version');

  // Eight seconds later the relay is still the old one.
  const look = () => observe(trading, 'new-code-of-the-relay', true);
  // The first look falls within the wait after the update above, so the count stays at 1. Each
  // pass then lets a little more than eight seconds go by, after which the same old version brings
  // one more restart.
  for (const updates of [1, 2, 3]) {
    look();
    await vi.advanceTimersByTimeAsync(0);
    expect([message.mock.calls.length, look()?.state]).toEqual([updates, 'retry']);
    await vi.advanceTimersByTimeAsync(8001);
  }
});

test('a relay that has just been updated isn’t restarted again while this window still holds its old code', async () => {
  const { session } = openAccounts();
  const message = vi.fn(async () => {
    await new Promise(resolve => setTimeout(resolve, 500));
    return { ok: true, provider: 'ibkr', port: 8765, code: 'new-code-of-the-relay' };
  });
  const { observe } = createIbkrRelayUpdater({
    session,
    message,
    isBusy: () => false,
    snapshot: () => trading,
    read: async () => trading,
    // A report of a change looks again at once, still with the old code, so observe can be called
    // from within its own update. A restart for every such call would never end.
    changed: () => void look(),
  });
  const look = () => observe(trading, 'old', true);
  look();
  // The three seconds outlast the 500 ms restart but not the eight seconds after which another try
  // would be due.
  await vi.advanceTimersByTimeAsync(3000);
  expect([message.mock.calls.length, look()?.state]).toEqual([1, 'retry']);
});
