import { zirivezKey } from '../../src/trading/accounts/account-key';
import { type ActionResult, accepted } from '../../src/trading/action-result';
import { signedSize } from '../../src/trading/zirivez/records';
import type { Refusal, ZirivezDraft, ZirivezOrderRequest } from '../../src/trading/zirivez/types';
import { groupOrder } from '../group';
import type { Follow, Intent } from '../types';
import { options } from '../words';
import type { VevozuduPage } from './window';
import { account, linkedAccount } from './world';

/** Sends a draft whose requests name their intent, so that the broker's log shows whose they are. */
function send(window: VevozuduPage, draft: ZirivezDraft | Refusal, intent: Intent, active?: () => boolean) {
  if (draft.error !== undefined)
    return Promise.resolve<ActionResult>({ outcome: 'refused', text: draft.error });
  if (draft.kind === 'entry') {
    for (const body of draft.payloads) Object.assign(body, { intent: intent.id });
    window.drafts.push({ draft, intent });
  }
  return window.chart().send(draft, active);
}

/** A Market order that takes contracts off, as the judge reads it. */
const orderName = ({ side, quantity }: Pick<ZirivezOrderRequest, 'side' | 'quantity'>) =>
  `${side === 'buy' ? 'BUY' : 'SELL'} ${quantity} M`;

/** The clicks of the trader in one window, by their names. */
export const clicks: Record<string, (window: VevozuduPage, follow: Follow, words: string[]) => unknown> = {
  /** `buy 2 limit=-5 tp=40 sl=40`: prices lie so many points from the last one. With `local` the page guards the levels. */
  buy: (window, follow, words) => enter(window, follow, 'buy', words),
  sell: (window, follow, words) => enter(window, follow, 'sell', words),
  /** The last entry is confirmed once more: it may only leave once. */
  again({ drafts, chart }) {
    const { draft, intent } = drafts.at(-1) ?? {};
    if (!draft || intent!.tries > 2) return;
    intent!.tries++;
    void chart()
      .send(draft)
      .then(result => intent!.results.push(result));
  },
  /** The opposite Market button, for so many contracts of the position that the page shows. */
  leave(window, follow, [size, ...words]) {
    const held = signedSize(window.chart().get()?.position);
    if (!held) return;
    const quantity = Math.min(Number(size), Math.abs(held));
    const order = { type: 'market', side: held > 0 ? 'sell' : 'buy', quantity, ...options(words) } as const;
    follow('exit', intent => send(window, window.chart().prepare(order), intent), orderName(order));
  },
  close: (window, follow) =>
    follow('exit', intent => send(window, window.chart().prepareManagement('close'), intent)),
  flatten: (window, follow) =>
    follow('exit', intent => send(window, window.chart().prepareContractAction('flatten'), intent)),
  reverse: (window, follow) =>
    follow('reversal', intent => send(window, window.chart().prepareContractAction('reverse'), intent)),
  'cancel-all': (window, follow) =>
    follow('cancel', intent => send(window, window.chart().prepareContractAction('cancel-all'), intent)),
  cancel(window, follow, [index]) {
    const order = window.chart().get()?.orders?.[Number(index)];
    if (order)
      follow('cancel', intent => send(window, window.chart().prepareManagement('cancel', order), intent));
  },
  'break-even'(window, follow) {
    const position = window.chart().get()?.position;
    if (position) follow('protection', () => window.chart().moveToBreakEven({ position }, 0));
  },
  /** `stop 10`: a local stop so many points behind the price. */
  stop: (window, follow, [points]) => arm(window, follow, 'SL1', -Number(points)),
  target: (window, follow, [points]) => arm(window, follow, 'TP1', Number(points)),
  disarm(window, follow) {
    follow('cancel', async () => {
      window.chart().clearLocalTargets();
      return accepted('');
    });
  },
  answer: ({ page }, _, [word]) => page.answer?.(word === 'yes'),
  /** `account linked`: the chart shows the other account; `account own` brings this one back. */
  account({ page, controllers }, _, [name]) {
    page.account = zirivezKey(name === 'linked' ? linkedAccount : account);
    controllers.sync();
  },
  /** `group buy 1`, `group close`: the same on both linked accounts at once. */
  group({ group, price }, follow, [what, ...words]) {
    if (what === 'close') group().close(follow);
    else group().place(follow, groupOrder(what === 'buy' ? 'buy' : 'sell', words, price()));
  },
  /** `pause 30`: the linked account takes no entry for so many seconds. */
  pause: ({ profiles }, _, [seconds]) =>
    // One that lasts already stays.
    void profiles.lock(linkedAccount, 'pauseUntil', Date.now() + 1000 * Number(seconds)).catch(() => {}),
  roll: window => window.roll(),
  renew: window => window.renew(),
  /** Lets the strategy send by itself. */
  arm: ({ strategy }) => strategy.arm(),
  idea: ({ strategy }, _, [side]) => strategy.idea(side === 'buy' ? 1 : -1),
  /** The strategy finds a signal: armed, it enters a flat contract and leaves a position against it. */
  signal({ strategy, chart }, follow, [side]) {
    if (!strategy.isDue()) return;
    const held = signedSize(chart().get()?.position);
    const isExit = held && held > 0 !== (side === 'buy') && strategy.isArmed();
    if (isExit) follow('exit', async () => accepted(''));
    strategy.signal(side);
  },
};

/** What the trader can do without a session, too. */
export const notOfAccount = ['account', 'roll', 'answer', 'renew'];

function enter(window: VevozuduPage, follow: Follow, side: 'buy' | 'sell', [size, ...words]: string[]): void {
  const { limit, stop, tp, sl } = options(words);
  const at = (points: number) => window.price() + points;
  const order: ZirivezOrderRequest = {
    side,
    quantity: Number(size),
    type: limit ? 'limit' : stop ? 'stop-market' : 'market',
    ...(limit && { limit: at(limit) }),
    ...(stop && { stop: at(stop) }),
    ...(tp && { tp }),
    ...(sl && { sl }),
    ...(words.includes('local') && { localBracket: true }),
  };
  const held = signedSize(window.chart().get()?.position);
  const isExit =
    order.type === 'market' &&
    Math.sign(held) === (side === 'buy' ? -1 : 1) &&
    order.quantity <= Math.abs(held);
  const work = (intent: Intent) => send(window, window.chart().prepare(order), intent);
  if (isExit) follow('exit', work, orderName(order));
  else follow('entry', work);
}

function arm(window: VevozuduPage, follow: Follow, tag: string, ahead: number): void {
  const position = window.chart().get()?.position;
  if (!position) return;
  const price = window.price() + (position.type === 1 ? ahead : -ahead);
  const draft = window.chart().prepareLocalTarget(tag, price);
  if (draft.error === undefined) follow('protection', () => window.chart().armLocalTarget(draft));
}
