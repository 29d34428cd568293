/*
 * Turns the news into two things on the chart: a banner above the candles and a lane of markers.
 * On each drawing `plan` reads the settings, lets the live or the replay branch choose the news,
 * updates the banner and asks for the lane. `after` then places the banner and fills the lane. The
 * two steps share `marked` and `reserved`, so `after` relies on the `plan` that ran before it.
 * Memos keyed by list identity and by the current second spare the work when nothing has changed.
 */
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { createMemo } from '../../chart/chart-input';
import type { ChartInput, ChartLayer, ChartLayout } from '../../chart/types';
import { paintHidden } from '../../shell/paint';
import type { PublicationCard } from '../chart-economic-alerts';
import type { EarningsResult } from '../evidence/earnings';
import { replayChartNewsWindow } from '../replay/known-news';
import type { ReplayNewsView } from '../replay/replay-news';
import type { NewsArticle } from '../types';
import { type NewsCandidate, newsChartAnchors } from './anchors';
import type { BannerInput, ChartLiveNews } from './banner';
import type { LiveNewsInput } from './live-news';
import { drawNewsMarkers } from './markers';
import type { ChartNewsOptions } from './options';
import { showsNews } from './settings';

/** An announcement of the earnings calendar. */
interface Announcement {
  symbol: string;
  name: string;
  date: string;
  time: number;
  /**
   * True gives the candidate a precision of a day instead of a second.
   */
  dateOnly: boolean;
  source: string;
}

/** What the news on the chart read and do. Unchanged lists must be the same objects. */
export interface NewsLayerParts {
  options: ChartNewsOptions;
  banner: ChartLiveNews;
  lane: HTMLElement;
  /** Every headline, for the markers. */
  headlines(): readonly NewsArticle[];
  /** Each story once, for the banner. */
  ranked(now: number): Pick<LiveNewsInput, 'headlines' | 'providers' | 'weights'>;
  /**
   * Its rows feed both the markers and the banner, and its message goes to the options dialog.
   */
  replayed(now: number, minutes: number): ReplayNewsView;
  publications(now: number): readonly PublicationCard[];
  economy(now: number): readonly CalendarEvent[];
  results(now: number): readonly EarningsResult[] | undefined;
  /**
   * Undefined counts as an empty list.
   */
  announcements(): readonly Announcement[] | undefined;
  open(item: ReactionItem): void;
}

/**
 * Names both the layer and its lane, so `laneTop(id)` finds the lane that `plan` asked for.
 */
const id = 'news';

/**
 * The fixed importance of 70 falls in the medium band of `chartNewsLevel`, which runs from 45 to
 * below 75.
 */
const announced = ({ symbol, name, date, time, dateOnly, source }: Announcement): NewsCandidate => ({
  title: `${symbol} · Annonce de résultats`,
  details: name,
  importance: 70,
  timePrecision: dateOnly ? 'day' : 'second',
  symbol,
  date,
  time,
  source,
});

