import type { RelayEntry } from '../../src/brokers/venue/types';
import type { ActionResult } from '../../src/trading/action-result';
import type { GroupAction } from '../../src/trading/groups/types';
import type { Follow, Intent } from '../types';
import { accountOf, type RelayPage } from './page';
import { orderName } from './world';

const always = () => true;

/** Follows what is asked for all linked accounts as one thing on each of them. */
function share(
  { group }: RelayPage,
  follow: Follow,
  kind: Intent['kind'],
  run: () => Promise<(() => Promise<ActionResult>)[]>,
  order?: string,
): void {
  let results: ReturnType<typeof run> | undefined;
  for (const [index, { key }] of group.entries())
    follow(
      kind,
      async intent => {
        intent.account = accountOf(key);
        results ??= run();
        return (await results)[index]();
      },
      order,
    );
}

/** Sends an entry to all linked accounts, once each has passed its checks. */
export function enterGroup(page: RelayPage, follow: Follow, entry: RelayEntry): void {
  const { broker, group, frame } = page;
  const lines = group.map(account => ({ ...account, quantity: entry.quantity }));
  async function run() {
    const legs = await broker.prepareGroup(lines, entry, frame.market, always);
    return group.map((_, index) => async () => (Array.isArray(legs) ? legs[index].send() : legs));
  }
  share(page, follow, 'entry', run, orderName(entry.side, entry.quantity, entry.type));
}

/** Closes, reverses or frees of its orders the shown contract on all linked accounts. */
export function manageGroup(page: RelayPage, follow: Follow, kind: Intent['kind'], action: GroupAction) {
  const { broker, group, frame } = page;
  const task = { action, accounts: [...group], contract: frame.market.contract!, active: always };
  share(page, follow, kind, async () => {
    const answers = await broker.manageGroup(task);
    return answers.map(
      ({ result }) =>
        async () =>
          result,
    );
  });
}
