/*
 * Gives the journal and the alerts their readers of the news. Evidence for the bias and
 * announcements for the voice both go through `readKnownNews`, which joins headlines, economic
 * events and earnings for a span of time, live or at the clock of a replay. The evidence is kept
 * between calls, while announcements are gathered anew each time. Alerts run in the panel's own
 * pass and stay silent during a replay.
 */
import { eventsWithin } from '../../calendar-macro/calendar/event-lists';
import type { BiasEvidence } from '../../journal/adjustments/types';
import type { JournalReaders } from '../../journal/readers';
import { newsLife } from '../../journal/speech/realtime/news';
import type { JournalAnnouncements } from '../../journal/speech/types';
import { minute } from '../../market-time/time/clock';
import { isFinvizNews } from '../../news/article/order';
import { newsBiasWindow } from '../../news/article/times';
import { newsEvidence } from '../../news/evidence/gather';
import { rankIbkrHeadlines } from '../../news/ranking/rank';
import { hasReplayPublicationTime } from '../../news/replay/known-news';
import { announcedEvent, type KnownNews, publishedNews } from '../../news/speech/announcements';
import { createNewsTranslator } from '../../news/speech/translator';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** Gives the news to the journal's bias, to its voice and to the alerts. */
export function wireNewsJournal(panel: Panel): void {
  const { journalReaders: readers } = panel;
  readers.newsEvidence = evidenceReader(panel);
  readers.newsTranslator = createNewsTranslator();
  readers.announcements = realtime => readAnnouncements(panel, realtime);

  panel.pass?.add(passOrder.news, 'news alerts', ({ market, now, replay, live }) => {
    if (replay || !market?.contract) return;
    if (live && isNqHistoryContract(market.contract)) void panel.economicCalendar?.refreshForNews(now);
    const news = panel.news?.read(now);
    if (news) panel.alertLog?.recordPublishedNews(market, news, now);
  });
}

/** Between two changes of the news only the clock brings a row in or out: a look every second is enough. */
const isSameSecond = (earlier: number, now: number) => now >= earlier && now - earlier < 1000;

/** What was known of the last `span` ms: live, or at the clock of the replay. */
function readKnownNews(panel: Panel, now: number, span: number): KnownNews {
  const { news, replayMarket } = panel;
  const economy = [
    ...eventsWithin(panel.economicCalendar?.getEvents() ?? [], now - span, now + 1),
    ...(panel.fxMacroSource?.readReleaseWindow(now - span, now) ?? []).map(row => ({ ...row, category: '' })),
  ];
  // A replay asks for earnings with `refresh` off.
  const earnings = panel.earnings?.earningsForNewsBias(now, { refresh: !replayMarket });
  if (!replayMarket) return { ...news?.read(now), economy, earnings };
  // `span` is in ms but the headlines are asked for in minutes, so 1,800,000 becomes 30. The
  // filter then drops rows older than the span.
  const headlines = news?.replayHeadlines(now, span / minute).filter(({ time }) => time! >= now - span);
  return { headlines, economy: economy.filter(event => hasReplayPublicationTime(event)), earnings };
}

function evidenceReader(panel: Panel): JournalReaders['newsEvidence'] {
  // Holds one result only; another config or a switch between live and replay replaces it.
  let last: { sources: unknown[]; now: number; evidence: BiasEvidence[] } | undefined;
  return (now, config) => {
    const { replayMarket } = panel;
    const headlines = replayMarket ? undefined : panel.news?.read(now)?.headlines;
    // Compared by identity and position, so a source must give the same object while it is
    // unchanged, or the evidence is built anew on every call.
    const sources = [replayMarket, headlines, panel.economicCalendar?.getEvents(), config];
    // With evidence built at 10,000, a call at 10,999 reuses it and one at 11,000 builds it again.
    // So does one at 9,999, since a replay's clock may go back. Reuse leaves `last.now` alone, so
    // steady calls can't prolong its life.
    if (
      last &&
      isSameSecond(last.now, now) &&
      last.sources.every((source, place) => source === sources[place])
    )
      return last.evidence;
    const known = readKnownNews(panel, now, newsBiasWindow);
    // Live headlines come from `news.read`; those of a replay are ranked here, after the Finviz
    // rows are taken out.
    if (replayMarket)
      known.headlines = rankIbkrHeadlines(
        known.headlines?.filter(row => !isFinvizNews(row)),
        now,
      );
    last = { sources, now, evidence: newsEvidence({ ...known, config }, now) };
    return last.evidence;
  };
}

function readAnnouncements(panel: Panel, realtime: boolean): JournalAnnouncements | undefined {
  const { economicCalendar: calendar, replayMarket } = panel;
  // A replay needs no contract here, but live announcements do.
  if (!replayMarket && !panel.market?.contract) return undefined;
  const time = replayMarket?.replayTime ?? Date.now();
  const replay = replayMarket !== undefined;
  const events = calendar?.upcomingAnnouncements(time, !replay).map(announcedEvent) ?? [];
  if (!realtime) return { time, replay, events };
  // Not awaited: this call answers with the events already at hand, and a later one finds what the
  // refresh brought.
  if (!replay) void calendar?.refreshForNews(time);
  const known = readKnownNews(panel, time, newsLife);
  // In a replay the earnings are emptied before the news is chosen.
  return { time, replay, events, news: publishedNews(replay ? { ...known, earnings: [] } : known, time) };
}
