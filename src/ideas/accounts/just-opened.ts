import { marketNow } from '../../feeds/market-clock';
import type { MarketState } from '../../feeds/types';
import { directionOf, fromZirivezSide } from '../../trading/sides';
import type { ZirivezTrade } from '../../trading/types';
import { listLag } from '../../trading/zirivez/times';

/**
 * The signed contracts that the newest executions have opened on a contract, 0 after an exit. The lists may show them
 * seconds later, and an entry sent on those would add to the position.
 */
export function justOpened(
  trades: readonly ZirivezTrade[] | undefined,
  contractId: string,
  state: MarketState,
): number {
  const now = state.replayTime === undefined ? marketNow(state) : state.replayTime;
  const own = (trades ?? []).filter(trade => trade.contractId === contractId).sort((a, b) => a.id - b.id);
  const exit = own.findLastIndex(({ profitAndLoss }) => profitAndLoss !== null);
  return own
    .slice(exit + 1)
    .filter(({ creationTimestamp }) => Math.abs(now - Date.parse(creationTimestamp ?? '')) < listLag)
    .reduce((sum, { side, size }) => sum + directionOf(fromZirivezSide(side)) * size, 0);
}