/** The chart's layer of the news: the banner above the candles and the markers under them. */
export function createNewsLayer(parts: NewsLayerParts): ChartLayer {
  const { options, banner, lane } = parts;
  const memo = createMemo();
  /** What the markers of this drawing stand for. */
  let marked: { candidates: readonly NewsCandidate[]; now: number } | undefined;
  /** The height that the banner takes above the candles. */
  let reserved = 0;

  function planLive(
    { now, endTime, last }: ChartInput,
    hasMarkers: boolean,
    hasBanner: boolean,
  ): BannerInput {
    // Clears what an earlier replay may have left in the dialog.
    options.replayStatus('');
    if (hasMarkers) {
      const [headlines, coming] = [parts.headlines(), parts.announcements()];
      // The joined list keeps its identity until a source list changes; a new array on each
      // drawing would defeat the memo of the anchors.
      marked = {
        now,
        candidates: memo('candidates', [headlines, coming], () => [
          ...headlines,
          ...(coming ?? []).map(announced),
        ]),
      };
    }
    // This comes after the markers are set, so a chart with a fixed end loses its banner but keeps
    // its markers.
    if (endTime !== undefined || !last) return { enabled: false };
    const publications = parts.publications(now);
    // Publications still reach the banner when its news are switched off.
    if (!hasBanner) return { publications };
    // The key is the whole second: 12,345 ms and 12,999 ms both give 12 and share one reading.
    const earnings = memo('results', [Math.floor(now / 1000)], () => parts.results(now));
    return { ...parts.ranked(now), publications, earnings, economy: parts.economy(now) };
  }

  // With neither markers nor banner wanted, the archive is not read at all.
  function planReplay(input: ChartInput, hasMarkers: boolean, hasBanner: boolean): BannerInput {
    if (!hasMarkers && !hasBanner) {
      options.replayStatus('');
      return {};
    }
    // A tick chart looks one past the cutoff: 5000 becomes 5001, while other units keep 5000.
    const viewedEnd =
      input.endTime === undefined ? undefined : input.cutoff + Number(input.unitKey === 'tick');
    // The first candle's time is passed for the markers alone, and is undefined on a chart without
    // candles.
    const span = replayChartNewsWindow(input.now, viewedEnd, hasMarkers ? input.bars[0]?.time : undefined);
    const look = parts.replayed(span.now, span.minutes);
    options.replayStatus(look.message);
    if (hasMarkers) marked = { candidates: look.rows, now: span.now };
    return { headlines: look.rows, now: span.now };
  }

  // Needs `marked` and at least one candle; `after` checks both before it calls.
  function drawLane(layout: ChartLayout, top: number): void {
    const { candidates, now } = marked!;
    const { bars, frame, left, spacing } = layout;
    const { levels } = options.read();
    const last = bars.at(-1)!;
    // The newest tick candle grows with every trade: the second that passes covers that.
    const view = [frame, left, spacing, bars.length, bars[0].time, last.time];
    const anchors = memo('anchors', [...view, candidates, levels, Math.floor(now / 1000)], () => {
      const found = newsChartAnchors(layout, candidates, now, 0, levels);
      // The signature lists what a square shows. When a new second or trade leaves it unchanged,
      // the inner memo hands back the earlier array, so the squares below are not drawn again.
      const signature = found
        .map(({ key, x, importance, tone, title, link }) => [key, x, importance, tone, title, link].join())
        .join();
      return memo('same anchors', [signature], () => found);
    });
    memo('squares', [anchors, top], () => {
      lane.style.top = `${top}px`;
      drawNewsMarkers(lane, anchors, parts.open);
    });
  }

  return {
    id,
    order: 62,
    plan(input, { positionRow }) {
      const settings = options.read();
      const hasMarkers = showsNews(settings) && settings.markers;
      const hasBanner = showsNews(settings) && settings.banner;
      // Must be reset before planning, since the planners set it only when markers are wanted;
      // otherwise the candidates of an earlier drawing would be painted.
      marked = undefined;
      const shown = (input.replay ? planReplay : planLive)(input, hasMarkers, hasBanner);
      // The order of the spread matters: a replay's own `now` replaces the chart's, while the
      // fields after it cannot be overridden. A position row of 20 puts the banner at 22; without
      // one, `top` stays undefined.
      reserved = banner.update({
        now: input.now,
        ...shown,
        replay: input.replay,
        newsEnabled: hasBanner,
        levels: settings.levels,
        top: positionRow ? positionRow + 2 : undefined,
      });
      return { top: reserved, lanes: () => (hasMarkers ? [{ id, order: 90, height: 28 }] : []) };
    },
    after(layout) {
      // Stays undefined without markers, layout or candles, and the lane is then hidden.
      const top = marked && layout?.bars.length ? layout.laneTop(id) : undefined;
      paintHidden(lane, top === undefined);
      if (top !== undefined) drawLane(layout!, top);
      if (!layout) return banner.hide();
      // When the side cards start higher than the banner's reserved height, say 30 against 40, the
      // banner also gets a left edge.
      const standsBesideCards = layout.sideTop < reserved;
      banner.position({
        right: layout.width - layout.right + 8,
        left: standsBesideCards ? layout.left + 4 : undefined,
        below: layout.stripHeight,
      });
    },
  };
}
