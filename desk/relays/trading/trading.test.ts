/*
 * Drives the relays in process and checks trading rules from the request through to the book.
 * `open` makes a new world for each test, but they all share one tape, which is straightened
 * first, so the tests must run one after another. `ask` sends a bare request with the running
 * relay's code, and `send` fills in the usual fields of an order. The tests then move the price
 * and compare what the relay tells with what the broker holds.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { IbkrRelaySnapshot } from '../../../src/brokers/ibkr/snapshot';
import { SteeredTape } from '../../broker/steered-tape';
import { createWorld } from '../../world';
import { connectRelaysInProcess } from '../in-process';

const tape = new SteeredTape();
const account = 'DU4100112';

function open() {
  tape.straighten();
  const world = createWorld({ at: '2026-03-06T10:00', tape });
  const relays = connectRelaysInProcess(world);
  async function ask(port: number, path: string, body?: object) {
    const headers = { Authorization: `Bearer ${relays.state.running.get(port)!.code}` };
    const answer = await relays.fetch(`http://relay:${port}${path}`, { headers, body: JSON.stringify(body) });
    // The body is spread after the HTTP status, so a `status` field inside the body would replace
    // it.
    return { status: answer.status, ...(await answer.json()) };
  }
  const read = (): Promise<Required<IbkrRelaySnapshot>> =>
    ask(8765, `/ibkr-account?month=202603&account=${account}`);
  async function send(body: object) {
    // Each order reads the snapshot first because it needs the current contract id and revision.
    // The given body is spread last, which lets a test send a stale revision or repeat a ticket.
    const { contracts, revisions } = await read();
    const usual = {
      side: 'BUY',
      type: 'MKT',
      quantity: 1,
      exchange: 'CME',
      confirm: true,
      ticket: randomUUID(),
    };
    return ask(8765, '/ibkr-order', {
      account,
      conId: contracts.MNQ.conId,
      revision: revisions[account],
      ...usual,
      ...body,
    });
  }
  return { ...world, ...world.relayBrokers, ask, read, send, price: world.broker.hold() };
}

test('the exits of an IBKR bracket keep their ids through the fill, and end each other', async () => {
  const { send, read, price, broker, ibkr } = open();
  await send({ action: 'preview', ticket: 'p' });
  // Two lots of one contract: targets 10 and 20 points above the price, and the same stop 30
  // below.
  const entryBrackets = [10, 20].map(far => ({ quantity: 1, target: price + far, stop: price - 30 }));
  const entry = { type: 'LMT', price: price - 5, quantity: 2, entryBracket: true, entryBrackets };
  const { brackets } = await send({ action: 'bracket', previewTicket: 'p', ...entry });
  // The second id of a bracket is its target, moved here from 10 to 8 points above the price.
  await send({ action: 'modify', id: brackets[0][1], previous: price + 10, price: price + 8 });
  // The fall of 5 reaches the entry limit. The rise of 13 ends at price + 8, just enough for the
  // moved target but short of the one at 20.
  broker.moveBy(-5);
  broker.moveBy(13);
  const { orders, protectedPositions } = await read();
  const statuses = brackets.flat().map((id: number) => orders.find(order => order.id === id)!.status);
  // Flattened, each bracket reads entry, target, stop. The first lot's target filled and ended its
  // stop; the second lot's exits still work.
  expect(statuses).toEqual(['Filled', 'Filled', 'Cancelled', 'Filled', 'Submitted', 'PreSubmitted']);
  expect(protectedPositions).toMatchObject([{ quantity: 1, target: price + 20, stop: price - 30 }]);
  expect(ibkr.quantity(account)).toBe(1);
});

test('the IBKR relay takes a ticket once, and neither a stale revision nor a close that would open', async () => {
  const { send, ibkr } = open();
  const first = await send({ action: 'direct', ticket: 'one' });
  // The second call builds its body from a fresh snapshot, yet gets the first answer, because the
  // ticket is looked up before the action runs.
  expect(await send({ action: 'direct', ticket: 'one' })).toEqual(first);
  expect((await send({ action: 'direct', revision: 1 })).status).toBe(409);
  // Only one contract is held, so selling two would leave a short position.
  expect((await send({ action: 'direct', side: 'SELL', quantity: 2, reduceOnly: true })).status).toBe(409);
  expect(ibkr.quantity(account)).toBe(1);
});

test('a protected add shifts the exits with the average', async () => {
  const { send, read, price, broker } = open();
  await send({ action: 'direct' });
  const levels = { positionQuantity: 1, target: price + 40, stop: price - 20 };
  await send({ action: 'protect', ...levels });
  broker.moveBy(10);
  expect((await send({ action: 'add-protected', rebase: true, ...levels })).ids).toHaveLength(3);
  // Adding one contract 10 points higher raises the average by 5, so the target goes from 40 to 45
  // and the stop from -20 to -15. It is polled because the shift need not show in the first read.
  await expect
    .poll(async () => (await read()).protectedPositions)
    .toMatchObject([{ quantity: 2, target: price + 45, stop: price - 15 }]);
});

test('a Rithmic flat that is lost does nothing, one whose answer is spoiled is carried out', async () => {
  const { ask, faults, rithmic } = open();
  // Each call has a new ticket, so the second flat is a new request and not a repeat that the
  // guard would answer from memory.
  const send = (action: string, body = {}) =>
    ask(8767, `/rithmic-${action}`, {
      account: 'RT-2202',
      symbol: 'MNQH26',
      ticket: randomUUID().replaceAll('-', ''),
      ...body,
    });
  await send('order', { side: 'SELL', type: 'MARKET', quantity: 2, stopTicks: 40 });
  // The first rule is used up by one flat, which fails before reaching the book; the next flat
  // falls to the second rule, which carries it out and then spoils the answer.
  faults.set({
    answers: [
      { path: '/rithmic-flat', status: 500, times: 1 },
      { answer: 'uncertain', done: true },
    ],
  });
  await send('flat');
  // The short of 2 and its stop are untouched after the lost request.
  expect([rithmic.quantity('RT-2202'), rithmic.openOrders('RT-2202').length]).toEqual([-2, 1]);
  expect(await send('flat')).toMatchObject({ status: 502, uncertain: true });
  // Despite the 502 the position is closed and its stop is gone.
  expect([rithmic.quantity('RT-2202'), rithmic.openOrders('RT-2202').length]).toEqual([0, 0]);
});
