/*
 * Finds the range in which entries are held back and collects the breaks that can open one side of
 * it. The position in the range comes first; without one there is no result, whatever the
 * confirmations would say. Two independent sources are then asked, the plan's regime shift and the
 * row's retest. Both demand a volume of at least unusualRatio times the usual.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { averageBars, unusualRatio } from '../analysis/history-analysis';
import { ratioFormat } from '../formats';
import { average } from '../measures';
import type { JournalPlan, JournalRow } from '../types';
import { candleFrameWindow } from '../unit-window';
import { commentaryRangePosition } from './range-position';
import type { EntryRange, EntryRangeConfirmation } from './types';

const exception = (event: string, ratio: number) =>
  `Exception au milieu du range. ${event}, volume ${ratioFormat(ratio)} fois la moyenne.`;

/** A break of regime that closed on high volume. */
function regimeConfirmation({
  regimeShift,
  regimeConflict,
}: JournalPlan): EntryRangeConfirmation | undefined {
  if (!regimeShift?.active || regimeShift.phase !== 'confirmed' || regimeConflict) return undefined;
  const { entryExtended, volumeRatio, direction, level, confirmedAt, expiresAt } = regimeShift;
  // The negated comparison also turns down an undefined or NaN volumeRatio, which a plain
  // less-than would let through.
  if (entryExtended || !(volumeRatio >= unusualRatio) || confirmedAt === undefined) return undefined;
  return {
    side: direction,
    level,
    confirmedAt,
    expiresAt,
    reason: exception('Rupture prix-volume confirmée en clôture', volumeRatio),
  };
}

const lacksTrades = ({ partial, incomplete }: Bar) => Boolean(partial || incomplete);

/** A return to a broken level that closed beyond it again on high volume. */
function retestConfirmation(row: JournalRow | undefined): EntryRangeConfirmation | undefined {
  const setup = row?.setups?.breakout;
  const closed = row?.averageSource?.closed;
  if (setup?.retestTime === undefined || !closed) return undefined;
  const { level, direction, retestTime } = setup;
  const index = firstBarFrom(closed, retestTime);
  const bar = closed[index];
  // The bar at that index must be the retest bar itself, to the exact time. Multiplying by
  // direction makes one test do for both sides: for a short at level 100, a close at 99 gives (99
  // - 100) * -1 = 1 and passes, while a close on the level gives 0 and fails.
  if (bar?.time !== retestTime || lacksTrades(bar) || !((bar.c - level) * direction > 0)) return undefined;
  // The retest bar stays out of the average it is compared with. Near the start of the series the
  // slice comes out short and fails the next test.
  const before = closed.slice(Math.max(0, index - averageBars), index);
  // One bar that is absent, partial or without a volume leaves no average, since it would distort
  // the usual volume that the retest has to exceed.
  const isWhole = before.length === averageBars && before.every(past => !lacksTrades(past) && past.v! >= 0);
  const usual = isWhole ? average(before, ({ v }) => v) : undefined;
  if (!(usual! > 0) || !(bar.v! >= unusualRatio * usual!)) return undefined;
  const { intervalMs, endFor } = candleFrameWindow(row!.key, closed);
  // The confirmation counts from the end of the retest bar and lasts one more interval.
  const confirmedAt = endFor(bar);
  return {
    side: direction,
    level,
    confirmedAt,
    expiresAt: confirmedAt + intervalMs,
    reason: exception('Retest confirmé en clôture', bar.v! / usual!),
  };
}

/**
 * The range in whose middle third new entries wait, with the breaks that let one side in. `technical` is the plan before
 * its adjustments, `adjusted` the same after them.
 */
export function rangeEntryContext(
  technical: JournalPlan,
  adjusted: JournalPlan,
  row: JournalRow | undefined,
  price: number | undefined,
  now: number,
  tickSize?: number,
): EntryRange | undefined {
  // Ends here only if no plan names a range and neither the technical plan nor the row is at 0. An
  // undefined direction or an absent row doesn't count as neutral.
  if (technical.direction !== 0 && !technical.range && !adjusted.range && row?.direction !== 0)
    return undefined;
  // The direction is set to 0 on a copy, so the position is judged as for a neutral plan even when
  // the adjusted one leans to a side.
  const position = commentaryRangePosition({ ...adjusted, direction: 0 }, row, price, { now, tickSize });
  if (!position) return undefined;
  const { low, high, unit } = position;
  const confirmations = [regimeConfirmation(adjusted), retestConfirmation(row)].filter(
    confirmation => confirmation !== undefined,
  );
  return { low, high, unit, confirmations };
}
