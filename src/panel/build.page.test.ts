/*
 * Runs the real wires of trading through `build` on a panel that has hardly any parts, and checks
 * what follows when the part they rest on is missing. One test looks at the warning the trader
 * sees, the other at the names of the failures and at a mode in which the wires must stay quiet.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { wireExecutions } from './brokers/wire-executions';
import { wireIbkrTrading } from './brokers/wire-ibkr-trading';
import { wireRelayVenues } from './brokers/wire-relay-venues';
import { wireRithmicTrading } from './brokers/wire-rithmic-trading';
import { build, type Wires } from './build';
import { createFailedParts } from './failed-parts';
import { wireIdeas } from './ideas/wire-ideas';
import type { Panel } from './panel';
import { createTicks } from './ticks';
import { wireRestart } from './trading/wire-restart';

/**
 * The keys are the names handed to the failure callback, and the second test expects them in this
 * order.
 */
const hangOnTrading: Wires = {
  restart: wireRestart,
  'relay venues': wireRelayVenues,
  'IBKR trading': wireIbkrTrading,
  'Rithmic trading': wireRithmicTrading,
  executions: wireExecutions,
  ideas: wireIdeas,
};

const record = vi.fn();
/**
 * Only what these tests touch is filled in; the cast hides that `trading` and the other parts are
 * absent.
 */
function openPanel(mode: object = { showProviderLogins: true }): Panel {
  return { mode, ticks: createTicks(), alertLog: { recordDanger: record } } as unknown as Panel;
}
const box = () => document.querySelector<HTMLElement>('#zirivez-warnings')!;

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.innerHTML = '<div id="zirivez-warnings" hidden></div>';
});
afterEach(() => vi.restoreAllMocks());

test('when a part of trading throws, one line says that nothing is sent or watched, and it rings', async () => {
  const panel = openPanel();
  const later = vi.fn();
  const failing = () => {
    throw new Error('No such element');
  };
  // `trading` throws, so the six wires after it fail too. Seven failures must still give one
  // paragraph and one recorded danger, and `later` shows that building goes on.
  await build(panel, { trading: failing, ...hangOnTrading, later }, createFailedParts(panel));
  expect(later).toHaveBeenCalled();
  expect(box().querySelectorAll('p')).toHaveLength(1);
  expect([box().hidden, box().textContent]).toEqual([
    false,
    expect.stringMatching(/^Les ordres et les limites n’ont pas démarré : .* Recharge la page\./),
  ]);
  expect(record).toHaveBeenCalledOnce();
});

test('a wire that comes before the parts that it needs fails with their name, and is silent where it has none', async () => {
  const failed = vi.fn();
  await build(openPanel(), hangOnTrading, failed);
  expect(failed.mock.calls.flat()).toEqual(Object.keys(hangOnTrading));
  expect(() => wireIbkrTrading(openPanel())).toThrow('Missing part: trading.');
  // Without this, the six calls from above would break the last expectation. The detached mode has
  // no `showProviderLogins`, so the relay wires return before they ask for a part.
  failed.mockClear();
  await build(openPanel({ detached: 'bougies' }), hangOnTrading, failed);
  expect(failed).not.toHaveBeenCalled();
});
