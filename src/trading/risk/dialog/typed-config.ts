import { isRelayKind } from '../brokers';
import { accountRiskReference, exceedsAccountLimit, needsReference, noLimit } from '../limits/limits';
import { validateRisk } from '../limits/validate';
import type { RiskAccountKind, RiskConfig } from '../types';

/** The settings as they stand in the dialog, not yet checked. */
export type TypedRisk = Required<
  Omit<
    RiskConfig,
    'reference' | 'referenceSource' | 'zirivezMllMode' | 'zirivezMll' | 'blockLosingLong' | 'biasHorizon'
  >
> &
  Pick<RiskConfig, 'zirivezMllMode'>;

/** The account for which they were typed. */
export interface TypedFor {
  kind: RiskAccountKind;
  stored: RiskConfig;
  /** As the dialog shows it; of the replay, its starting balance. */
  balance?: number;
}

/** Settings that can be stored, or what is wrong and in which limit. */
export type CheckedRisk =
  { config: RiskConfig } | { config?: undefined; problem: string; limit?: keyof typeof lossLimits };

const lossLimits = {
  trade: 'La limite de perte par trade',
  daily: 'La limite de perte quotidienne',
  maximum: 'La perte totale maximale',
};

function filterProblem({ conditionalEntries, biasProtectionEnabled, biasStrengths }: TypedRisk) {
  for (const side of ['buy', 'sell'] as const) {
    const filter = conditionalEntries[side];
    if (filter?.enabled && !filter.conditions.length)
      return `Ajoute une condition au filtre ${side === 'buy' ? 'Long' : 'Short'} ou décoche-le.`;
  }
  const watchesNothing = biasProtectionEnabled && !Object.keys(biasStrengths).length;
  return watchesNothing ? 'Coche au moins un horizon et une force de biais.' : undefined;
}

/** Makes settings of what the trader typed. Once a limit has fixed a reference balance, it outlives that limit. */
export function checkTypedRisk(typed: TypedRisk, { kind, stored, balance }: TypedFor): CheckedRisk {
  const { zirivezMllMode, zirivezMllAction, trade, daily, gain, maximum: typedMaximum, ...others } = typed;
  const automatic = zirivezMllMode === 'automatic' && kind === 'zirivez';
  const maximum = automatic ? noLimit : typedMaximum;
  const limits = { trade, daily, gain, maximum };
  const referenced = kind !== 'replay' && needsReference(limits);
  const reference =
    kind === 'replay' ? undefined : accountRiskReference(stored, referenced ? balance : undefined);

  // A limit that needs no reference balance leaves it open, and is held against the one that the dialog shows.
  for (const limit of ['trade', 'daily', 'maximum'] as const)
    if (exceedsAccountLimit(limits[limit], reference ?? balance))
      return { limit, problem: `${lossLimits[limit]} ne peut pas dépasser 100 % du compte.` };
  const valid = validateRisk(daily, maximum, reference, typed.duration, typed, typed.technical, gain, trade);
  if (!valid || (referenced && !reference))
    return { problem: 'Vérifie les limites, les plafonds, la durée et le solde de référence du compte.' };
  const problem = filterProblem(typed);
  if (problem) return { problem };

  const config: RiskConfig = { ...others, ...valid };
  if (isRelayKind(kind)) config.gainAction = config.maximumAction = 'block';
  if (automatic) Object.assign(config, { zirivezMllMode: 'automatic', zirivezMllAction });
  if (reference) config.referenceSource = 'account';
  return { config };
}
