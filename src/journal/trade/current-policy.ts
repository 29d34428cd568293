import { marketNow } from '../../feeds/market-clock';
import type { LiveMarketState, MarketState } from '../../feeds/types';
import { journalEntryGuard } from './entry/entry-guards';
import { entryOrderPolicy } from './order-policy';
import type { EntryOrderDecision, EntryWait, JournalEntrySnapshot, TradeIdea } from './types';

/** Longest age in ms of an analysis and of a quote that an order may rest on. */
const freshFor = 15_000;

/** How many ms a live trade may be dated ahead of the market's clock, which is itself an estimate. */
export const tradeLead = 1000;

const wait = (reason: string): EntryWait => ({
  allowed: false,
  conditional: true,
  marketImmediate: false,
  reason,
});

/**
 * Asks again, just before an order is prepared, whether its trade may still be entered and how. It permits no order at
 * a broker. `decide` takes the place of the journal's own rule for an entry that was found on another unit.
 */
export function currentJournalEntryPolicy(
  snapshot: JournalEntrySnapshot | undefined,
  { side, durationMs }: Pick<TradeIdea, 'side' | 'durationMs'>,
  state: MarketState | undefined,
  clock: number,
  decide?: (price: number, asOf: number) => EntryOrderDecision,
): EntryOrderDecision {
  const isLive = state !== undefined && state.replayTime === undefined;
  const marketTime = isLive ? marketNow(state as LiveMarketState, clock) : clock;
  // A reading may be dated by either clock, and none may seem to come from the future.
  const now = Math.max(clock, marketTime);
  const isCurrent = (time: number) => time <= now && Math.min(clock, marketTime) - time <= freshFor;
  if (!state || !snapshot?.live || snapshot.state !== state || !isCurrent(snapshot.asOf))
    return wait('Analyse d’entrée périmée : actualise le Journal avant de préparer cet ordre.');
  const { last, contract } = state;
  const age = marketTime - (last?.time ?? Number.NaN);
  const isQuoted = last && last.price > 0 && (isLive ? age >= -tradeLead && age <= freshFor : age >= 0);
  if (!isQuoted) return wait('Cotation absente ou périmée : attendre une cotation actuelle avant cet ordre.');

  const guard = journalEntryGuard(snapshot, side, last.price, now);
  if (!guard.allowed) return wait(guard.reason);
  const { forecast, fastEntry, confirmation, supports, resistances, wicks } = snapshot;
  const policy =
    decide?.(last.price, now) ??
    entryOrderPolicy({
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
