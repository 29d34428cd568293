import type { LiveMarketState } from '../../../feeds/types';
import type { ChartLevel } from '../../../market-time/types';
import type { ChartVenue } from '../../../trading/chart-orders/types';
import type { RelayDesk } from '../relay-desk';
import { scopeKey } from '../scope';
import type { RelayBroker, RelayScope } from '../types';
import { ibkrChartOrderLevels } from './order-lines';
import type { ProtectionPick } from './pick';
import { closeIbkrChartPosition, ibkrChartPosition } from './position';
import { routeOrder } from './route';

/** What a relay's venue needs beside the desk. */
export interface RelayVenueServices {
  provider: RelayScope['provider'];
  /** The chart's account is one of this relay's. */
  active(): boolean;
  market(): LiveMarketState | undefined;
  /** What the chart's account holds in whichever contract. */
  positions(): ReturnType<RelayBroker['positions']>;
  pick: ProtectionPick;
}

/** A future with one digit for its year: the chart's NQZ25 and a relay's NQZ5 are one contract. */
const shortName = (name = ''): string => name.toUpperCase().replace(/\d(\d)$/, '$1');

function marginCallLine(price: number | undefined, last: number | undefined): ChartLevel[] {
  if (price === undefined || !Number.isFinite(price)) return [];
  return [
    {
      kind: 'risk-limit',
      label: 'Appel de marge IBKR estimé',
      tag: 'Appel marge IBKR ≈',
      price,
      // It often lies thousands of points away, and would press the candles flat.
      scalePrice: last,
      color: '#ff6278',
    },
  ];
}

/** The chart's orders on an account of IBKR or of Rithmic. */
export function createRelayVenue(
  desk: RelayDesk,
  { provider, active, market, positions, pick }: RelayVenueServices,
): ChartVenue {
  return {
    id: provider === 'IBKR' ? 'ibkr' : 'rithmic',
    active,
    scope() {
      const scope = desk.context()?.scope;
      return scope && scopeKey(scope);
    },
    menu(price) {
      const live = market();
      if (!live || live.contract?.microRoot) return undefined;
      const last = (live.last ?? live.historyQuote)?.price;
      return { family: 'relay', last, visualBracket: false, oco: false, extras: pick.menuEntries(price) };
    },
    route: (order, still) => routeOrder(desk, provider, order, still),
    levels() {
      const context = desk.context();
      return context ? ibkrChartOrderLevels(desk, context) : [];
    },
    grab: at => pick.grab(at.price),
    position: last => ibkrChartPosition(desk.context(), last),
    holdsElsewhere: () =>
      positions().some(({ symbol }) => shortName(symbol) !== shortName(market()?.contract?.name)),
    close: () => void closeIbkrChartPosition(desk),
    lossLevels: () =>
      provider === 'IBKR' && !desk.paused()
        ? marginCallLine(desk.ibkr().marginCallPrice(), market()?.last?.price)
        : [],
  };
}
