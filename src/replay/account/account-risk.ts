import { evaluateRisk, withPause } from '../../trading/risk/limits/evaluate';
import type { RiskLocks, RiskState } from '../../trading/risk/types';
import { replayNetPnl } from '../../trading/simulated/ledger';
import type { AccountHost, TradedReplay } from './types';

/**
 * Where the account stands towards its limits, and the locks that this would set. It changes nothing: looking at the
 * account must not alter the simulation.
 */
export function replayRisk(
  host: Pick<AccountHost, 'profile'>,
  state: TradedReplay,
  pnl = replayNetPnl(state),
): { risk: RiskState; locks: RiskLocks } {
  const { ready, saving, config, guards } = host.profile();
  const locks = { ...state.riskLocks };
  if (!ready) return { locks, risk: { active: true, reason: 'Réglages de risque indisponibles.' } };
  if (saving) return { locks, risk: { active: true, reason: 'Enregistrement des réglages de risque…' } };
  const { quantity, openedAt, equity, usd, unrealized } = pnl;
  const positionKey = `${openedAt}:${Math.sign(quantity)}`;
  const risk = evaluateRisk(config, locks, {
    reference: state.startingBalance,
    equity,
    dailyPnl: equity! - state.riskDayEquity!,
    session: state.pnlSession.start,
    available: usd,
    tradePositions: quantity
      ? [{ contractId: state.contract.id, positionKey, pnl: usd ? unrealized : undefined }]
      : [],
  });
  return { locks, risk: withPause(risk, guards, Date.now()) };
}

/** Puts locks in force from a time on, so that a jump back finds those of its own time. */
export function keepLocks(state: TradedReplay, locks: RiskLocks, time: number): void {
  if (JSON.stringify(locks) === JSON.stringify(state.riskLocks)) return;
  state.riskLocks = locks;
  state.lockChanges.push({ time, locks });
}
