import type { Contract } from '../../../feeds/types';
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { decimal } from '../../../shell/formats';
import type { SizingSettings } from '../../sizing/types';
import type { JournalTargets, ManualTarget, TargetFit, TradeLevelProjection } from '../types';

const mostPoints = 25;

/** Points and prices of the target texts: never less exact than the trader typed them. */
export const targetNumber = decimal({ maximumFractionDigits: 8 });

/** A reward for one of risk, and what was measured and not typed. */
export const roundedNumber = decimal({ maximumFractionDigits: 2 });

/** The target that the trader chose for a side. */
export function journalManualTarget(
  targets: JournalTargets | undefined,
  side: number | undefined,
): ManualTarget | undefined {
  return side === 1 ? targets?.long : side === -1 ? targets?.short : undefined;
}

/** US dollars that one point is worth; nothing for a contract that is quoted in another currency. */
export function journalUsdPerPoint(
  contract: Partial<Pick<Contract, 'tickSize' | 'tickValue' | 'currency'>> | undefined,
): number | undefined {
  const { currency = 'USD' } = contract ?? {};
  return currency === 'USD' ? dollarsPerPoint(contract) : undefined;
}

type ReadyLevels = Extract<TradeLevelProjection, { ready: true }>;

/** The favourable move to expect over the horizon, in points. */
function expectedMove({ volatility, atr, horizonMs, frameMs }: ReadyLevels) {
  const p80 = volatility.available ? volatility.quantilesATR?.mfe.p80 : undefined;
  const empirical = Number.isFinite(p80);
  return { reference: atr * (empirical ? p80! : Math.sqrt(horizonMs / frameMs)), empirical };
}

/** The costs of a trade in points; nothing when they can't be told. */
function costOf(
  contract: Contract | undefined,
  { commission, slippageTicks }: Partial<SizingSettings> = {},
): number | undefined {
  const usdPerPoint = journalUsdPerPoint(contract);
  if (!usdPerPoint || !Number.isFinite(commission) || !Number.isFinite(slippageTicks)) return undefined;
  return commission! / usdPerPoint + slippageTicks! * contract!.tickSize;
}

/** How well the trader's own target fits the market and the risk; nothing for levels that don't rest on one. */
export function journalTargetFit(
  projection: TradeLevelProjection | undefined,
  contract: Contract | undefined,
  policy?: Partial<SizingSettings>,
): TargetFit | undefined {
  if (!projection?.ready || !projection.basis.manualTarget) return undefined;
  const { entry, target, stop, basis } = projection;
  const distance = Math.abs(target - entry);
  const risk = Math.abs(entry - stop);
  const { reference, empirical } = expectedMove(projection);
  if (!(distance > 0 && risk > 0 && reference >= 0) || !Number.isFinite(distance + risk + reference))
    return undefined;

  const cost = costOf(contract, policy);
  const ratio = cost === undefined ? distance / risk : Math.max(0, distance - cost) / (risk + cost);
  const aimed = basis.rewardRisk;
  const ratioFit = aimed > 0 && aimed < Infinity ? Math.min(1, ratio / aimed) : 0;
  const afterCosts = cost !== undefined;
  return {
    score: mostPoints * Math.min(1, reference / distance) * ratioFit,
    ratio,
    distance,
    reference,
    distant: distance > reference,
    belowRatio: ratio < aimed,
    empirical,
    afterCosts,
    detail:
      `TP choisi à ${targetNumber(distance)} pts · ` +
      `${empirical ? 'excursion favorable P80' : 'repère ATR'} sur l’horizon : ${roundedNumber(reference)} pts · ` +
      `R/R ${afterCosts ? 'après frais' : 'brut'} ${roundedNumber(ratio)}:1.`,
  };
}

/** Why a projection has no levels that may be traded. */
export function journalTargetConflict(projection: TradeLevelProjection | undefined): string {
  const { reason = '' } = projection ?? {};
  const shortfall = projection && !projection.ready ? projection.rewardRiskShortfall : undefined;
  if (!shortfall) return reason;
  const { stopDistance, best } = shortfall;
  return `${reason} Stop minimal ${targetNumber(stopDistance)} pts · R/R maximal ${roundedNumber(best)}:1.`;
}

const typedNumber = /^(?:\d+(?:[.,]\d+)?|[.,]\d+)$/;
const units: readonly ManualTarget['unit'][] = ['points', 'percent', 'usd', 'price'];

/** Reads a typed or a stored target; nothing unless it is a positive number of a known unit. */
export function targetFrom(value: unknown, unit: unknown): ManualTarget | undefined {
  let size = value;
  if (typeof value === 'string') {
    const text = value.replace(/\s/g, '');
    size = typedNumber.test(text) ? Number(text.replace(',', '.')) : undefined;
  }
  const known = units.find(each => each === unit);
  return known && typeof size === 'number' && size > 0 && size < Infinity
    ? { value: size, unit: known }
    : undefined;
}
