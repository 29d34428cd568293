import type { RoundTrip } from '../types';

/** Where a trade was made. */
export type JournalSource = 'VevozudU' | 'Replay';

/** The key of a trade's notes and chart. A rewound replay uses its ids again: times and prices tell its trades apart. */
export function tradeJournalKey(
  source: JournalSource,
  scope: string | number,
  { id, contractId, entry, exit }: RoundTrip & { contractId?: string },
): string {
  const identity =
    source === 'VevozudU' ? [contractId, id] : [id, entry.time, entry.price, exit.time, exit.price];
  return `tradeJournal:${JSON.stringify([source, scope, ...identity])}`;
}
