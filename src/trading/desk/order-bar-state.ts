import type { LiveMarketState } from '../../feeds/types';
import type { OrderBarState } from '../../shell/android/android-order-bar';
import { zirivezOpenPnl } from '../loss-limits/live-totals';
import { accountRights, signedSize } from '../zirivez/records';
import type { BrokerView } from '../zirivez/types';
import { bestPrice } from './best-price';
import { signedMoney } from './money';
import type { ReplayDesk } from './types';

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
  /** The last words of the account or the group. */
  status: string;
  /** The group that an order would go to. */
  group?: { accounts: number; busy: boolean };
  replay?: ReturnType<ReplayDesk['orderBar']>;
}

/** A position in the bar's words. */
export const positionText = (quantity: number): string =>
  quantity ? `${quantity > 0 ? 'Long' : 'Short'} · ${Math.abs(quantity)} ct` : 'À plat';

function liveMessage({ connected, view, status }: OrderBarReadings): string {
  if (!connected) return '';
  if (!view) return 'Choisis un compte et un contrat.';
  if (accountRights(view.account) !== 'all') return 'Lecture seule pour ce compte.';
  if (view.pending) return 'Traitement de l’ordre…';
  if (!view.canSend) return 'Synchronisation du compte…';
  return status;
}

/** What the phone's order bar shows and may do. */
export function androidOrderState(readings: OrderBarReadings): OrderBarState {
  const { connected, reviewing, price, market, view, group, replay, now } = readings;
  const held = reviewing
    ? { canSend: false, message: 'Reviens au graphique actuel pour passer un ordre.' }
    : {};
  if (replay) return { ...replay, replay: true, connected, mode: 'Replay', canSend: true, price, ...held };
  return {
    replay: false,
    connected,
    position: view?.orders ? positionText(signedSize(view.position)) : '',
    message: liveMessage(readings),
    mode: connected ? `VevozudU${group ? ` · ${group.accounts} comptes` : ''}` : 'Hors connexion',
    canSend: Boolean(view?.canSend && !group?.busy),
    price,
    bid: bestPrice(market, 'bid', now),
    ask: bestPrice(market, 'ask', now),
    realized: signedMoney(readings.realized),
    open: signedMoney(zirivezOpenPnl(view)),
    ...held,
  };
}

/** Follows several status lines for the bar's single one, and gives the one that spoke last. */
export function createLastWords(): (...lines: string[]) => string {
  let before: string[] = [];
  let newest = 0;
  return (...lines) => {
    const changed = lines.findLastIndex((line, index) => line && line !== before[index]);
    if (changed >= 0) newest = changed;
    before = lines;
    return lines[newest] || lines[0];
  };
}
