/*
 * Captures the live headlines once a second while no replay runs, and answers which news belongs
 * to a replayed moment. A read joins the current headlines with the macro releases worked out for
 * that moment, then hands both to the archive, which gets its missing days through `loadDay`.
 */
import { replayMacroReleases } from '../../calendar-macro/model/replay-releases';
import { createMemo } from '../../chart/chart-input';
import { minute } from '../../market-time/time/clock';
import { type EconomicEvent, journalEconomicNews } from '../../news/model/economic-news';
import { setupReplayNews } from '../../news/replay/replay-news';
import type { NewsArticle } from '../../news/types';
import { bulkArea } from '../../shell/storage/bulk-area';
import type { Panel } from '../panel';
import type { News } from './news';

/** Keeps the live headlines for later replays, and reads what a replay may know. */
export function wireReplayNews(
  panel: Panel,
  headlines: () => readonly NewsArticle[],
): { read: News['readReplay']; retry(): void } {
  const memo = createMemo();
  function redraw(): void {
    panel.scheduleChartRender();
    panel.scheduleRender();
  }
  const archive = setupReplayNews({
    storage: bulkArea(panel.local),
    loadDay: async (date, signal) => panel.eodhdNews?.replayDay(date, signal),
    redraw,
  });
  panel.ticks.add(1000, 72, 'news archive', () => panel.replayMarket || archive.capture(headlines()));
  panel.onPageHide('news archive', archive.dispose);

  /** The releases known at the last whole second: a chart asks in every frame. */
  function releases(time: number, minutes: number, scope = 'player'): readonly NewsArticle[] {
    // Times 61 000 to 61 999 all become 61 000, so the frames within one second give the memo the
    // same inputs.
    const now = time - (time % 1000);
    const from = now - minutes * minute;
    const calendar = panel.economicCalendar?.getEvents() ?? [];
    return memo(scope, [calendar, now, minutes], () => {
      const observed = (panel.fxMacroSource?.readReleaseWindow(from, now) ?? []).map(row => ({
        ...row,
        category: '',
      }));
      // Only the calendar needs the lower bound here; the observed rows were already asked for
      // from `from` to `now`.
      const events: EconomicEvent[] = [...calendar.filter(({ time }) => time >= from), ...observed];
      return journalEconomicNews(replayMacroReleases(events, now), {
        now,
        from,
        includeDateOnly: false,
      });
    });
  }

  return {
    // The archive's third argument is true only when the caller is active and the EODHD state has
    // both flags set; without that feature both are undefined, which gives false.
    read(now, minutes, active, scope) {
      const { enabled, newsChosen } = panel.eodhdNews?.state() ?? {};
      return archive.read(
        now,
        headlines().concat(releases(now, minutes, scope)),
        Boolean(active && enabled && newsChosen),
        minutes,
        scope,
      );
    },
    retry() {
      archive.retry();
      redraw();
    },
  };
}
