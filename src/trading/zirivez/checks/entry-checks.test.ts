import { afterEach, expect, test } from 'vitest';
import { made, openTrading, pass } from '../trading.fixture';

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
  expect([refusal({}), t.page.blocks.length]).toEqual([expect.stringContaining('à 3 contrats'), 2]);
  for (const order of [
    {},
    { type: 'limit', limit: 20_010 },
    { quantity: 2, type: 'stop-market', stop: 19_990 },
  ])
    expect(refusal({ side: 'sell', ...order })).toBeUndefined();

  t.faults.set({ broker: { listLag: 4000, loseEvents: true } });
  await t.close();
  expect(t.view().position).toBeDefined();
  expect(refusal({ quantity: 2 })).toBeUndefined();
});
