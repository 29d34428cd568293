import { calendarDay as day } from '../../../market-time/time/clock';
import { isTime } from '../../reasons/stored-values';
import { journalEntryInvalidated } from '../../trade/entry/tracked-entry';
import type { ConsensusEnd, ConsensusLogRow, ConsensusObservation } from '../types';
import { measured } from './rows';
import type { ConsensusReading } from './setup';

/** Why and when a proposal ends. */
export interface Ending {
  reason: ConsensusEnd;
  time: number;
}

/** Ends after which the same signal opens no other proposal of its side. */
const blockingEnds: readonly (ConsensusEnd | undefined)[] = [
  'stop',
  'target',
  'structure',
  'opposite',
  'expired',
];

/** Whether the signal of an ended proposal may not open another one. */
export const blocksSignal = ({ endReason }: ConsensusLogRow): boolean => blockingEnds.includes(endReason);

/** What ends an open proposal in a pass: its time, the price, its premise, or the consensus. */
export function endingOf(
  row: ConsensusLogRow,
  { time, observed, price, priceTime = time, invalidatedSide }: ConsensusObservation,
  { at, neutral, setup }: ConsensusReading,
): Ending | undefined {
  const { side, start, expiresAt } = row;
  const isPriced = observed && isTime(priceTime) && priceTime <= time && priceTime >= start;
  const reached = journalEntryInvalidated(row, isPriced ? price : undefined, time);
  if (reached) return { reason: reached, time: reached === 'expired' ? expiresAt! : priceTime };
  if (observed && invalidatedSide === side) return { reason: 'structure', time };
  if (neutral) return { reason: 'neutral', time: at };
  return setup?.side === -side ? { reason: 'opposite', time: at } : undefined;
}

/** A proposal with its end. */
export function ended(row: ConsensusLogRow, { reason, time }: Ending): ConsensusLogRow {
  return measured({ ...row, end: Math.max(row.lastSeen, time), endReason: reason });
}

/**
 * A proposal that nobody follows any more, as its window closed or its replay ended, with the end that it has had since;
 * one that may still go on stays open.
 */
export function endedUnseen(row: ConsensusLogRow, now: number): ConsensusLogRow {
  const { mode, lastSeen, expiresAt } = row;
  if (row.end !== undefined || !((expiresAt ?? lastSeen + day) <= now)) return row;
  return mode === 'live' && expiresAt !== undefined
    ? { ...ended(row, { reason: 'expired', time: expiresAt }), blockedSignalKey: row.signalKey }
    : ended(row, { reason: 'interrupted', time: lastSeen });
}
