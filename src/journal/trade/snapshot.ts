/*
 * Picks from a finished pass the readings about entries that are wanted after it, or gives
 * undefined when the pass has no trade or no market state.
 */
import type { JournalPass } from '../pass/record';
import type { JournalEntrySnapshot } from './types';

/** What a pass knew about entries, for whoever prepares an order after it. */
export function entrySnapshot({ market, trade }: JournalPass): JournalEntrySnapshot | undefined {
  const { state, now, live } = market;
  // A market that isn't live doesn't end here: `live` goes along as false, and whoever uses the
  // snapshot has to look at it.
  if (!trade || !state) return undefined;
  const { entry, forecast, fastEntry, confirmation, supports, resistances, execution } = trade;
  const { reversal, dailyFibonacci, range } = entry;
  return {
    state,
    asOf: now,
    live,
    forecast: forecast?.visual.forecast,
    reversal,
    dailyFibonacci,
    range,
    fastEntry,
    confirmation,
    supports,
    resistances,
    wicks: execution.bars.slice(-3),
  };
}
