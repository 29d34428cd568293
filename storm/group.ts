import type { StorageArea } from '../src/shell/host';
import { type ActionResult, unsent } from '../src/trading/action-result';
import { placeGroupedOrder } from '../src/trading/groups/grouped-entry';
import { createGroupedLinks } from '../src/trading/groups/grouped-links';
import { manageChartGroup } from '../src/trading/groups/grouped-management';
import { createGroupState, reconnected } from '../src/trading/groups/linked-group';
import { createOperations } from '../src/trading/groups/operations';
import type { GroupBroker, GroupContext, GroupOrder } from '../src/trading/groups/types';
import type { Follow, Intent } from './types';
import { options } from './words';

/** `1 limit=-5`: the order for all accounts of a group, with its price so many points from the last one. */
export function groupOrder(side: GroupOrder['side'], [size, ...words]: string[], last: number): GroupOrder {
  const { limit, stop } = options(words);
  const quantity = Number(size);
  if (limit) return { side, quantity, type: 'limit', limit: last + limit };
  return stop
    ? { side, quantity, type: 'stop-market', stop: last + stop }
    : { side, quantity, type: 'market' };
}

/** What a window's group works on. */
interface GroupNeeds extends Pick<GroupContext, 'market'> {
  /** The accounts, the chart's first. */
  keys: readonly string[];
  broker: GroupBroker;
  area: StorageArea;
  say(text: string): void;
  /** The judge's name for the account of a key. */
  accountOf(key: string): string;
  /** The judge's name for an order. */
  orderName(order: GroupOrder): string;
}

/** What each account has answered to a click. */
type Answers = Map<string, ActionResult>;

/** The broker, whose answers are noted by their accounts. */
function noting(broker: GroupBroker, answers: Answers): GroupBroker {
  async function note(key: string, answer: Promise<ActionResult>): Promise<ActionResult> {
    answers.set(key, await answer);
    return answer;
  }
  return {
    ...broker,
    async exit(line, order) {
      const send = await broker.exit(line, order);
      return send && (() => note(line.key, send()));
    },
    async prepareGroup(...given) {
      const legs = await broker.prepareGroup(...given);
      if (!Array.isArray(legs)) return legs;
      return legs.map(leg => {
        const { send } = leg;
        return Object.assign(leg, { send: () => note(leg.key, send()) });
      });
    },
    async manage(task) {
      const given = await broker.manage(task);
      for (const [index, { result }] of given.entries()) answers.set(task.accounts[index].key, result);
      return given;
    },
  };
}

/** The linked accounts of a window. What is asked for all is followed as one thing on each of them. */
export function openGroup({ keys, broker, area, say, accountOf, orderName, market }: GroupNeeds) {
  const state = createGroupState();
  const shared = {
    state,
    market,
    operations: createOperations(() => {}),
    links: createGroupedLinks(area),
    accounts: () => broker.accounts().filter(({ key }) => keys.includes(key)),
    chartAccount: () => keys[0],
    contracts: () => [],
    isReplay: () => false,
    visualBracket: () => false,
    progress: say,
  };
  /** The trader arms it again whenever it has ended. */
  function arm(): void {
    const armed = state.armed();
    if (armed && !reconnected(armed, broker)) return;
    const ratios = new Map(keys.map(key => [key, 100]));
    state.arm({ keys, leader: keys[0], ratios, connections: { [broker.broker]: broker.connection() } });
  }
  function share(
    follow: Follow,
    kindOf: (key: string) => Intent['kind'],
    run: (context: GroupContext) => Promise<ActionResult>,
    order?: string,
  ): void {
    arm();
    const answers: Answers = new Map();
    let all: Promise<ActionResult> | undefined;
    for (const key of keys)
      follow(
        kindOf(key),
        async intent => {
          Object.assign(intent, { account: accountOf(key), isGrouped: true });
          all ??= run({ ...shared, brokers: [noting(broker, answers)] });
          const { text } = await all;
          return answers.get(key) ?? unsent(text);
        },
        order,
      );
  }
  return {
    /** The accounts that are linked by now. */
    keys: () => state.current()?.keys ?? [],
    place(follow: Follow, order: GroupOrder): void {
      const sign = order.side === 'buy' ? 1 : -1;
      function kindOf(key: string) {
        const account = shared.accounts().find(account => account.key === key);
        const held = (account && broker.chartRow(account)?.position?.quantity) ?? 0;
        return order.type === 'market' && held * sign < 0 && order.quantity <= Math.abs(held)
          ? 'exit'
          : 'entry';
      }
      share(follow, kindOf, context => placeGroupedOrder(context, order, () => true), orderName(order));
    },
    close: (follow: Follow) =>
      share(
        follow,
        () => 'exit',
        context => manageChartGroup(context, 'flatten'),
      ),
  };
}

/** A group of a window. */
export type Group = ReturnType<typeof openGroup>;
