import { ibkrEquityBounds } from '../market-time/time/equity-bounds';
import type { PriceMark } from '../market-time/types';
import type { LiveMarketState } from './types';

/** The price of a stock with words on where it comes from. */
export interface EquityPrice extends PriceMark {
  /** Short text at the price line of the chart. */
  chartTag: string;
  mode: string;
}

const freshTrade = 15_000;

/** The price to show for a live stock: the newer of its last trade and its last complete minute. */
export function equityChartPrice(
  state: LiveMarketState,
  known: PriceMark | undefined,
  now = Date.now(),
): EquityPrice | undefined {
  const { equityChartMinute: minute, last } = state;
  if (minute && minute.time > (last?.time ?? Number.NEGATIVE_INFINITY)) {
    const text = minute.delayed ? '1 min différé' : 'Clôture 1 min';
    return { price: minute.price, time: minute.time, chartTag: text, mode: text };
  }
  if (!last) return known && { ...known, chartTag: 'Historique', mode: 'Historique' };
  const isFresh = state.feedReady && state.feedConnected && Math.abs(now - last.time) <= freshTrade;
  const { price, time } = last;
  if (!isFresh) return { price, time, chartTag: 'Dernier reçu', mode: 'Dernière transaction reçue' };
  return ibkrEquityBounds({ key: '1d' }, time, state.regularHours)
    ? { price, time, chartTag: 'Last', mode: 'Transaction IBKR en direct' }
    : { price, time, chartTag: 'Last · HE', mode: 'Transaction en heures étendues' };
}
