/*
 * Reads the chosen end of a guard from the page and paints the state of both guards. It keeps
 * nothing between calls: the caller hands in the guards, the readiness and the time, and calls
 * showGuards again to refresh the remaining time.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { formatRiskDuration } from '../../../tables-alerts/timers/duration';
import { riskPauseExpiry } from '../limits/periods';
import type { RiskGuards } from '../types';

/** When the guard would end that the trader has chosen. */
export function chosenGuardEnd(field: keyof RiskGuards, now: number): number | undefined {
  // With '7' the lock ends seven calendar days after now, with any other value one day after.
  if (field === 'settingsUntil')
    return now + ($<HTMLSelectElement>('risk-settings-length')!.value === '7' ? 7 : 1) * calendarDay;
  const { value } = $<HTMLSelectElement>('risk-pause-length')!;
  // 'session' stays a word; '30' is passed as the number 30.
  return riskPauseExpiry(value === 'session' ? value : Number(value), now);
}

/** Says how long the guards still hold, and disables what they, or work under way, forbid. */
export function showGuards(
  { pauseUntil = 0, settingsUntil = 0 }: RiskGuards,
  { ready, saving }: { ready: boolean; saving: boolean },
  now: number,
): void {
  // Strictly later: a guard whose end equals now no longer holds.
  const paused = pauseUntil > now;
  const locked = settingsUntil > now;
  const disable = (id: string, disabled: boolean) => $(id)!.toggleAttribute('disabled', disabled);
  disable('risk-settings-fields', !ready || locked);
  for (const id of ['risk-save', 'risk-reset-checks', 'risk-start-settings-lock'])
    disable(id, !ready || locked || saving);
  // Depends on the pause alone, not on the settings lock.
  disable('risk-start-pause', !ready || paused || saving);
  const left = (until: number) => formatRiskDuration(until - now, true);
  paintText($('risk-pause-status')!, paused ? `Pause active · ${left(pauseUntil)}` : '');
  paintText($('risk-settings-status')!, locked ? `Réglages verrouillés · ${left(settingsUntil)}` : '');
}
