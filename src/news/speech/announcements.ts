/*
 * Picks the publications fresh and important enough for the voice and gives each the shape its
 * kind needs. `publishedNews` filters the three sources by age, lifts important economic releases
 * over the threshold, and lets `liveChartNews` rank and merge them; `published` then converts each
 * remaining row.
 */
import { publicationIdentity } from '../../calendar-macro/calendar/event-names';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { economicReleaseValues } from '../../calendar-macro/calendar/values';
import { importantLivePublication, newsLife } from '../../journal/speech/realtime/news';
import type { AnnouncedEvent, PublishedNews } from '../../journal/speech/types';
import { missing } from '../../shell/formats';
import { isTimedBiasNews, type NewsTiming } from '../article/times';
import { type LiveNewsRow, liveChartNews } from '../chart/live-news';
import { asPublished } from '../evidence/earnings';
import type { NewsBiasInputs } from '../evidence/gather';
import { newsImportance } from '../ranking/importance';
import { newsSpeechHeadline } from './headline';

/** The news that are known at a time. */
export interface KnownNews extends Omit<NewsBiasInputs, 'economy' | 'config'> {
  economy: readonly CalendarEvent[];
}

/** Four stars, on the scale of the banner. */
const leastScore = 75;
const fourStarImportance = 80;

/** A publication of the calendar with its stars. */
export const announcedEvent = (event: CalendarEvent): AnnouncedEvent => ({
  ...event,
  stars: newsImportance(event).stars,
});

function published(row: LiveNewsRow): PublishedNews {
  const { time, title, source } = row;
  const told = { time, source, stars: row.importance.stars };
  if (row.kind === 'news') {
    const speech = newsSpeechHeadline(row, title);
    // `translate` stays undefined when the headline is not taken for English, so nothing is asked
    // of the translator.
    return { ...told, kind: 'headline', title, translate: speech && { public: speech.public } };
  }
  if (row.kind === 'earnings')
    return {
      ...told,
      kind: 'earnings',
      symbol: row.symbol!,
      actual: Number(row.actual),
      consensus: Number(row.consensus),
    };
  // The middle value is skipped, and the placeholder for a missing figure becomes `undefined` so
  // that it is not passed on as a result.
  const [forecast, , actual] = economicReleaseValues(row).map(text => (text === missing ? undefined : text));
  const { currency, unit } = row;
  return {
    ...told,
    kind: 'macro',
    identity: publicationIdentity(row),
    title,
    currency,
    actual,
    forecast,
    unit: unit ?? undefined,
  };
}

/** The releases, results and headlines of the last two minutes that are worth interrupting for, each once. */
export function publishedNews(
  { headlines = [], economy, earnings = [], providers, weights }: KnownNews,
  now: number,
): PublishedNews[] {
  // The age limit is strict: a row exactly `newsLife` old is out.
  const isRecent = (row: NewsTiming) => now - row.time! < newsLife && isTimedBiasNews(row, now);
  // An important release with importance 60 or none gets 80, which clears the minimum of 75; one
  // with 90 keeps it. Other releases pass unchanged and must reach the minimum by themselves.
  const raised = (event: CalendarEvent & { importance?: number }) =>
    importantLivePublication(announcedEvent(event))
      ? { ...event, importance: Math.max(fourStarImportance, event.importance ?? 0) }
      : event;
  // Earnings are converted before the age filter, so their age is judged on the published form;
  // the other two are filtered as they come.
  return liveChartNews({
    headlines: headlines.filter(isRecent),
    economy: economy.filter(isRecent).map(raised),
    earnings: earnings.map(asPublished).filter(isRecent),
    providers,
    weights,
    now,
    minimum: leastScore,
  }).map(published);
}
