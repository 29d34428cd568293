import { pnlUSD, replayBalanceUSD } from '../../shell/formats';
import { paintHidden, paintText } from '../../shell/paint';
import { formatRiskDuration } from '../../tables-alerts/timers/duration';
import type { RiskState } from './types';

/** Why an account may not enter, or else where it stands towards its limits. */
export function riskStatusText(risk: RiskState, now: number): string {
  if (risk.pauseUntil! > now)
    return `Pause de trading · reste ${formatRiskDuration(risk.pauseUntil! - now, true)}`;
  if (risk.reason || !risk.ready) return risk.reason ?? '';
  const { daily, gain, maximum, dailyPnl, totalPnl, mll, mllUnavailable } = risk;
  return [
    daily > 0 && `Jour ${pnlUSD(dailyPnl)} / −${replayBalanceUSD(daily)}`,
    gain > 0 && `Objectif du jour ${pnlUSD(dailyPnl)} / ${replayBalanceUSD(gain)}`,
    maximum > 0 && `Total ${pnlUSD(totalPnl)} / −${replayBalanceUSD(maximum)}`,
    mllUnavailable
      ? 'Contrôle MLL en attente du seuil ou de la valeur du compte'
      : mll !== undefined && `MLL ${replayBalanceUSD(mll)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Writes the risk line under an account; it is hidden while no limit applies. */
export function renderRiskStatus(node: HTMLElement, risk: RiskState | undefined, now = Date.now()): void {
  paintHidden(node, !risk?.active);
  node.classList.toggle('negative', Boolean(risk?.reason));
  paintText(node, risk?.active ? riskStatusText(risk, now) : '');
}
