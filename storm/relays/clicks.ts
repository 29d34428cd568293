import type { BrokerChartContext, EntryTiers, RelayEntry } from '../../src/brokers/venue/types';
import type { BarAction } from '../../src/trading/accounts/types';
import { accepted } from '../../src/trading/action-result';
import { groupOrder } from '../group';
import type { Follow, Intent } from '../types';
import { options } from '../words';
import { contracts, type RelayPage } from './page';
import { orderName } from './world';

const always = () => true;

/** What the window shows of its account. */
export const shown = ({ broker, chart, frame }: RelayPage): BrokerChartContext | undefined =>
  broker.context(chart.account, frame.market);

function manage(kind: Intent['kind'], action: BarAction) {
  return (page: RelayPage, follow: Follow) => {
    // Without an account the bar has no buttons.
    const scope = shown(page)?.scope;
    if (scope) follow(kind, () => page.broker.manage(action, scope, always, page.frame.say));
  };
}

/** Where the exits of an entry lie: Rithmic counts from the fill, IBKR wants prices. */
function tiersOf({ frame: { market } }: RelayPage, entry: RelayEntry, tp?: number, sl?: number) {
  if (!tp && !sl) return undefined;
  const { quantity, side, price } = entry;
  const at = (ticks: number | undefined, towards: number) =>
    ticks ? (price ?? market.last!.price) + towards * (side === 'BUY' ? 1 : -1) * ticks * 0.25 : null;
  const tiers: EntryTiers = {
    lots: [{ quantity, targetTicks: tp, stopTicks: sl }],
    brackets: [{ quantity, target: at(tp, 1), stop: at(sl, -1) }],
    readReference: () => market.last,
  };
  return tiers;
}

function entryOf({ frame }: RelayPage, side: RelayEntry['side'], [size, ...words]: string[]): RelayEntry {
  const { limit, stop } = options(words);
  return {
    side,
    quantity: Number(size),
    limit: null,
    type: limit ? 'LMT' : stop ? 'STP' : 'MKT',
    price: limit || stop ? frame.market.last!.price + (limit || stop) : null,
  };
}

function enter(side: RelayEntry['side']) {
  return (page: RelayPage, follow: Follow, words: string[]): void => {
    const { tp, sl } = options(words);
    const entry = entryOf(page, side, words);
    place(page, follow, 'entry', entry, tiersOf(page, entry, tp, sl));
  };
}

function place(page: RelayPage, follow: Follow, kind: Intent['kind'], entry: RelayEntry, tiers?: EntryTiers) {
  const scope = shown(page)?.scope;
  const order = orderName(entry.side, entry.quantity, entry.type);
  if (scope) follow(kind, () => page.broker.place(scope, entry, always, tiers), order);
}

/** The clicks of the trader in one window, by their names. */
export const clicks: Record<string, (page: RelayPage, follow: Follow, words: string[]) => unknown> = {
  buy: enter('BUY'),
  sell: enter('SELL'),
  close: manage('exit', 'flat'),
  reverse: manage('reversal', 'reverse'),
  'cancel-all': manage('cancel', 'cancel'),
  /** The opposite Market button, for so many contracts of the position that the page shows. */
  leave(page, follow, [size]) {
    const held = shown(page)?.position?.quantity;
    if (!held) return;
    const quantity = Math.min(Number(size), Math.abs(held));
    const side = held > 0 ? 'SELL' : 'BUY';
    place(page, follow, 'exit', { side, quantity, type: 'MKT', price: null, limit: null });
  },
  cancel(page, follow, [index]) {
    const context = shown(page);
    const order = context?.orders[Number(index)];
    if (context?.scope && order) follow('cancel', () => page.broker.cancel(context.scope!, order, always));
  },
  /** `stop 10`: a stop of the broker so many points behind the price. */
  stop(page, follow, [points]) {
    const context = shown(page);
    const quantity = context?.position?.quantity;
    if (!context?.scope || !quantity) return;
    const reference = page.frame.market.last!.price;
    const stop = reference - Math.sign(quantity) * Number(points);
    const position = { scope: context.scope, quantity, average: reference, reference };
    follow('protection', () => page.broker.protect(position, { stop }, always, () => reference));
  },
  /** `group buy 1`, `group close`: the same on all linked accounts at once. */
  group(page, follow, [what, ...words]) {
    if (!shown(page)?.scope) return;
    if (what === 'close') page.group.close(follow);
    else
      page.group.place(
        follow,
        groupOrder(what === 'buy' ? 'buy' : 'sell', words, page.frame.market.last!.price),
      );
  },
  /** `chart next`: the chart goes on to the next expiry; `chart lead` brings it back. */
  chart: ({ frame }, _, [name]) => frame.show(contracts[name as keyof typeof contracts]),
  /** `account linked`: the chart shows the other account; `account own` brings this one back. */
  account({ chart, keys: [own, linked] }, _, [name]) {
    chart.account = name === 'linked' ? linked : own;
  },
  /** Lets the strategy send by itself. */
  arm: ({ strategy }) => strategy.arm(),
  /** The strategy finds a signal: armed, it enters a flat contract and leaves a position against it. */
  signal(page, follow, [side]) {
    const { strategy } = page;
    if (!strategy.isDue()) return;
    const held = shown(page)?.position?.quantity;
    const isExit = held && held > 0 !== (side === 'buy') && strategy.isArmed();
    if (isExit) follow('exit', async () => accepted(''));
    strategy.signal(side);
  },
  /** The trader types the code that the relay shows now. */
  link: page => page.link(),
};
