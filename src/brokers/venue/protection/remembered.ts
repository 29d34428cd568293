/*
 * Remembers TP and SL distances in a storage area, by scope and side of the position, and proposes
 * them again later. Typed and stored rows pass through the same `validLevels`, so what is written
 * has the form that is read. Saving reads, merges and writes under one lock on the key, so two
 * saves can't lose each other's rows.
 */
import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { type ActionResult, accepted, refused } from '../../../trading/action-result';
import { levelTags } from '../../../trading/targets/distances';
import type { BracketLevel } from '../../../trading/targets/types';
import { scopeKey } from '../scope';
import { type BracketPlan, isLocked, levelPrice } from './position-brackets';
import { checkDistances } from './protected-entry';

/**
 * Only the sign of the quantity counts: 1 and 3 long contracts share the ending `:1`, a short ends
 * in `:-1`.
 */
const keyOf = ({ scope, quantity }: BracketPlan) =>
  `ibkrPositionProtection:${scopeKey(scope)}:${Math.sign(quantity)}`;

const isDistance = (level: BracketLevel) => !checkDistances([level], new Map()).error;

function validLevels(stored: unknown): BracketLevel[] {
  const levels: BracketLevel[] = Array.isArray(stored)
    ? stored.filter(level => level && isDistance(level))
    : [];
  // For a repeated tag the last row wins, and a tag without a row yields an empty array that
  // `flatMap` drops.
  return levelTags
    .flatMap(tag => levels.findLast(level => level.tag === tag) ?? [])
    .map(({ tag, value, unit }) => ({ tag, value, unit }));
}

/** Keeps the distances for this account, contract and side. Those of rows that can't be set now stay. */
export async function saveIbkrPositionProtection(
  area: StorageArea,
  plan: BracketPlan,
  levels: readonly BracketLevel[],
): Promise<ActionResult> {
  const key = keyOf(plan);
  try {
    await withLock(key, async () => {
      const before = plan.existing.size ? validLevels((await area.get(key))[key]) : [];
      // Kept rows come after the typed ones, so for a tag found in both the old distance wins when
      // read back.
      await area.set({ [key]: [...validLevels(levels), ...before.filter(({ tag }) => isLocked(plan, tag))] });
    });
    return accepted('Réglages TP/SL mémorisés.');
  } catch {
    return refused('Chrome n’a pas pu mémoriser les réglages TP/SL.');
  }
}

/** The distances to propose. One that would move a working level is left out. */
export async function restoreIbkrPositionProtection(
  area: StorageArea,
  plan: BracketPlan,
  prepared: readonly BracketLevel[] | undefined,
): Promise<BracketLevel[]> {
  const key = keyOf(plan);
  // A failed read proposes nothing, whereas a successful read without this key falls back to
  // `prepared`.
  const stored = await area.get(key).catch(() => undefined);
  return validLevels(stored && (stored[key] ?? prepared)).filter(level => {
    const working = plan.existing.get(level.tag);
    return working ? levelPrice(plan, level) === working.price : !isLocked(plan, level.tag);
  });
}
