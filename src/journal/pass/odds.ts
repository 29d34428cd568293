import { minute } from '../../market-time/time/clock';
import type { JournalReaders } from '../readers';
import { archiveFrame, sessionOdds } from '../statistics/session-odds';
import type { PassContext, PassMarket, PassUnits } from './record';

const unitKey = (minutes: number) => (minutes < 60 ? `${minutes}m` : `${minutes / 60}h`);

/** How the next candle of a unit usually ended after one like the last, by the trader's archive. */
export function createOddsReader(
  { now, live, nasdaq }: PassMarket,
  units: PassUnits,
  { archive, calendarEvents, isReleaseDate }: JournalReaders,
): PassContext['oddsFor'] {
  const active = archive?.historicalNqArchive();
  // An archive that holds the present would know how the candle ends.
  const isPast = active?.source === 'imported' && now >= Date.parse(active.end ?? '') + minute;
  const counts = live && nasdaq && isPast ? archive?.historicalNqSessionOdds() : undefined;
  if (!active || !counts) return () => undefined;
  return (key, row, recent, durationMs) => {
    const minutes = durationMs === undefined ? archiveFrame(key) : archiveFrame('', durationMs);
    if (minutes === undefined) return undefined;
    const local = archiveFrame(key) === minutes ? row : units.chartRow(unitKey(minutes));
    const fits = recent?.active && archiveFrame(recent.key) === minutes;
    const context = fits ? recent : local.recentContext;
    const odds = sessionOdds(counts, minutes, context, now, {
      events: calendarEvents?.(),
      isReleaseDate,
    });
    return odds && { ...odds, archiveCoverage: active };
  };
}
