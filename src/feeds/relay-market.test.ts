/*
 * Checks how raw relay symbols become listed contracts, and how loading a market ends when the
 * contract is found, is missing or the relay fails. The helper load runs loadRelayMarket on a
 * stubbed context and hands back the mocks with the done promise. Tests await done before they
 * move the fake clock, because the retry timer is set by then.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { externalFeedContracts } from './contracts/relay-contracts';
import { createLiveState } from './market-state';
import { loadRelayMarket, type RelayFeed, type RelayMarketContext } from './relay-market';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const at = (date: string) => Date.parse(`${date}T15:00:00Z`);

test('a relay lists the index futures by their months; the traded one is active', () => {
  // ESZ6 and MNQX6 drop out, and the padded MNQZ6 adds no second entry. NQH7 is active although
  // MNQH7 isn't, because activity is judged per root.
  const rows = ['MNQZ6', 'MNQH7', 'NQH7', 'ESZ6', 'MNQX6', 'MNQZ6 '].map(symbol => ({ symbol }));
  const listed = externalFeedContracts(rows, at('2026-11-20'));
  expect(listed.map(({ id, name, activeContract }) => [id, name, activeContract])).toEqual([
    ['CON.F.US.MNQ.Z26', 'MNQZ6', true],
    ['CON.F.US.MNQ.H27', 'MNQH7', false],
    ['CON.F.US.ENQ.H27', 'NQH7', true],
  ]);
  // A single year digit is read against the given time: in December 2029 the 0 means 2030.
  const [next] = externalFeedContracts([{ symbol: 'NQH0' }], at('2029-12-20'));
  expect(next).toMatchObject({ id: 'CON.F.US.ENQ.H30', name: 'NQH0', tickValue: 5 });
});

function load(relay: Partial<RelayFeed>, preferredContract = 'MNQ') {
  const state = createLiveState('rithmic');
  const context = {
    state: { market: state, preferredContract, contracts: [], favoriteContracts: new Set() },
    status: vi.fn(),
    requestPanel: vi.fn(),
    requestChart: vi.fn(),
    prepare: vi.fn(async () => true),
    heldContract: () => undefined,
    reload: vi.fn(),
  };
  const start = vi.fn();
  // Without connect or knownContract, loading goes straight to contracts. A test's own members win
  // because they are spread last.
  const feed = { contracts: async () => [{ symbol: 'MNQH7' }], start, ...relay };
  const done = loadRelayMarket(context as unknown as RelayMarketContext, feed, state);
  return { ...context, market: state, start, done };
}

test('the chosen contract is prepared before its feed starts; without one the relay is asked again', async () => {
  const found = load({});
  await found.done;
  expect(found.prepare).toHaveBeenCalledWith(found.market, expect.objectContaining({ name: 'MNQH7' }));
  expect(found.start).toHaveBeenCalledWith(found.market);

  const missing = load({}, 'NQ');
  await missing.done;
  expect(missing.status).toHaveBeenCalledWith('Aucune échéance active NQ disponible sur Rithmic.', 'warn');
  vi.advanceTimersByTime(5000);
  expect(missing.reload).toHaveBeenCalledOnce();
});

test('a relay that fails is tried again, unless another market took its place', async () => {
  const fails = { contracts: () => Promise.reject(new Error('hors ligne')) };
  const broken = load(fails);
  await broken.done;
  expect(broken.status).toHaveBeenCalledWith('Marché indisponible · nouvelle tentative en cours', 'warn');
  // The 15 s timer still fires, but it finds another market in the store and skips the reload.
  broken.state.market = createLiveState('zirivez');
  vi.advanceTimersByTime(15_000);
  expect(broken.reload).not.toHaveBeenCalled();
});
