import { minute } from '../../market-time/time/clock';
import type { JournalPlan, JournalRow } from '../types';
import { type RegimeShift, regimeInterval } from './regime';

export interface RegimeOutlookOptions {
  /** The plan is the general one. */
  general?: boolean;
  /** Own unit of the horizon. */
  leadKey?: string;
}

const phases: Readonly<Record<RegimeShift['phase'], string>> = {
  forming: 'en formation, clôture à confirmer',
  testing: 'en retest, maintien à confirmer',
  invalidated: 'invalidée, retour dans les bornes',
  confirmed: 'confirmée',
};

/** The title of a break of regime. */
function regimeTitle({ direction, phase, label }: RegimeShift): string {
  return `Rupture prix-volume ${sideWord(direction)} ${phases[phase]} · ${label}`;
}

const sideWord = (direction: number) => (direction > 0 ? 'haussière' : 'baissière');
const timeOf = ({ confirmedAt, bar }: RegimeShift) => confirmedAt ?? bar.time;

/** Whether a break of a unit counts for the horizon: short units don't turn the long ones. */
function counts({ key, interval }: RegimeShift, { general, leadKey = '' }: RegimeOutlookOptions): boolean {
  if (general) return interval <= 15 * minute;
  const lead = regimeInterval(leadKey);
  if (lead === undefined) return key === leadKey;
  return lead <= 60 * minute || interval >= lead / 2;
}

/** The break that leads the horizon, with the name of its unit. */
function leadingShift(rows: readonly JournalRow[], options: RegimeOutlookOptions): RegimeShift | undefined {
  const shifts = rows
    .flatMap(({ regimeShift, key, label }) => (regimeShift ? [{ ...regimeShift, key, label }] : []))
    .filter(shift => counts(shift, options))
    .sort((a, b) => timeOf(b) - timeOf(a) || a.interval - b.interval);
  const [newest] = shifts;
  if (newest?.phase !== 'forming') return newest;
  const active = shifts.find(shift => shift.active);
  return active?.direction === newest.direction ? active : newest;
}

/** Amends a plan with the newest break of regime of its units. */
export function applyRegimeOutlook(
  plan: JournalPlan,
  rows: readonly JournalRow[],
  options: RegimeOutlookOptions = {},
): JournalPlan {
  const shift = leadingShift(rows, options);
  if (!shift) return plan;
  const title = regimeTitle(shift);
  const amended: JournalPlan = {
    ...plan,
    regimeShift: shift,
    regimeMessage: title,
    baseDirection: plan.direction,
    baseLabel: plan.label,
    context: plan.context ? `${title} · ${plan.context}` : title,
  };
  const side = sideWord(shift.direction);
  if (plan.direction === 0 && shift.active) {
    const { range, sl, tp, ...rest } = amended;
    return {
      ...rest,
      direction: shift.direction,
      strength: 'normal',
      tone: shift.direction > 0 ? 'bull-normal' : 'bear-normal',
      label: `Transition ${side} confirmée · ${shift.label}`,
    };
  }
  if (plan.direction === 0) {
    const { range, ...rest } = amended;
    return { ...rest, label: title };
  }
  if (shift.active && plan.direction === -shift.direction)
    return { ...amended, label: `${plan.label} · rupture ${side} contraire`, regimeConflict: true };
  return amended;
}
