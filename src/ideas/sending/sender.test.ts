import { expect, test } from 'vitest';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../trading/action-result';
import type { TradeIdeaScope } from '../accounts/types';
import { accountOf, long, scopeOf } from '../model/ideas.fixture';
import { createIdeaSender, type IdeaSending } from './sender';

/** A broker that takes a moment, during which the account becomes `meanwhile`. */
function desk(answer: () => ActionResult, meanwhile: Partial<TradeIdeaScope> = {}) {
  const scope = scopeOf();
  const orders: unknown[] = [];
  let current = scope;
  const sender = createIdeaSender({
    accounts: {
      tradeIdeaOrderScope: () => current,
      readPositionSizingAccounts: () => [accountOf(current)],
      async sendBracket(_, order, still) {
        current = await { ...scope, ...meanwhile };
        const isWanted = still();
        current = scope;
        if (!isWanted) return unsent('Retiré.');
        orders.push(order);
        return answer();
      },
    },
    review: async () => false,
    entryPolicyFor: () => undefined,
    changed() {},
  });
  const still = () => !sender.account().accounts[0].error;
  const send = (more?: Partial<IdeaSending>) =>
    sender.send({ scope, idea: { ...long, quantity: 2 }, still, ...more });
  return { send, orders, scope };
}

const ok = () => accepted('Envoyé.');

test.each<[string, () => ActionResult, number]>([
  ['accepted', ok, 1],
  ['unknown', () => unknown('?'), 1],
  ['lost', () => JSON.parse('{'), 1],
  ['refused', () => refused('Non.'), 2],
])('an order that is %s leaves again only after a sure refusal', async (_, answer, count) => {
  const { send, orders } = desk(answer);
  await Promise.all([send(), send()]);
  await send();
  expect(orders).toEqual(
    Array(count).fill({ side: 1, entry: 100, stop: 90, target: 120, quantity: 2, type: 'limit' }),
  );
});

test.each<[Partial<TradeIdeaScope>, number]>([
  [{ error: 'Occupé.', errorKind: 'busy' }, 1],
  [{ error: 'Position.', errorKind: 'occupied' }, 0],
  [{ error: 'Limite.', errorKind: 'blocked' }, 0],
  [{ key: 'zirivez:8' }, 0],
])('an account that becomes %j on the way gets %d order', async (meanwhile, count) => {
  const { send, orders } = desk(ok, meanwhile);
  expect((await send()).locked).toBe(count === 1);
  expect(orders).toHaveLength(count);
});

test('nothing leaves after a declined review, on a made-up account or once the price has reached the limit', async () => {
  const { send, orders, scope } = desk(ok);
  expect((await send({ review: { message: '' } })).text).toMatch(/annulé/);
  expect((await send({ scope: { ...scope, simulated: true } })).text).toMatch(/^Simulation/);
  expect((await send({ scope: { ...scope, drawdownConditional: true } })).text).toMatch(/^Drawdown/);
  const onItsWay = send();
  scope.state.last!.price = 100;
  expect(await onItsWay).toEqual({ text: 'Retiré.', locked: false });
  expect(orders).toEqual([]);
});
