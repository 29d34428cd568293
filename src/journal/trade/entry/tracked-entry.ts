import type { EntryProposal } from '../../grades/types';
import type { TrackedJournalEntry, TradeSide } from '../types';

/** What ends a trade that waits or runs. */
export type EntryEnd = 'expired' | 'stop' | 'target' | 'structure';

/** One step of following an entry. */
export interface TrackingStep {
  /** The contract and the settings that the entry is made with. */
  scope: string;
  now: number;
  live: boolean;
  price?: number;
  /** The bias, and the side whose entry has lost its premise. */
  direction?: number;
  invalidatedSide?: TradeSide;
  candidate?: EntryProposal;
}

/** Why an entry has ended; a price on a level has reached it. */
export function journalEntryInvalidated(
  entry: Pick<TrackedJournalEntry, 'side' | 'stop' | 'target' | 'invalidationPrice'> & { expiresAt?: number },
  price: number | undefined,
  now: number,
): EntryEnd | undefined {
  const { side, stop, target, invalidationPrice, expiresAt } = entry;
  if (now >= expiresAt!) return 'expired';
  if (price === undefined || !Number.isFinite(price)) return undefined;
  if ((price - stop) * side <= 0) return 'stop';
  if ((target - price) * side <= 0) return 'target';
  return (price - invalidationPrice!) * side <= 0 ? 'structure' : undefined;
}

/** What makes two proposals the same signal. */
function signalKey({ side, orderType, reference }: EntryProposal): string {
  return JSON.stringify([side, orderType, reference?.kind, reference?.time, reference?.price]);
}

/** The proposal as a new entry, when its levels make a trade that hasn't ended yet. */
function adopt(candidate: EntryProposal, step: TrackingStep): TrackedJournalEntry | undefined {
  const { side, entry, stop, target, durationMs, orderType, invalidationPrice, confirmed } = candidate;
  const { scope, now, price = Number.NaN, direction, invalidatedSide } = step;
  if (direction === -side || invalidatedSide === side || !orderType || !Number.isFinite(price))
    return undefined;
  const areSound = [entry, stop, target, durationMs].every(value => value > 0 && value < Infinity);
  if (!areSound || !((entry - stop) * side > 0) || !((target - entry) * side > 0)) return undefined;
  const adopted: TrackedJournalEntry = {
    scope,
    key: signalKey(candidate),
    side,
    entry,
    stop,
    target,
    invalidationPrice,
    orderType,
    confirmed,
    seenAt: now,
    expiresAt: now + durationMs,
    retired: false,
  };
  return journalEntryInvalidated(adopted, price, now) ? undefined : adopted;
}

/**
 * Follows the entry that was shown: the first levels of a signal stay until its own end, an opposite bias or the loss of
 * its premise. An ended entry is kept, so that the same signal isn't taken again.
 */
export function trackJournalChartEntry(
  previous: TrackedJournalEntry | undefined,
  step: TrackingStep,
): TrackedJournalEntry | undefined {
  const { scope, now, live, price, direction, invalidatedSide, candidate } = step;
  if (!Number.isFinite(now)) return undefined;
  let kept: TrackedJournalEntry | undefined;
  if (previous?.scope === scope && now >= previous.seenAt) {
    const { side } = previous;
    const hasEnded =
      direction === -side ||
      invalidatedSide === side ||
      journalEntryInvalidated(previous, price, now) !== undefined;
    kept = { ...previous, retired: previous.retired || hasEnded, seenAt: now, confirmed: false };
  }
  const adopted = live && candidate ? adopt(candidate, step) : undefined;
  if (!adopted) return kept;
  if (adopted.key !== kept?.key) return adopted;
  return kept.retired ? kept : { ...kept, confirmed: adopted.confirmed && adopted.entry === kept.entry };
}
