import type { DecisionCue } from '../types';

/** A price at which a trade call no longer holds, with its name in a sentence. */
export interface BreachedLevel {
  price: number;
  label: string;
}

const isPrice = (price: number | undefined): price is number =>
  price !== undefined && Number.isFinite(price) && price > 0;

const directionOf = ({ side }: DecisionCue) => (side === 'buy' ? 1 : -1);

/** Whether the price has come to the target of a trade call. */
export function reachedTarget(decision: DecisionCue, price: number | undefined): boolean {
  return isPrice(price) && (price - decision.target) * directionOf(decision) >= 0;
}

/** The level of a trade call that the price has broken: its stop first, else the end of the entry's premise. */
export function breachedLevel(decision: DecisionCue, price: number | undefined): BreachedLevel | undefined {
  if (!isPrice(price)) return undefined;
  const direction = directionOf(decision);
  const isBroken = (level: number) => (price - level) * direction <= 0;
  const { entry, stop } = decision;
  if (isBroken(stop)) return { price: stop, label: 'le stop annoncé' };
  const premise = decision.entryPolicy?.invalidationPrice;
  if (!isPrice(premise) || (entry - premise) * direction <= 0 || !isBroken(premise)) return undefined;
  return { price: premise, label: 'le seuil d’invalidation du setup' };
}

/** Whether a trade call that was said is still the journal's call at this price. */
export function decisionStillCurrent(
  previous: DecisionCue,
  current: DecisionCue | undefined,
  price: number | undefined,
): boolean {
  if (current?.side !== previous.side) return false;
  const isOver = (at: number | undefined) => breachedLevel(previous, at) || reachedTarget(previous, at);
  if (isOver(price) || isOver(current.entry)) return false;
  const [said, now] = [previous.sizing ?? {}, current.sizing ?? {}];
  return (['suggested', 'label', 'conditional'] as const).every(field => said[field] === now[field]);
}
