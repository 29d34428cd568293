/*
 * Plays trades through a simulated relay and checks when an order that outlives its position
 * raises an alarm. Each case opens a window, steers the price or the book, lets fake time pass for
 * the reads, then compares position, alarms and warnings.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { id, openRithmic, wait } from './rithmic.fixture';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['fills', true],
  ['fills while the history can’t be read', true],
  ['is cancelled ahead of a new entry', false],
])(
  'an order that its position has left behind is told when it opens another: it %s',
  async (what, isTold) => {
    const { core, order, alarm, rithmic, broker, faults } = await openRithmic();
    await order();
    const left = rithmic.place(id, { kind: 'limit', limit: broker.price() - 5 });
    await wait(2500);
    rithmic.place(id, { side: 'sell' });
    await wait(30_000);
    expect(rithmic.quantity(id)).toBe(0);
    if (what.includes('history')) faults.answers = [{ path: '/rithmic-order-history', answer: 'silence' }];
    // The buy limit lies 5 below the price, so a fall of 6 fills it and opens a position unasked.
    if (isTold) broker.moveBy(-6);
    else {
      rithmic.book.cancel(id, left.id);
      void order();
    }
    await wait(5000);
    expect(rithmic.quantity(id)).toBe(1);
    expect(alarm.mock.calls.flat().filter(text => text.includes('un ordre resté'))).toHaveLength(
      isTold ? 1 : 0,
    );
    const lines = core.dangers.warnings();
    expect(lines).toHaveLength(isTold ? 1 : 0);
    for (const { run } of lines.flatMap(({ actions }) => actions)) run();
    await wait(5000);
    expect(core.dangers.warnings()).toEqual([]);
  },
);

test('what has ended a position isn’t taken for what opens the next', async () => {
  const { order, alarm, rithmic, broker } = await openRithmic();
  await order({ side: 'SELL', stopTicks: 20 });
  await wait(2500);
  // Twenty ticks of 0.25 put the stop 5 points above the entry: a rise of 6 buys the short back.
  broker.moveBy(6);
  await wait(2500);
  await order();
  await wait(5000);
  expect([rithmic.quantity(id), alarm.mock.calls]).toEqual([1, []]);
});
