import { expect, test, vi } from 'vitest';
import type { LiveMarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import accounts from '../accounts/dom.html?raw';
import { refused } from '../action-result';
import dialogs from './dom.html?raw';
import { createGroupDialog } from './group-dialog';
import { createGroups } from './groups';
import type { GroupBroker, GroupOrder } from './types';

const keys = ['1', '2'];
const market: GroupOrder = { side: 'buy', type: 'market', quantity: 2 };
const limit: GroupOrder = { ...market, type: 'limit', limit: 21_700 };

/** An armed group whose accounts take their time, and hold what `exit` says. */
function armGroup(exit: GroupBroker['exit'] = async () => undefined) {
  document.body.innerHTML = (accounts + dialogs).replaceAll(/<\/?template[^>]*>/g, '');
  const { context, routes, status, addBroker } = createGroups({
    embedded: false,
    sessionArea: createMemoryArea(),
    chartAccount: () => '1',
    market: () => state,
    contracts: () => [],
    isReplay: () => false,
    visualBracket: () => false,
    changed() {},
  });
  const state = { contract: { id: 'MNQ' }, feedReady: true } as unknown as LiveMarketState;
  const prepareGroup = vi.fn(() => new Promise<never>(() => {}));
  addBroker({
    broker: 'zirivez',
    accounts: () => keys.map(key => ({ key, label: key, available: true })),
    connection: () => 'token',
    exit,
    prepareGroup,
    manage: () => new Promise(() => {}),
    chartRow: () => undefined,
  });
  const ratios = new Map(keys.map(key => [key, 100]));
  context.state.arm({ keys, leader: '1', ratios, connections: { zirivez: 'token' } });
  return { context, routes, prepareGroup, line: () => status.message().text };
}

test.each<[string, GroupOrder, GroupOrder, boolean]>([
  ['the same Market order', market, market, false],
  ['a larger Market order', market, { ...market, quantity: 3 }, true],
  ['a Market order the other way', market, { ...market, side: 'sell' }, true],
  ['a Market order with its stop', market, { ...market, requireOco: true }, true],
  ['the same limit order', limit, limit, true],
])('while a group’s order is on its way, %s never leaves', async (_, first, second, isTold) => {
  const { routes, prepareGroup, line } = armGroup();
  void routes.placeGroupedOrder(first);
  await vi.waitFor(() => expect(prepareGroup).toHaveBeenCalled());
  const before = line();
  await routes.placeGroupedOrder(second);
  expect(prepareGroup).toHaveBeenCalledTimes(1);
  expect([$('risk-order-block') !== null, line() !== before]).toEqual([isTold, isTold]);
});

test('a Market order is told of when the one before it has been called back', async () => {
  const { routes, prepareGroup, line } = armGroup();
  void routes.placeGroupedOrder(market);
  await vi.waitFor(() => expect(prepareGroup).toHaveBeenCalled());
  void routes.manageChartGroup('flatten');
  await routes.placeGroupedOrder(market);
  expect(line()).toContain('Cet ordre n’a pas été envoyé');
});

test('the second click still takes contracts off an account', async () => {
  let isLong = false;
  const left = vi.fn(async () => refused('Déjà fermé.'));
  const { routes, prepareGroup, line } = armGroup(async ({ key }) =>
    isLong && key === '2' ? left : undefined,
  );
  void routes.placeGroupedOrder({ ...market, side: 'sell' });
  await vi.waitFor(() => expect(prepareGroup).toHaveBeenCalled());
  isLong = true;
  await routes.placeGroupedOrder({ ...market, side: 'sell' });
  expect(left).toHaveBeenCalledTimes(1);
  expect(line()).toContain('Déjà fermé.');
});

test.each<[string, object, number]>([
  ['is taken at the first click where none was stored', {}, 1],
  ['overwrites another window’s only at the second click', { 2: 200 }, 2],
])('the change of an armed group’s ratio %s', (_, stored, clicks) => {
  const [arm, saveRatios] = [vi.fn(), vi.fn()];
  const dialog = createGroupDialog(armGroup().context, {
    arm,
    saveRatios,
    leave() {},
    openRisk() {},
    changed: () => dialog.draw(),
  });
  $('ibkr-multi')!.click();
  dialog.adoptRatios(stored);
  const ratio = document.querySelector<HTMLInputElement>('[data-key="2"]')!;
  ratio.value = '0.5';
  ratio.dispatchEvent(new Event('input'));
  for (let click = 1; click <= clicks; click++) {
    expect(arm).not.toHaveBeenCalled();
    $('ibkr-multi-apply')!.click();
  }
  expect(arm.mock.lastCall?.[0].ratios.get('2')).toBe(50);
  expect(saveRatios).toHaveBeenCalledWith({ 2: 50 });
});
