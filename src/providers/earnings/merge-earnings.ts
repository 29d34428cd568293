import {
  actualReleaseConsensus,
  actualReleaseTime,
  type EarningsEvent,
  earningNumber,
  slotOf,
  slots,
  unknownSlot,
} from './earnings-event';

/** Where the rows of the Wall Street Horizon calendar say that they come from. */
export const wshSource = 'IBKR · Wall Street Horizon';

const identity = ({ symbol, date }: EarningsEvent) => `${symbol}/${date}`;

/** One record from two of the same result: the newer one, but for what only the older one knows. */
function mergePair(newer: EarningsEvent, older?: EarningsEvent): EarningsEvent {
  const preferred = older && !older.dateOnly && newer.dateOnly ? older : newer;
  const holder = newer.actual === undefined ? older : newer;
  const slotCode = slotOf(preferred) ?? (older && slotOf(older)) ?? slotOf(newer);
  return {
    ...preferred,
    slotCode,
    slot: slotCode && preferred.slot === unknownSlot ? slots[slotCode] : preferred.slot,
    forecast: newer.forecast ?? older?.forecast,
    consensus: newer.consensus ?? older?.consensus,
    actual: newer.actual ?? older?.actual,
    resultSource: newer.resultSource ?? older?.resultSource,
    currency: newer.currency ?? older?.currency,
    releaseTime: holder ? actualReleaseTime(holder) : null,
    actualKnownAt: holder?.actualKnownAt,
    releaseConsensus: holder ? actualReleaseConsensus(holder) : null,
    releaseSource: holder?.releaseSource ?? holder?.resultSource ?? holder?.source,
  };
}

/**
 * The calendar with new rows in it. A fresh download of `replaceSource` takes the place of that source's rows after
 * `today` (YYYY-MM-DD).
 */
export function mergeEarnings(
  current: readonly EarningsEvent[],
  incoming: readonly EarningsEvent[],
  today: string,
  replaceSource?: string,
): EarningsEvent[] {
  const known = new Map(current.map(event => [identity(event), event]));
  const kept = current.filter(({ source, date }) => source !== replaceSource || date <= today);
  const merged = new Map<string, EarningsEvent>();
  for (const event of [...kept, ...incoming]) {
    const key = identity(event);
    merged.set(key, mergePair(event, merged.get(key) ?? known.get(key)));
  }
  return [...merged.values()].sort((a, b) => a.time - b.time || (a.symbol < b.symbol ? -1 : 1));
}

/**
 * The calendar after a reading of the Wall Street Horizon rows from `start` through `end`, which replaces the one before.
 * Results that were looked up for these rows stay: the source may never bring them.
 */
export function replaceWshEarnings(
  current: readonly EarningsEvent[],
  incoming: readonly EarningsEvent[],
  today: string,
  start?: string,
  end?: string,
): EarningsEvent[] {
  const isReplaced = ({ source, date }: EarningsEvent) =>
    source === wshSource && Boolean(start && end) && date >= start! && date <= end!;
  const found = new Map(
    current.filter(event => isReplaced(event) && event.resultSource).map(event => [identity(event), event]),
  );
  const rows = incoming.map(event => {
    const row = {
      ...event,
      forecast: earningNumber(event.forecast),
      consensus: earningNumber(event.consensus),
      actual: earningNumber(event.actual),
    };
    const result = row.actual === undefined ? found.get(identity(row)) : undefined;
    if (!result) return row;
    const { actual, resultSource, releaseTime, releaseConsensus, releaseSource, actualKnownAt } = result;
    return { ...row, actual, resultSource, releaseTime, releaseConsensus, releaseSource, actualKnownAt };
  });
  return mergeEarnings(
    current.filter(event => !isReplaced(event)),
    rows,
    today,
  );
}
