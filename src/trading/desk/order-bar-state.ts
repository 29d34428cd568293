import type { LiveMarketState } from '../../feeds/types';
import type { OrderBarState } from '../../shell/android/android-order-bar';
import { zirivezOpenPnl } from '../loss-limits/live-totals';
import { accountRights, signedSize } from '../zirivez/records';
import type { BrokerView } from '../zirivez/types';
import { bestPrice } from './best-price';
import type { Message } from './message-line';
import { signedMoney } from './money';
import type { ReplayDesk } from './types';

/** The last words of the account or the group, which mostly answer what the trader has just done. */
export interface LastWords extends Message {
  /** When they were said. */
  at: number;
}

/** All that the phone's order bar depends on. */
export interface OrderBarReadings {
  now: number;
  connected: boolean;
  /** The chart is scrolled into the past or set to a future date. */
  reviewing: boolean;
  /** The last price of the shown market. */
  price?: number;
  market?: LiveMarketState;
  view?: BrokerView;
  realized?: number;
  status: LastWords;
  /** The group that an order would go to. */
  group?: { accounts: number };
  replay?: ReturnType<ReplayDesk['orderBar']>;
}

/** A position in the bar's words. */
export const positionText = (quantity: number): string =>
  quantity ? `${quantity > 0 ? 'Long' : 'Short'} · ${Math.abs(quantity)} ct` : 'À plat';

function liveMessage({ connected, view, status }: OrderBarReadings): Message {
  if (!connected) return { text: '' };
  if (!view) return { text: 'Choisis un compte et un contrat.' };
  if (accountRights(view.account) !== 'all') return { text: 'Lecture seule pour ce compte.' };
  if (view.pending) return { text: 'Traitement de l’ordre…' };
  // While the account can't be read, a close that has failed is all that he must know.
  const isAnswer = view.startedAt !== undefined && status.at > view.startedAt;
  return view.canSend || (isAnswer && status.text) ? status : { text: 'Synchronisation du compte…' };
}

/** What the phone's order bar shows and may do. */
export function androidOrderState(readings: OrderBarReadings): OrderBarState {
  const { connected, reviewing, price, market, view, group, replay, now } = readings;
  const held = reviewing
    ? { canSend: false, message: 'Reviens au graphique actuel pour passer un ordre.', tone: undefined }
    : {};
  if (replay) return { ...replay, replay: true, connected, mode: 'Replay', canSend: true, price, ...held };
  const { text: message, tone } = liveMessage(readings);
  return {
    replay: false,
    connected,
    position: view?.orders && !view.maybeOpen ? positionText(signedSize(view.position)) : '',
    message,
    tone,
    mode: connected ? `VevozudU${group ? ` · ${group.accounts} comptes` : ''}` : 'Hors connexion',
    // On any account of a group the order may be an exit.
    canSend: Boolean(group || view?.canSend),
    price,
    bid: bestPrice(market, 'bid', now),
    ask: bestPrice(market, 'ask', now),
    realized: signedMoney(readings.realized),
    open: signedMoney(zirivezOpenPnl(view)),
    ...held,
  };
}

/** Follows several status lines for the bar's single one, and gives the one that spoke last. */
export function createLastWords(): (now: number, ...lines: Message[]) => LastWords {
  let before: Message[] = [];
  let newest = 0;
  let at = 0;
  return (now, ...lines) => {
    // The same words said again are new words: each message is a record of its own.
    const changed = lines.findLastIndex((line, index) => line.text && line !== before[index]);
    if (changed >= 0) [newest, at] = [changed, now];
    before = lines;
    return { ...(lines[newest].text ? lines[newest] : lines[0]), at };
  };
}
