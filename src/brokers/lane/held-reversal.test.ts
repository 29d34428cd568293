/*
 * Puts a reversal through the same four faults at both brokers, on fake timers. Each broker's
 * opener enters 2 contracts and hands back the same handles, so that one test body can set a
 * fault, reverse, and compare what has rung with the urgent lines that stay. A sale at the end
 * takes the old position away, and no such line may remain behind it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FaultChange } from '../../../desk/faults';
import { always, leader, openIbkr } from '../ibkr/ibkr.fixture';
import { manageIbkrAccount } from '../ibkr/orders/manage';
import { id, openRithmic, settled, wait } from '../rithmic/trading/rithmic.fixture';

/** An account that is long 2, and what its trader hears. */
const brokers = {
  async ibkr() {
    const { core, relay, send, target, faults, page } = await openIbkr();
    await settled(send({ quantity: 2 }));
    const reverse = () => manageIbkrAccount(core, 'reverse', target, always);
    const sell = () => relay.place(leader, { side: 'sell', size: 2 });
    return { dangers: core.dangers, faults, reverse, sell, rung: () => page.alarms };
  },
  async rithmic() {
    const { core, rithmic, order, click, faults, alarm } = await openRithmic();
    await order({ quantity: 2 });
    const sell = () => rithmic.place(id, { side: 'sell', size: 2 });
    const rung = () => alarm.mock.calls.flat();
    return { dangers: core.dangers, faults, reverse: () => click('reverse'), sell, rung };
  },
};
const paths = { ibkr: '/ibkr-order:reverse', rithmic: '/rithmic-reverse' };

const sent = expect.stringMatching(/Inversion envoyée, mais .* Regarde dans .* si son ordre y attend encore/);
const refused = expect.stringContaining('Position NON inversée : ');
type Case = [what: string, faulty: (path: string) => FaultChange, told: unknown[]];
/**
 * The first case outlasts both waits of the test, 5 and 30 seconds, with its fill after 60. The
 * last one fills after 3, before the first look at 5, so nothing may have rung.
 */
const cases: Case[] = [
  ['waits at the exchange', () => ({ broker: { fillDelay: 60_000 } }), [sent]],
  ['is rejected behind its answer', path => ({ answers: [{ path, answer: 'rejected' }] }), [sent]],
  ['is refused by the relay', path => ({ answers: [{ path, status: 409 }] }), [refused]],
  ['fills after three seconds', () => ({ broker: { fillDelay: 3000 } }), []],
];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each((['ibkr', 'rithmic'] as const).flatMap(name => cases.map(row => [name, ...row] as const)))(
  'at %s a reversal that %s is told as long as the old position stays open behind it, and rings once',
  async (name, _, faulty, told) => {
    const { dangers, faults, reverse, sell, rung } = await brokers[name]();
    await wait(2000);
    // Set only once the entry has settled, so that the fault strikes the reversal and not the
    // order that opened the position.
    faults.set(faulty(paths[name]));
    // Not awaited: the reversal has to be under way while the waits below let time pass.
    void reverse();
    await wait(5000);
    expect(rung()).toEqual(told);
    await wait(30_000);
    const lines = () => dangers.warnings().flatMap(({ urgent, text }) => (urgent ? text : []));
    expect([rung(), lines()]).toEqual([told, told]);
    faults.clear();
    sell();
    await wait(3000);
    expect(lines()).toEqual([]);
  },
);
