import { minute } from '../../market-time/time/clock';
import { defaultNewsBiasWeights } from '../analysis/bias-weights';
import { signed } from '../formats';
import type { NewsWeights } from '../types';
import type { BiasEvidence, NewsBias, NewsCategory, WeighedNews } from './types';

/** After so long a piece of news counts half. */
const halfLives: Readonly<Record<NewsCategory, number>> = {
  majorMacro: 60 * minute,
  otherMacro: 35 * minute,
  topEarnings: 60 * minute,
  otherEarnings: 30 * minute,
  analyst: 30 * minute,
  headlines: 20 * minute,
};

const mostItems = 8;
const mostSilentItems = 3;
const leastPoints = 0.005;
const leastBias = 0.5;

/** A piece of news with its signed points. */
type Scored = BiasEvidence & { points: number };

/** The points that a piece has left; nothing when it isn't known yet or has no size. */
function pointsAt(
  { points, time, category, direction, weight }: BiasEvidence,
  now: number,
): number | undefined {
  if (!(time <= now)) return undefined;
  if (points !== undefined) return Number.isFinite(points) ? points : undefined;
  if (!(weight! >= 0 && weight! < Infinity)) return undefined;
  return direction * weight! * 2 ** ((time - now) / halfLives[category]);
}

/** Whether a piece replaces another one about the same subject: published figures first, then rank, then size. */
function isBetter(item: Scored, known: Scored): boolean {
  const order =
    Number(item.verified ?? false) - Number(known.verified ?? false) ||
    (item.priority ?? 0) - (known.priority ?? 0) ||
    Math.abs(item.points) - Math.abs(known.points);
  return order > 0;
}

/** The best piece of each subject, the most important ones first. */
function candidatesOf(evidence: readonly BiasEvidence[], now: number, weights: NewsWeights): Scored[] {
  const bySubject = new Map<string, Scored>();
  for (const piece of evidence) {
    const points = pointsAt(piece, now);
    if (points === undefined) continue;
    const item = { ...piece, points };
    const known = bySubject.get(item.key);
    if (!known || isBetter(item, known)) bySubject.set(item.key, item);
  }
  return [...bySubject.values()]
    .filter(({ category }) => weights[category] > 0)
    .sort(
      (a, b) =>
        (b.priority ?? 0) - (a.priority ?? 0) || Math.abs(b.points) - Math.abs(a.points) || b.time - a.time,
    );
}

const sizeOf = (items: readonly Scored[]) => items.reduce((sum, { points }) => sum + Math.abs(points), 0);
const scaled = (item: Scored, budget: number, size: number): Scored =>
  size > budget ? { ...item, points: (item.points * budget) / size } : item;

/** Shares out the points: the higher ranks take theirs first, within the limit of each category and of all news. */
function withinBudget(items: readonly Scored[], weights: NewsWeights): Scored[] {
  const left = { ...weights };
  const kept: Scored[] = [];
  const rankOf = ({ priority = 0 }: Scored) => priority;
  for (const rank of new Set(items.map(rankOf))) {
    const group = items.filter(item => rankOf(item) === rank);
    const limited = group.map(item => {
      const { category } = item;
      return scaled(item, left[category], sizeOf(group.filter(other => other.category === category)));
    });
    const size = sizeOf(limited);
    const served = limited.map(item => scaled(item, left.maxAdjustment, size));
    for (const { category, points } of served)
      left[category] = Math.max(0, left[category] - Math.abs(points));
    left.maxAdjustment = Math.max(0, left.maxAdjustment - size);
    kept.push(...served.filter(({ points }) => Math.abs(points) >= leastPoints));
  }
  return kept;
}

/** Weighs recent news into points of bias for the Nasdaq-100 at a time. */
export function newsBiasOf(
  evidence: readonly BiasEvidence[],
  now: number,
  weights: NewsWeights = defaultNewsBiasWeights,
): NewsBias {
  const counts = weights.enabled && weights.maxAdjustment > 0;
  const candidates = counts ? candidatesOf(evidence, now, weights) : [];
  let kept = withinBudget(candidates.filter(({ points }) => points).slice(0, mostItems), weights);
  // Figures as expected move nothing, but the trader sees that they were read.
  if (!kept.length)
    kept = candidates.filter(({ verified, direction }) => verified && !direction).slice(0, mostSilentItems);
  const items: WeighedNews[] = kept.map(item => ({ ...item, pointsLabel: signed(item.points) }));
  const points = items.reduce((sum, item) => sum + item.points, 0);
  const direction = Math.abs(points) < leastBias ? 0 : Math.sign(points);
  return {
    points,
    pointsLabel: signed(points),
    direction,
    label: direction > 0 ? 'haussier' : direction < 0 ? 'baissier' : 'neutre',
    items,
    ceiling: counts ? weights.maxAdjustment : 0,
  };
}
