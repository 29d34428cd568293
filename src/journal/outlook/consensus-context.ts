/*
 * Merges a plan's units with the reference units and the selected one, then counts the references
 * that share the selected unit's direction. The merged map becomes the detailed list, while a
 * shorter list, with the references first, feeds the count. The count therefore relies on the
 * directions settled during the merge.
 */
import { consensusReferenceFrames } from '../analysis/bias-weights';
import type { ConsensusUnit, JournalPlan, JournalRow } from '../types';
import { frameName } from '../units';
import type { ConsensusContext, ConsensusTimeframe, EntryConfluence } from './types';

/** How many reference units go with the selected unit; nothing when that unit isn't listed. */
export function journalTimeframeConfluence(
  timeframes: readonly ConsensusTimeframe[],
  selectedKey: string | undefined,
): EntryConfluence | undefined {
  const selected = timeframes.find(({ key }) => key === selectedKey);
  if (!selected) return undefined;
  const { key, label, direction } = selected;
  const references = consensusReferenceFrames.filter(reference => reference !== key);
  const goesWith = (reference: string) =>
    timeframes.find(timeframe => timeframe.key === reference)?.direction === direction;
  // A neutral or unread selection counts nobody; without the test on direction, unread references
  // would match an undefined one.
  return {
    key,
    label,
    direction,
    aligned: direction ? references.filter(goesWith).length : 0,
    total: references.length,
    required: Math.floor(references.length / 2) + 1,
  };
}

/** The units of a plan with the reference units and the selected one, which are read where the plan lacks them. */
export function journalConsensusContext(
  plan: JournalPlan,
  selectedKey: string | undefined,
  readUnit: (key: string) => JournalRow | undefined,
): ConsensusContext {
  // The map's insertion order decides the order of the returned units: setting a known key again
  // keeps its place, and added units go to the end.
  const units = new Map<string, ConsensusUnit>(
    (plan.consensus?.units ?? plan.recap ?? []).map(unit => [unit.key, unit]),
  );
  const keys = new Set(consensusReferenceFrames);
  if (selectedKey !== undefined) keys.add(selectedKey);
  const timeframes = [...keys].map((key): ConsensusTimeframe => {
    const known = units.get(key);
    // The plan's own row is used at once only when its direction is a finite number; otherwise the
    // unit is read again, and the plan's row is kept if nothing comes back.
    const row = Number.isFinite(known?.direction) ? known!.row : (readUnit(key) ?? known?.row);
    const direction = known?.direction ?? row?.direction;
    // The zero weights stand before the spread, so an added unit carries no weight while a known
    // one keeps its own. The fields after the spread replace the known ones.
    units.set(key, {
      baseWeight: 0,
      weight: 0,
      effective: 0,
      ...known,
      key,
      label: key === '1d' ? '1 j' : (known?.label ?? frameName(key)),
      row,
      direction,
    });
    return {
      key,
      label: frameName(key).replace(/ continu$/, ''),
      direction,
      selected: key === selectedKey,
    };
  });
  return {
    units: [...units.values()],
    timeframes,
    confluence: journalTimeframeConfluence(timeframes, selectedKey),
  };
}
