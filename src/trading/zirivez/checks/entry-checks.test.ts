/*
 * Sends entries, turns and exits through the trading fixture and checks which ones the account's
 * limits or a late check hold back. Each test opens its own session into the shared `t`, sets the
 * risk rules, and compares the outcomes with what the fixture's broker then holds.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { first, made, openTrading, pass } from '../trading.fixture';

let t: Awaited<ReturnType<typeof openTrading>>;
afterEach(() => t.end());

test('what the cap on contracts would hold back is refused before the question, an exit never', async () => {
  t = await openTrading();
  await t.setRisk({ contracts: 2 });
  const refusal = (order: Parameters<typeof t.draft>[0]) =>
    t.chart().refuseOverCap(made(t.draft(order)))?.error;
  expect(refusal({ quantity: 3 })).toContain('Maximum de 2 contrat(s)');
  expect(refusal({ quantity: 2 })).toBeUndefined();
  await t.enter({ quantity: 2 });
  await pass(5000);
  // The 2 contracts held and 1 more make 3, over the cap of 2. Each refusal opens a dialog, so
  // this is the second after the draft of 3.
  expect([refusal({}), t.page.blocks.length]).toEqual([expect.stringContaining('à 3 contrats'), 2]);
  for (const order of [
    {},
    { type: 'limit', limit: 20_010 },
    { quantity: 2, type: 'stop-market', stop: 19_990 },
  ])
    expect(refusal({ side: 'sell', ...order })).toBeUndefined();

  // With slow lists and lost events the view still shows the closed position. Counted, its 2
  // contracts and the 2 drafted would make 4, but refuseOverCap stays silent shortly after an
  // exit.
  t.faults.set({ broker: { listLag: 4000, loseEvents: true } });
  await t.close();
  expect(t.view().position).toBeDefined();
  expect(refusal({ quantity: 2 })).toBeUndefined();
});

test('turning a position counts as a trade of the day, closing it doesn’t', async () => {
  t = await openTrading();
  await t.setRisk({ dailyTrades: 2 });
  const turn = () => t.finish(t.chart().send(made(t.chart().prepareContractAction('reverse'))));
  await t.enter();
  await pass(5000);
  expect((await turn()).outcome).toBe('accepted');
  await pass(5000);
  // The entry was trade 1 and the first turn trade 2, so this turn is refused and the short
  // contract stays.
  expect([(await turn()).outcome, t.broker.quantity(first)]).toEqual(['refused', -1]);
  await t.close();
  await pass(16_000);
  expect([(await t.enter()).outcome, t.broker.quantity(first)]).toEqual(['refused', 0]);
});

test('an entry whose check a sleep has held up doesn’t leave on waking', async () => {
  t = await openTrading();
  await t.setRisk({ contracts: 5 });
  // The slow reply keeps the check open while the clock jumps ten minutes ahead.
  t.faults.set({ answers: [{ path: '/Position/searchOpen', delay: 2000 }] });
  const entering = t.finish(t.chart().place(made(t.draft())));
  await pass(1000);
  // The timers have stood still, the time of day hasn't.
  vi.setSystemTime(Date.now() + 600_000);
  expect(await entering).toMatchObject({
    outcome: 'refused',
    text: expect.stringContaining('trop lentement'),
  });
  expect(t.broker.quantity(first)).toBe(0);
});
