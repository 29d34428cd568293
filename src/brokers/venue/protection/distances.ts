import type { Contract } from '../../../feeds/types';
import { number } from '../../../shell/formats';
import { allocateBracket } from '../../../trading/risk/orders/bracket-allocation';
import { bracketTicks } from '../../../trading/targets/distances';
import type { BracketLevel } from '../../../trading/targets/types';
import { sentence } from '../sentence';
import type { EntryLot, Planned } from '../types';

const unitSuffixes: Record<string, string> = { points: 'pts', ticks: 'ticks', percent: '%', usd: '$ US' };

/** A number of ticks that the relays can hold. */
const fitsTicks = (ticks: number): boolean => Number.isInteger(ticks) && Math.abs(ticks) <= 2_147_483_647;

/** TP1 20 ticks · SL1 10 pts. */
export const brokerEntryProtectionText = (levels: readonly BracketLevel[]): string =>
  sentence(...levels.map(({ tag, value, unit }) => `${tag} ${number(value)} ${unitSuffixes[unit]}`));

/** What the trader reads of the levels prepared for his next entry. */
export const preparedText = (levels: readonly BracketLevel[]): string =>
  `Préparé pour l’entrée · ${brokerEntryProtectionText(levels)}`;

/** One line for each lot. */
export const lotLines = (lots: readonly EntryLot[]): string[] =>
  lots.map(({ quantity, targetTicks, stopTicks }) =>
    sentence(
      `${quantity} ct`,
      !!targetTicks && `TP ${targetTicks} ticks`,
      !!stopTicks && `SL ${stopTicks} ticks`,
    ),
  );

/**
 * The typed levels, when each is a distance. `existing` is given for an open position: there a level that works already
 * may lie at or beyond the entry, and none counts in per cent.
 */
export function checkDistances(
  levels: BracketLevel[],
  existing?: ReadonlyMap<string, unknown>,
): Planned<{ levels: BracketLevel[] }> {
  const wrong = levels.find(
    ({ tag, value, unit }) =>
      !Number.isFinite(value) ||
      (value <= 0 && !existing?.has(tag)) ||
      !unitSuffixes[unit] ||
      (unit === 'percent' && existing) ||
      (unit === 'ticks' && !fitsTicks(value)),
  );
  return wrong ? { error: `Vérifie la distance de ${wrong.tag}.` } : { levels };
}

/** Shares an entry's contracts among its levels, with their distances in ticks. */
export function brokerEntryProtectionLots(
  levels: readonly BracketLevel[],
  contract: Pick<Contract, 'tickSize' | 'tickValue'>,
  quantity: number,
  reference: number | undefined,
): Planned<{ lots: EntryLot[] }> {
  const groups = allocateBracket(quantity, levels);
  if (!groups.length) return { error: 'Indique un nombre entier de contrats.' };
  const ticksOf = new Map<string | undefined, number>();
  for (const level of levels.filter(({ tag }) => groups.some(({ tp, sl }) => tp === tag || sl === tag))) {
    if (level.unit === 'percent' && !(reference! > 0))
      return {
        error: 'Une cotation ou un prix d’entrée valide est requis pour les distances en pourcentage.',
      };
    const ticks = bracketTicks(level, contract, quantity, reference);
    if (ticks < 1 || !fitsTicks(ticks))
      return { error: `${level.tag} doit donner une distance d’au moins un tick valide.` };
    ticksOf.set(level.tag, ticks);
  }
  const lots = groups.map(({ quantity, tp, sl }) => ({
    quantity,
    targetTicks: ticksOf.get(tp),
    stopTicks: ticksOf.get(sl),
  }));
  return { lots };
}
