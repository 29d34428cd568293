/*
 * Sets up the news banner first and then passes it to a chart layer as one of its options. The
 * layer gets callbacks instead of data, so headlines, releases, cards and earnings are looked up
 * when it asks, from whatever the panel holds then. Banner and layer share one `open`, which leads
 * both to the same news view of an item.
 */
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { setupChartLiveNews } from '../../news/chart/banner';
import { createNewsLayer } from '../../news/chart/layer';
import { setupChartNewsOptions } from '../../news/chart/options';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';
import type { News } from './news';

/** Puts the banner and the markers of the news on the main chart. */
export function wireChartNews(
  panel: Panel,
  news: News,
  releases: (now: number) => readonly CalendarEvent[],
): void {
  const root = $('chart-live-news')!;
  const open = (item: ReactionItem) =>
    panel.openEconomicEventChart?.(item, {
      source: 'chart',
      view: 'news',
      duration: 30,
      windowDocument: root.ownerDocument,
    });
  const banner = setupChartLiveNews(root, {
    redraw: panel.scheduleChartRender,
    open,
    openPublication: () => $('open-economic-calendar')?.click(),
  });
  panel.onPageHide('news banner', banner.dispose);
  // Without a chart this layer is never built, while the banner above still works.
  panel.chart?.layer(
    createNewsLayer({
      options: setupChartNewsOptions($, panel.settings, panel.scheduleChartRender),
      banner,
      lane: $('chart-news-markers')!,
      headlines: news.headlines,
      ranked: news.read,
      // `true` permits the loading of days that the replay lacks.
      replayed: (now, minutes) => news.readReplay(now, minutes, true, 'chart'),
      publications: now => panel.publicationCards?.(now) ?? [],
      economy: releases,
      results: now => panel.earnings?.earningsForNewsBias(now, { refresh: false }),
      announcements: () => panel.earnings?.getEarnings(),
      open,
    }),
  );
}
