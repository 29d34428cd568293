import { globexBounds } from '../../market-time/time/clock';
import { replayExecutedQuantity, replayNetPnl } from '../../trading/simulated/ledger';
import type { PnlDay, TradedReplay } from './types';

/** Begins a new day of results, from the last price, once the time has reached it. */
export function updateReplayPnlSession(state: TradedReplay, time: number): void {
  if (time < state.pnlSession.end) return;
  const pnlSession = globexBounds(time);
  if (pnlSession.start === state.pnlSession.start) return;
  const { last, orders } = state;
  const { equity, total } = replayNetPnl(state);
  const day: PnlDay = {
    pnlSession,
    riskDayEquity: equity,
    dailyPnlBaseline: last ? total : 0,
    dailyCostBaseline: last ? replayExecutedQuantity(orders, last.time) : 0,
  };
  Object.assign(state, day);
  state.dayChanges.push({ time, day });
}
