/*
 * Plays the end of a session while an exit or an order is on its way, and checks what leaves with
 * the next session, what is refused and what rings. Each test starts with `open`, whose hook takes
 * the page's token away and brings a new one after `renewal` ms; ending all tokens sets it off.
 * The broker's quantity then shows whether a write got through, and how often, while the alarms
 * show what the trader heard.
 */
import { afterEach, expect, test } from 'vitest';
import { first, made, openTrading, openWindow, pass, type Trading } from '../trading.fixture';

let t: Trading;
afterEach(() => t.end());

/** A window whose session is back so many ms after VevozudU has ended it. */
async function open(renewal = 1500, overrides: Parameters<typeof openTrading>[1] = {}): Promise<void> {
  t = await openTrading(undefined, {
    ...overrides,
    rejectSession(token) {
      // Another window's token, or one that is already gone from the page, mustn't sign this page
      // out or start a second renewal.
      if (token !== t.page.token) return;
      t.page.token = undefined;
      t.controllers.sync();
      setTimeout(() => {
        t.page.token = t.world.tokens.issue('demo');
        t.controllers.sync();
      }, renewal);
    },
  });
}
const closes = () => t.writes('/Position/closeContract').filter(({ reply }) => reply).length;
const texts = () => t.warnings().map(({ text }) => text);

test('a close that the end of the session has cut off leaves once with the next one, without a ring', async () => {
  await open();
  await t.enter({ tp: 40, sl: 40 });
  t.world.tokens.endAll();
  const { outcome } = await t.close();
  expect([outcome, t.broker.quantity(first), t.broker.openOrders(first)]).toEqual(['accepted', 0, []]);
  await pass(15_000);
  expect([closes(), t.page.alarms]).toEqual([1, []]);
});

test('a part of the position leaves once, too', async () => {
  await open();
  await t.enter({ quantity: 3 });
  t.world.tokens.endAll();
  await t.enter({ side: 'sell', quantity: 1 });
  await pass(15_000);
  expect(t.broker.quantity(first)).toBe(2);
});

test('a close rings as not closed while no session comes, and doesn’t leave later than 10 s after its click', async () => {
  await open(12_000);
  await t.enter();
  t.world.tokens.endAll();
  const closing = t.close();
  await pass(5000);
  expect(t.page.alarms).toEqual([
    expect.stringContaining('La session VevozudU a pris fin avant la fermeture'),
  ]);
  expect((await closing).outcome).toBe('refused');
  // The session takes 12 s to come back, longer than the 10 s that a close may wait, so nothing is
  // written and Long 1 stays.
  await pass(6000);
  expect([closes(), t.broker.quantity(first)]).toEqual([0, 1]);
  expect(texts()).toEqual([expect.stringContaining('Long 1 TOUJOURS OUVERTE')]);
});

test('a close gives way to what another window was asked for meanwhile, and rings', async () => {
  await open(3000);
  const other = await openWindow(t);
  await t.enter({ quantity: 2 });
  t.world.tokens.endAll();
  // Ending all tokens has hit this window as well. It gets a new one at once, so that it can sell
  // 1 while the first window still waits out its 3 s.
  other.page.token = t.world.tokens.issue('demo');
  other.controllers.sync();
  const closing = t.close();
  await pass(1000);
  await other.enter({ side: 'sell', quantity: 1 });
  await closing;
  await pass(5000);
  // Long 2 less the 1 sold in the other window. Had the waiting close left after all, this would
  // be 0.
  expect(t.broker.quantity(first)).toBe(1);
});

test('nothing but an exit is repeated, and the trader is told', async () => {
  await open();
  await t.enter({ type: 'limit', limit: 19_990 });
  const [seen] = t.view().orders!;
  const told = /^La session VevozudU a pris fin : demande non exécutée/;
  const attempts = [
    () => t.chart().place(made(t.draft())),
    () => t.chart().send(made(t.chart().prepareAction('modify', seen, 19_980))),
  ];
  for (const attempt of attempts) {
    t.world.tokens.endAll();
    const { outcome, text } = await t.finish(attempt());
    expect([outcome, text]).toEqual(['refused', expect.stringMatching(told)]);
    // The 12 s outlast the renewal of 1.5 s, so the next attempt starts signed in, and a late
    // repeat would show in the last check as a position or as a limit of 19,980.
    await pass(12_000);
  }
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toMatchObject([0, [{ limit: 19_990 }]]);
});

test('inside a VevozudU page not even a close is repeated: one permit, one write', async () => {
  await open(500, { authorizeWrite() {} });
  t.broker.place(first);
  await pass(4000);
  t.world.tokens.endAll();
  expect((await t.close()).outcome).toBe('refused');
  await pass(12_000);
  expect(t.broker.quantity(first)).toBe(1);
});

test('a local stop that is touched as the session ends rings once, however long that lasts', async () => {
  await open(8000);
  await t.enter();
  await t.arm('SL1', 19_994);
  t.world.tokens.endAll();
  // The long's stop is at 19,994, so the price is 4 points past it while the page has no session
  // for 8 s.
  t.broker.moveTo(19_990);
  await pass(15_000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([
    0,
    [expect.stringContaining('SL local touché')],
  ]);
});
