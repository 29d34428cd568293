import { globexBounds } from '../../../market-time/time/clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { RiskMetrics } from '../../../trading/risk/types';
import { firstResult, isTodaysResult } from '../../lane/day-result';
import type { RithmicState } from './state';

/** An account as its limits read it. They count in US dollars, so one in another currency tells no money. */
export function rithmicRiskMetrics(state: RithmicState, key: AccountKey): RiskMetrics {
  const now = Date.now();
  const session = globexBounds(now).start;
  const known = { session, available: state.ready(key) };
  const snapshot = state.read(key);
  const { currency, isAway } = state.account(key) ?? {};
  // What was last read of an account that has left the list decides no limit.
  if (!snapshot || currency !== 'USD' || isAway) return known;
  const { balance, daily } = snapshot.balances ?? {};
  const isFlat = snapshot.positionsReady && !snapshot.positions.length;
  const positions = snapshot.positions.map(({ conId, quantity, pnl }) => ({
    contractId: conId,
    positionKey: `${conId}:${Math.sign(quantity)}`,
    pnl,
  }));
  return {
    ...known,
    accountBalance: balance,
    equity: balance,
    dailyPnl: isTodaysResult(snapshot.asked, now) ? daily : firstResult(isFlat, now),
    tradePositions: snapshot.positionsReady ? positions : undefined,
  };
}
