import { createMemo } from '../../chart/chart-input';
import type { SourceStep } from '../../chart/chart-source';
import { withSupplementalDailyHistory } from '../../chart/history/supplemental-history';
import type { LiveMarketState } from '../../feeds/types';
import { globexBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ArchiveClient } from './client';
import { isNqHistoryContract } from './nq-contract';

type DailyArchive = Pick<ArchiveClient, 'historicalDailyBars' | 'historicalNqArchive'>;

/** The end of the newest futures day that has ended. */
function lastClose(now: number): number {
  const { start, end } = globexBounds(now);
  return end <= now ? end : globexBounds(start - 1).end;
}

/** The archive's days as the chart shows bars of another provider. */
function borrowedDays(archive: DailyArchive, before: number, wanted: number): Bar[] {
  const isImported = archive.historicalNqArchive().source === 'imported';
  return archive
    .historicalDailyBars(before)
    .bars.slice(-wanted)
    .map(({ time, endTime, o, h, l, c, v }) => ({
      time,
      endTime,
      o,
      h,
      l,
      c,
      v,
      continuous: !isImported,
      fallbackSource: isImported ? 'Archive NQ importée' : 'Archive NQ continue',
      rithmicDailyArchive: true,
    }));
}

/**
 * Completes the daily chart of an NQ contract from the archive. Only Rithmic needs it: the other feeds page back through
 * their own days.
 */
export function archiveDays(archive: DailyArchive, market: () => LiveMarketState | undefined): SourceStep {
  let memo = createMemo();
  let shown: LiveMarketState | undefined;
  return (source, { live, unitKey, now, barCount }) => {
    const state = market();
    if (!live || unitKey !== '1d' || state?.feedProvider !== 'rithmic') return source;
    if (!isNqHistoryContract(state.contract)) return source;
    if (shown !== state) {
      shown = state;
      memo = createMemo();
    }
    const before = lastClose(now);
    const { revision, pending, error } = archive.historicalNqArchive();
    const bars = memo('days', [before, barCount, revision, pending, error], () =>
      borrowedDays(archive, before, barCount),
    );
    const { closed, current, chartArchive } = source;
    // The lists keep their identity while nothing changed, or every study of the chart would start again.
    const lists = memo(
      'lists',
      [bars, barCount, closed, closed.length, source.revision, current?.time, chartArchive],
      () => {
        const { closed, chartArchive } = withSupplementalDailyHistory(source, bars, barCount);
        return { closed, chartArchive };
      },
    );
    return { ...source, ...lists, rithmicDailyArchive: { bars, pending, error } };
  };
}
