/*
 * Weighs the units of the general horizon against each other and turns the result into a plan with
 * a label, a tone and arguments. Each weighted unit becomes a recap entry, entries with a finite
 * direction are grouped by side, and the heaviest side gives the bias if it holds a majority. Too
 * few directions or no majority lead to a plan of their own, which still carries the recap,
 * highlights and arguments found.
 */
import { defaultBiasWeights, generalBiasFrames } from '../analysis/bias-weights';
import { candleWeightedUnit } from '../analysis/candle-pressure';
import { strongestRecent } from '../analysis/recent-argument';
import { biasStatements } from '../arguments/bias-statements';
import { priceLevelChoices } from '../arguments/level-choices';
import { setupStatements } from '../arguments/setup-statements';
import { journalPercent } from '../formats';
import type { BiasStrength, BiasWeights, JournalPlan, JournalRow } from '../types';
import { frameName } from '../units';
import { biasStrengthLabels, directionLabel } from '../words';
import { type BiasGroup, biasGroups, groupArguments } from './general-arguments';
import { type GeneralMarket, generalHighlights } from './highlights';
import type { RecapUnit } from './types';
import { withShares } from './unit-shares';

/** Units with a direction that a general bias needs, where there are as many. */
const leastUnits = 3;

function trendOf(row: JournalRow | undefined): string {
  if (!row) return 'Unité désactivée';
  const { trend, direction } = row;
  return trend ?? (direction === undefined ? 'Historique insuffisant' : directionLabel(direction));
}

/**
 * An absent row still gives an entry, so a disabled unit stays visible and counted in the recap.
 * The sides draw their arguments from evidence alone; choices adds levels and setups.
 */
function recapUnit(key: string, weight: number, row: JournalRow | undefined): RecapUnit {
  const evidence = biasStatements(row);
  return {
    key,
    ...candleWeightedUnit(row, weight),
    label: frameName(key),
    trend: trendOf(row),
    strength: row?.strength,
    row,
    evidence,
    choices: [...evidence, ...priceLevelChoices(row), ...setupStatements(row)],
  };
}

/**
 * Both borders belong to the higher class: 0.72 is strong and 0.6 is normal, while 0.59 is weak.
 */
function strengthOf(share: number): BiasStrength {
  return share >= 0.72 ? 'strong' : share >= 0.6 ? 'normal' : 'weak';
}

/** The leading argument and the best one against it. */
function briefOf([lead, ...others]: readonly BiasGroup[]) {
  const argued = others.filter(({ evidence }) => evidence.length);
  // For a neutral lead any side with a direction is opposed, and the heavier one wins because the
  // groups come sorted by weight. If the opposite side has no argument, the next side that has one
  // stands in, so a neutral argument may counter a bullish lead.
  const opposed = argued.find(({ direction }) =>
    lead.direction ? direction === -lead.direction : direction,
  );
  const counter = opposed ?? argued[0];
  return [...lead.evidence.slice(0, 1), ...(counter?.evidence.slice(0, 1) ?? [])];
}

/** The bias on which most of the weight of all units agrees, with the arguments of each side. */
export function baseGeneralOutlook(
  rows: readonly JournalRow[],
  market: GeneralMarket = {},
  { horizons }: Pick<BiasWeights, 'horizons'> = defaultBiasWeights,
): JournalPlan {
  // A unit with no weight here fails the > 0 test and is left out. Without a general horizon the
  // recap is empty and the plan ends as unavailable.
  const weights = horizons.general ?? {};
  const recap = withShares(
    generalBiasFrames
      .filter(key => weights[key] > 0)
      .map(key =>
        recapUnit(
          key,
          weights[key],
          rows.find(row => row.key === key),
        ),
      ),
  );
  // Shares are taken from readable units alone, so one without a direction doesn't dilute the
  // majority, though it still counts in recap.length.
  const available = recap.filter(({ direction }) => Number.isFinite(direction));
  const total = available.reduce((sum, { weight }) => sum + weight, 0);
  const groups = biasGroups(available);
  const distribution = total
    ? groups.map(({ name, weight }) => `${name} ${journalPercent(weight / total)}`).join(' · ')
    : '';
  const count = `${available.length}/${recap.length} unités avec un biais`;
  const plan: JournalPlan = {
    context: distribution ? `${distribution} · ${count}` : count,
    recap,
    highlights: generalHighlights(rows, market),
    argumentsFound: groupArguments(groups, total),
  };
  // With one or two weighted units each needs a direction; from three on, three are enough. An
  // empty recap makes the minimum 0, which is why the empty case is tested separately.
  const minimum = Math.min(leastUnits, recap.length);
  if (!available.length || available.length < minimum)
    return {
      ...plan,
      label: 'Biais général indisponible',
      tone: 'neutral',
      brief: [],
      reason: `${available.length}/${minimum} unités nécessaires`,
    };

  // Sorting a copy leaves the groups in their fixed order, and ties keep that order, bullish
  // before bearish before neutral.
  const ranked = groups.toSorted((a, b) => b.weight - a.weight);
  const [lead] = ranked;
  const common = { ...plan, brief: briefOf(ranked), recent: strongestRecent(recap) };
  // At exactly half another side may weigh as much, so 50 of 100 is shared and takes no direction.
  if (lead.weight <= total / 2)
    return {
      ...common,
      label: 'Biais général partagé',
      tone: 'neutral',
      direction: 0,
      strength: 'weak',
      reason: distribution,
    };
  const share = lead.weight / total;
  const strength = strengthOf(share);
  const { direction, title, tone, units } = lead;
  return {
    ...common,
    label: direction ? `${title} ${biasStrengthLabels[strength].toLowerCase()}` : title,
    tone,
    direction,
    strength,
    reason: `${journalPercent(share)} du poids · ${units.length}/${available.length} unités`,
  };
}
