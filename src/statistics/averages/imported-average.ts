/*
 * Feeds the bars of a kept history through a single crossing reader.
 */
import type { Frame } from '../../market-time/types';
import { readImportedSessions } from '../history/imported-sessions';
import type { StatisticsRecord } from '../history/record';
import { type AverageKind, type CrossingCycles, createCrossingReader } from './crossing-cycles';

/** The cycles around an average in a kept history. */
export async function importedAverage(
  record: StatisticsRecord,
  frame: Frame,
  period: string,
  kind: AverageKind,
  length: number,
  report: (percent: number) => void,
): Promise<CrossingCycles> {
  const reader = createCrossingReader(frame, kind, length);
  // The reader outlives each batch, so the average and an open cycle carry on into the next one.
  // Its `add` doesn't use `this` and can be passed on bare.
  await readImportedSessions(record, frame, period, bars => bars.forEach(reader.add), report);
  return reader.result();
}
