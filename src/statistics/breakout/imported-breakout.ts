/*
 * Searches a kept history session by session and adds the breakouts to four tallies, so that only
 * counts stay in memory.
 */
import type { Bar, Frame } from '../../market-time/types';
import { readImportedSessions } from '../history/imported-sessions';
import type { StatisticsRecord } from '../history/record';
import type { Direction, MovementUnit } from '../movement';
import { type BreakoutSummary, breakoutEvents, createBreakoutTally } from './breakout-events';

/**
 * The breakouts in a kept history, by direction and measure: reading years of minutes takes long, so one pass serves
 * all four.
 */
export async function importedBreakout(
  record: StatisticsRecord,
  frame: Frame,
  period: string,
  horizon: number,
  report: (percent: number) => void,
): Promise<Record<Direction, Record<MovementUnit, BreakoutSummary>>> {
  // Each measure needs its own tally because its targets and bins differ.
  const both = () => ({ points: createBreakoutTally('points'), percent: createBreakoutTally('percent') });
  const found = { bull: both(), bear: both() };
  const directions = ['bull', 'bear'] as const;
  const measures = ['points', 'percent'] as const;
  let last: Bar | undefined;
  await readImportedSessions(
    record,
    frame,
    period,
    (bars, minutes) => {
      // The search starts at the second bar, so the last bar of the session before goes in front.
      // It only supplies a level and is not counted twice.
      const reference = last ? [last, ...bars] : bars;
      for (const direction of directions)
        for (const measure of measures)
          for (const event of breakoutEvents(reference, minutes, frame, horizon, direction, measure))
            found[direction][measure].add(event);
      // This must follow the loops, which still need the earlier bar. A batch without bars clears
      // it, and the next one then starts without a level.
      last = bars.at(-1);
    },
    report,
  );
  const summaries = ({ points, percent }: ReturnType<typeof both>) => ({
    points: points.summary(),
    percent: percent.summary(),
  });
  return { bull: summaries(found.bull), bear: summaries(found.bear) };
}
