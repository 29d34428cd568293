import { roundToTick } from '../../market-time/levels/price-grid';
import { reachOf } from '../measures';
import type { ConsensusUnit, JournalLevel, JournalPlan, JournalRow, PlanLevel } from '../types';

type NamedPrice = Pick<JournalLevel, 'price' | 'label'>;

/** The levels that a plan adds to its direction. */
export type PlanLevels = Pick<JournalPlan, 'typicalRange' | 'entryLevels' | 'sl' | 'tp'>;

function unitLevels({ bar, label, levels, structure }: JournalRow): readonly NamedPrice[] {
  if (!bar) return [];
  const pivots = [structure?.high, structure?.low].flatMap(pivot =>
    pivot ? [{ price: pivot.price, label: `${pivot.label} ${label}` }] : [],
  );
  return [
    ...levels,
    { price: bar.h, label: `Haut ${label}` },
    { price: bar.l, label: `Bas ${label}` },
    ...pivots,
  ];
}

/**
 * An indicative stop and target for a direction: the nearest levels that are neither at the price nor far from it, else
 * a part of the usual range.
 */
export function planLevels(
  units: readonly ConsensusUnit[],
  core: readonly ConsensusUnit[],
  dayLevels: readonly NamedPrice[],
  { direction, price, tickSize }: { direction: number; price: number; tickSize: number },
): PlanLevels {
  const typicalRange = core.map(({ row }) => row?.range).find(range => range! > 0);
  if (typicalRange === undefined) return {};
  const levels = [...dayLevels, ...units.flatMap(({ row }) => (row ? unitLevels(row) : []))].filter(level =>
    Number.isFinite(level.price),
  );
  const least = Math.max(2 * tickSize, 0.15 * typicalRange);
  const most = 2 * typicalRange;

  function nearest(side: number): NamedPrice | undefined {
    let found: NamedPrice | undefined;
    let shortest = Infinity;
    for (const level of levels) {
      const distance = (level.price - price) * side;
      if (distance < reachOf(least) || reachOf(distance) > most || distance >= shortest) continue;
      found = level;
      shortest = distance;
    }
    return found;
  }

  const planLevel = (at: number, label: string, projected: boolean): PlanLevel => ({
    price: roundToTick(at, tickSize),
    label,
    projected,
  });
  const stop = nearest(-direction);
  const target = nearest(direction);
  return {
    typicalRange,
    entryLevels: levels.map(level => roundToTick(level.price, tickSize)).sort((a, b) => (a - b) * direction),
    // A stop on the level itself would be hit by a mere test of it.
    sl: stop
      ? planLevel(stop.price - direction * tickSize, `Au-delà de ${stop.label}`, false)
      : planLevel(
          price - direction * Math.max(least, 0.5 * typicalRange),
          'Projection · demi-range moyen',
          true,
        ),
    tp: target
      ? planLevel(target.price, target.label, false)
      : planLevel(price + direction * Math.max(least, typicalRange), 'Projection · un range moyen', true),
  };
}

/** What to say of a price that is no longer between the bounds of a range. */
function boundText(price: number, bound: number, location: number): string {
  const isUpper = location > 0;
  if (price === bound) return `Borne ${isUpper ? 'haute' : 'basse'} atteinte`;
  return `Prix ${isUpper ? 'au-dessus' : 'au-dessous'} du range`;
}

/** The plan of units that don't agree: the range in which the price trades, with its bounds for an open position. */
export function rangeOutlook(
  core: readonly (JournalRow | undefined)[],
  price: number | undefined,
  tickSize: number | undefined,
  positionSide = 0,
): JournalPlan {
  const plan: JournalPlan = { label: 'Range / biais partagé', tone: 'neutral', direction: 0 };
  const reference = core.find(row => {
    const { high, low } = row?.rangeBounds ?? {};
    return Number.isFinite(high) && Number.isFinite(low) && high! > low!;
  });
  if (!Number.isFinite(price) || !(tickSize! > 0) || !reference?.rangeBounds) return plan;
  const high = roundToTick(reference.rangeBounds.high, tickSize!);
  const low = roundToTick(reference.rangeBounds.low, tickSize!);
  if (!(high > low)) return plan;

  const { key, label } = reference;
  const location = price! >= high ? 1 : price! <= low ? -1 : 0;
  const ranged: JournalPlan = { ...plan, range: { high, low, key, label, positionSide, location } };
  if (location) return { ...ranged, context: boundText(price!, location > 0 ? high : low, location) };
  if (!positionSide) return ranged;
  const top: PlanLevel = { price: high, label: 'Haut du range' };
  const bottom: PlanLevel = { price: low, label: 'Bas du range' };
  const isLong = positionSide > 0;
  return {
    ...ranged,
    context: `Position ${isLong ? 'Long' : 'Short'} dans le range`,
    tp: isLong ? top : bottom,
    sl: isLong ? bottom : top,
  };
}
