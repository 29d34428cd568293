import type { MarketState } from '../../feeds/types';
import { journalEntryGuard } from './entry/entry-guards';
import { entryOrderPolicy } from './order-policy';
import type { EntryOrderDecision, EntryWait, JournalEntrySnapshot, TradeIdea } from './types';

/** Longest age in ms of an analysis and of a quote that an order may rest on. */
const freshFor = 15_000;

const wait = (reason: string): EntryWait => ({
  allowed: false,
  conditional: true,
  marketImmediate: false,
  reason,
});

/**
 * Asks again, just before an order is prepared, whether its trade may still be entered and how. It permits no order at
 * a broker.
 */
export function currentJournalEntryPolicy(
  snapshot: JournalEntrySnapshot | undefined,
  { side, durationMs }: Pick<TradeIdea, 'side' | 'durationMs'>,
  state: MarketState | undefined,
  now: number,
): EntryOrderDecision {
  const isCurrent = (time: number) => time <= now && now - time <= freshFor;
  if (!state || !snapshot?.live || snapshot.state !== state || !isCurrent(snapshot.asOf))
    return wait('Analyse d’entrée périmée : actualise le Journal avant de préparer cet ordre.');
  const { last, contract, replayTime } = state;
  const isQuoted =
    last && last.price > 0 && (replayTime === undefined ? isCurrent(last.time) : last.time <= now);
  if (!isQuoted) return wait('Cotation absente ou périmée : attendre une cotation actuelle avant cet ordre.');

  const guard = journalEntryGuard(snapshot, side, last.price, now);
  if (!guard.allowed) return wait(guard.reason);
  const { forecast, fastEntry, confirmation, supports, resistances, wicks } = snapshot;
  const policy = entryOrderPolicy({
    side,
    price: last.price,
    tickSize: contract?.tickSize,
    asOf: now,
    horizonMs: durationMs,
    forecast,
    fastEntry,
    confirmation,
    supports,
    resistances,
    wicks,
  });
  if (!policy.allowed) return policy;
  const atEntry = journalEntryGuard(snapshot, side, policy.entry, now);
  return atEntry.allowed ? policy : wait(atEntry.reason);
}
