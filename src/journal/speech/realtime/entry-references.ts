/*
 * Collects the prices where a limit entry could wait, first for longs below the quote, then for
 * shorts above it. Levels, structure, trend line, channel and confirmed setup statements of a row
 * are gathered by `anchorsOf`, and those on the wrong side of the quote are dropped. A volume POC
 * that lies close to one of the remaining prices is put in front of them.
 */
import type { UnitVolumeLevel } from '../../../market-time/levels/unit-volume-levels';
import { type SetupStatement, setupStatements } from '../../arguments/setup-statements';
import type { EntryLevel, TradeSide } from '../../trade/types';
import type { JournalRow } from '../../types';

/** What differs between the levels under a price and those above it. */
const sides = {
  1: { field: 'l', pivot: 'low', pivotName: 'le creux de structure', edge: 'high' },
  [-1]: { field: 'h', pivot: 'high', pivotName: 'le sommet de structure', edge: 'low' },
} as const;

/**
 * A statement without a reaction state passes; one without a direction of 1 or -1 doesn't.
 */
const isConfirmed = ({ direction, reactionState: state }: SetupStatement) =>
  Math.abs(direction ?? 0) === 1 && (state === undefined || state === 'confirmed');

/** Every price that an entry on a side may wait for, the most usual ones first. */
function anchorsOf(row: JournalRow, statements: readonly SetupStatement[], side: TradeSide): EntryLevel[] {
  const { field, pivot, pivotName, edge } = sides[side];
  const { priceLevels, structure, trendLines } = row;
  const swing = structure?.[pivot];
  const trend = trendLines?.lines.find(line => line.field === field);
  const bound = priceLevels?.channel?.[pivot];
  // `filter` makes a new array, so the pushes below leave the row's own levels untouched.
  const anchors: EntryLevel[] = priceLevels?.levels.filter(level => level.field === field) ?? [];
  if (swing) anchors.push({ price: swing.price, time: swing.time, name: pivotName });
  if (trend) anchors.push({ price: trend.level, name: 'la ligne de tendance' });
  if (bound !== undefined) anchors.push({ price: bound, name: 'la borne du canal' });
  // The edge nearest to the quote stands in for a missing price: the high of a zone below, the low
  // of one above. With neither, NaN fails every comparison in `isBeyond` and the anchor drops out.
  for (const { direction, price, [edge]: bound, concept, key, time } of statements)
    if (direction === side)
      anchors.push({ price: price ?? bound ?? Number.NaN, time, name: `le niveau ICT ${concept ?? key}` });
  return anchors;
}

/** The prices below and above the quote that a limit entry may wait for, with the names that the voice gives them. */
export function realtimeEntryReferences(
  row: JournalRow,
  volumes: readonly UnitVolumeLevel[],
  price: number,
  tickSize: number,
): readonly [supports: readonly EntryLevel[], resistances: readonly EntryLevel[]] {
  const tolerance = Math.max(2 * tickSize, 0.15 * (row.range ?? 0));
  const statements = setupStatements(row).filter(isConfirmed);
  const poc = volumes.find(level => level.name.startsWith('POC') && level.price > 0);

  const referencesOf = (side: TradeSide): EntryLevel[] => {
    // At a price of 100, 99 passes for side 1 and 101 for side -1; a level at exactly 100 passes
    // for neither.
    const isBeyond = (level: number) => (price - level) * side > 0;
    const references = anchorsOf(row, statements, side).filter(level => isBeyond(level.price));
    // The POC needs an anchor within the tolerance on the same side; alone it is not offered.
    const isShared =
      poc && isBeyond(poc.price) && references.some(level => Math.abs(level.price - poc.price) <= tolerance);
    return isShared
      ? [{ price: poc.price, name: `le ${poc.name} en confluence` }, ...references]
      : references;
  };
  return [referencesOf(1), referencesOf(-1)];
}
