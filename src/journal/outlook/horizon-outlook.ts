import {
  consensusReferenceFrames,
  defaultBiasWeights,
  supplementalBiasFrames,
} from '../analysis/bias-weights';
import { candleWeightedUnit } from '../analysis/candle-pressure';
import { strongestRecent } from '../analysis/recent-argument';
import { regimeChoices } from '../arguments/regime-choices';
import { applyRegimeOutlook, type RegimeOutlookOptions } from '../readings/regime-outlook';
import type {
  BiasStrength,
  BiasWeights,
  ConsensusUnit,
  JournalLevel,
  JournalPlan,
  JournalRow,
  UnitWeights,
} from '../types';
import { frameName, secondKeys } from '../units';
import { biasStrengthLabels } from '../words';
import { baseGeneralOutlook } from './general-outlook';
import type { GeneralMarket } from './highlights';
import { planLevels, rangeOutlook } from './plan-levels';
import { withShares } from './unit-shares';

/** From which agreement on a horizon has a side, and from which it is normal or strong. */
const leastAgreement = 0.25;
const normalAgreement = 0.5;
const strongAgreement = 0.75;

export interface OutlookOptions {
  horizon: string;
  price?: number;
  tickSize?: number;
  /** 1 or -1 while a position is open. */
  positionSide?: number;
  settings?: Pick<BiasWeights, 'horizons'>;
  /** The weights of the units, in place of those of the horizon. */
  frameWeights?: UnitWeights;
}

/** Puts the newest break of regime into a plan, with its argument. */
function withRegime(
  plan: JournalPlan,
  rows: readonly JournalRow[],
  options: RegimeOutlookOptions,
): JournalPlan {
  const amended = applyRegimeOutlook(plan, rows, options);
  const event = amended.regimeShift;
  const [argument] = event ? regimeChoices(rows.find(({ key }) => key === event.key)) : [];
  if (!argument) return amended;
  const { argumentsFound } = amended;
  return {
    ...amended,
    regimeArgument: argument,
    argumentsFound: argumentsFound && [argument, ...argumentsFound],
  };
}

const heaviestFirst = (a: ConsensusUnit, b: ConsensusUnit) => b.baseWeight - a.baseWeight;

/** Whether too few units have a direction to speak of a bias. */
function isTooShort(
  horizon: string,
  units: readonly ConsensusUnit[],
  signals: readonly ConsensusUnit[],
): boolean {
  const [lead] = units.toSorted(heaviestFirst);
  const needsLead = secondKeys.has(horizon) || supplementalBiasFrames.includes(horizon);
  // A reference unit that can't be read doesn't hold back the others.
  const expected = units.filter(
    unit => signals.includes(unit) || !consensusReferenceFrames.includes(unit.key),
  ).length;
  return !signals.length || signals.length < Math.min(2, expected) || (needsLead && !signals.includes(lead));
}

function strengthOf(agreement: number, coreAgrees: boolean): BiasStrength {
  const size = Math.abs(agreement);
  if (size >= strongAgreement && coreAgrees) return 'strong';
  return size >= normalAgreement ? 'normal' : 'weak';
}

function weighUnits(
  units: readonly ConsensusUnit[],
  dayLevels: readonly Pick<JournalLevel, 'price' | 'label'>[],
  { horizon, price, tickSize, positionSide = 0 }: OutlookOptions,
): JournalPlan {
  const signals = units.filter(({ direction }) => Number.isFinite(direction));
  const consensus = { units, available: signals.length };
  const recent = strongestRecent(units);
  if (isTooShort(horizon, units, signals))
    return { label: 'Historique insuffisant', tone: 'neutral', consensus, recent };

  const core = signals.toSorted(heaviestFirst).slice(0, 2);
  const total = signals.reduce((sum, { weight }) => sum + weight, 0);
  const agreement = signals.reduce((sum, { direction, weight }) => sum + direction! * weight, 0) / total;
  const direction = Math.sign(agreement);
  const isTurning = signals.some(({ reversal }) => reversal?.reversal === direction);
  if (Math.abs(agreement) < leastAgreement || (core[0].direction !== direction && !isTurning)) {
    const rows = core.map(({ row }) => row);
    return { ...rangeOutlook(rows, price, tickSize, positionSide), consensus, recent };
  }

  const aligned = signals.filter(unit => unit.direction === direction).length;
  const strength = strengthOf(
    agreement,
    core.every(unit => unit.direction === direction),
  );
  const plan: JournalPlan = {
    label: `${direction > 0 ? 'Haussier' : 'Baissier'} ${biasStrengthLabels[strength].toLowerCase()}`,
    tone: `${direction > 0 ? 'bull' : 'bear'}-${strength}`,
    direction,
    strength,
    consensus: { ...consensus, aligned },
    recent,
    technicalAgreement: agreement,
    context: `${aligned}/${signals.length} unités du consensus alignées`,
  };
  if (positionSide && positionSide !== direction)
    return { ...plan, context: `Biais opposé à ta position ${positionSide > 0 ? 'Long' : 'Short'}` };
  if (!Number.isFinite(price) || !(tickSize! > 0) || supplementalBiasFrames.includes(horizon)) return plan;
  return {
    ...plan,
    ...planLevels(units, core, dayLevels, { direction, price: price!, tickSize: tickSize! }),
  };
}

/**
 * The bias of one horizon from its units: a side with its strength and indicative levels, a range where they don't
 * agree, or too short a history.
 */
export function commentaryOutlook(
  rows: readonly JournalRow[],
  dayLevels: readonly Pick<JournalLevel, 'price' | 'label'>[],
  options: OutlookOptions,
): JournalPlan {
  const { horizon, settings = defaultBiasWeights, frameWeights } = options;
  const weights = frameWeights ?? settings.horizons[horizon] ?? settings.horizons['15m'] ?? {};
  const units = Object.entries(weights)
    .filter(([, weight]) => weight > 0)
    .map(([key, weight]): ConsensusUnit => {
      const row = rows.find(unit => unit.key === key);
      return { key, label: row?.label ?? frameName(key), row, ...candleWeightedUnit(row, weight) };
    });
  return withRegime(
    weighUnits(withShares(units), dayLevels, options),
    units.flatMap(({ row }) => row ?? []),
    { leadKey: Object.keys(weights)[0] },
  );
}

/** The bias of all units at once, which the breaks of regime of the short ones may turn. */
export function commentaryGeneralOutlook(
  rows: readonly JournalRow[],
  market?: GeneralMarket,
  settings?: Pick<BiasWeights, 'horizons'>,
): JournalPlan {
  return withRegime(baseGeneralOutlook(rows, market, settings), rows, { general: true });
}
