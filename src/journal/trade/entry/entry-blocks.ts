import { isWholeBar } from '../../../market-time/candles/bars';
import type { JournalPlan } from '../../types';
import type { EntryConfirmation, SignalMark, TradeSide } from '../types';

/** What an entry is checked against beside the plan. */
export interface EntryCheck {
  /** The plan before its adjustments. */
  reference: Pick<JournalPlan, 'direction' | 'range'>;
  price: number;
  tickSize: number;
  /** A position is open. */
  held: boolean;
  /** The statistical signal of the chart. */
  signal?: Pick<SignalMark, 'side' | 'time'>;
}

/** Longest time in ms for which a breakout asks for an entry at once. */
const longestBreakout = 300_000;

/** Whether a plan is traded as a range: at its bounds, by what the market rejects there. */
export function usesRangeRejection(plan: JournalPlan, reference: EntryCheck['reference']): boolean {
  const hasRange = plan.range || reference.range || plan.label === 'Range dominant';
  return plan.direction === 0 && !plan.openingGap?.inProgress && !plan.newsAdjusted && Boolean(hasRange);
}

/** The signal as far as it knows of the break of regime. */
function currentSignal({ regimeShift }: JournalPlan, signal: EntryCheck['signal']): EntryCheck['signal'] {
  const isOlder = regimeShift?.active && signal && signal.time < regimeShift.confirmedAt!;
  return isOlder ? undefined : signal;
}

function baseBlockReason(plan: JournalPlan, check: EntryCheck): string | undefined {
  const { reference, price, tickSize, held } = check;
  if (!(tickSize > 0) || !(price > 0 && price < Infinity))
    return 'La cotation ou le pas de prix est indisponible. Attendre des données valides évite de préparer des niveaux inexécutables.';
  if (held)
    return 'Une position est déjà ouverte. Mieux vaut gérer son exposition et ses protections avant d’ajouter un trade.';
  if (usesRangeRejection(plan, reference)) return undefined;
  const { direction, strength, openingGap } = plan;
  if (!direction)
    return openingGap?.inProgress
      ? 'Le gap d’ouverture se comble. Le biais reste mixte. Entrée en attente d’une confirmation directionnelle.'
      : 'Les arguments haussiers et baissiers ne dégagent pas de direction nette. Rester à l’écart évite une entrée sans avantage directionnel confirmé.';
  if (strength !== 'normal' && strength !== 'strong')
    return 'Le biais est encore trop faible pour ce scénario. Attendre une confirmation réduit le risque d’entrer sur un mouvement hésitant.';
  const signal = currentSignal(plan, check.signal);
  const agrees = signal
    ? signal.side === (direction > 0 ? 'buy' : 'sell')
    : reference.direction === direction;
  return agrees
    ? undefined
    : 'Le signal d’entrée et le biais ne sont pas alignés. Attendre leur accord évite de prendre position dans des indications contradictoires.';
}

/** Why a plan allows no entry now, in French; a break of price and volume speaks first. */
export function voiceEntryBlockReason(plan: JournalPlan, check: EntryCheck): string | undefined {
  const { regimeShift: shift, regimeMessage, regimeConflict } = plan;
  const side = shift && shift.direction > 0 ? 'haussière' : 'baissière';
  const title = regimeMessage ?? `Rupture prix-volume ${side}`;
  if (shift?.phase === 'forming' || shift?.phase === 'testing')
    return `${title}. Entrée en attente de clôture ou de maintien du seuil cassé.`;
  if (shift?.phase === 'invalidated')
    return `${title}. La cassure a échoué : attendre une nouvelle confirmation avant de préparer une entrée.`;
  let reason = baseBlockReason(plan, check);
  if (!reason && shift?.active && regimeConflict)
    reason =
      'Le nouveau mouvement s’oppose encore au biais de fond. Attendre leur réconciliation ou un retest confirmé.';
  return reason && shift?.active ? `${title}. ${reason}` : reason;
}

/** The entry at once that a break of price and volume asks for just after its bar closed. */
export function journalBreakoutConfirmation(
  { regimeShift, regimeConflict }: JournalPlan,
  side: TradeSide,
  asOf: number,
  horizonMs: number,
): EntryConfirmation | undefined {
  if (!regimeShift?.active || regimeShift.phase !== 'confirmed' || regimeConflict) return undefined;
  const { direction, bar, level, interval, confirmedAt = Number.NaN, expiresAt } = regimeShift;
  const { lastTime, endTime = bar.time + interval, c } = bar;
  const isClosed = isWholeBar(bar) && !(lastTime! > confirmedAt);
  const isCurrent = confirmedAt <= asOf && asOf < expiresAt && endTime === confirmedAt;
  const longestAge = Math.min(horizonMs, interval, longestBreakout);
  if (direction !== side || !isClosed || !isCurrent || !(asOf - confirmedAt <= longestAge)) return undefined;
  return {
    kind: 'confirmed-breakout',
    confirmed: true,
    requiresImmediate: true,
    side,
    level,
    triggerPrice: c,
    time: confirmedAt,
    frameMs: interval,
  };
}
