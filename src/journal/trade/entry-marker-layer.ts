import { type ChartInput, type ChartLayer, ranks } from '../../chart/types';
import type { ChartLevel } from '../../market-time/types';
import { journalEntryInvalidated } from './entry/tracked-entry';
import type { TrackedJournalEntry } from './types';

/** Longest time in ms for which a limit counts as confirmed by the last analysis. */
const confirmedFor = 15_000;

/** The price of the followed entry as it stands on the axis now; nothing once it has ended. */
export function journalChartEntryMarker(
  entry: TrackedJournalEntry | undefined,
  { now, price, live }: { now: number; price?: number; live: boolean },
): ChartLevel | undefined {
  if (!live || !entry || entry.retired || !(now >= entry.seenAt)) return undefined;
  if (journalEntryInvalidated(entry, price, now)) return undefined;
  const { side, confirmed, orderType, seenAt } = entry;
  const name = side > 0 ? 'LONG' : 'SHORT';
  const isOrder = confirmed && orderType === 'limit' && now - seenAt <= confirmedFor;
  const tag = isOrder ? `Limite ${name}` : `Entrée ${name} · suivi`;
  const color = side > 0 ? '#79e4ba' : '#ff9eab';
  return { label: tag, tag, price: entry.entry, color, kind: 'journal-limit' };
}

/** The price at which the journal would enter, as long as that entry holds. */
export function entryMarkerLayer(read: (input: ChartInput) => ChartLevel | undefined): ChartLayer {
  return {
    id: 'journal entry',
    order: 60,
    plan(input) {
      const { bars, endTime } = input;
      const level = bars.length && endTime === undefined ? read(input) : undefined;
      return level && { marks: [{ rank: ranks.journalLimit, line: 'over', level }] };
    },
  };
}
