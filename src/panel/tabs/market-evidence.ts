import { eventsWithin } from '../../calendar-macro/calendar/event-lists';
import type { MarketEvidence } from '../../journal-tabs/fundamentals/evidence';
import { calendarDay, hour, minute } from '../../market-time/time/clock';
import { newsBiasWindow } from '../../news/article/times';
import { asPublished } from '../../news/evidence/earnings';
import { rankIbkrHeadlines } from '../../news/ranking/rank';
import { hasReplayPublicationTime } from '../../news/replay/known-news';
import type { NewsArticle } from '../../news/types';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import type { Panel } from '../panel';

/** A replay knows the news of as many minutes as the tab "News" shows. */
const replayMinutes = ({ newsTab }: Panel): number => newsTab?.minutes ?? calendarDay / minute;

const replayHeadlines = (panel: Panel, now: number): readonly NewsArticle[] =>
  panel.news?.replayHeadlines(now, replayMinutes(panel)) ?? [];

/** What the news, the releases and the results say about the companies at a time, live or in a replay. */
export function marketEvidence(panel: Panel, now: number): MarketEvidence {
  const { news, economicCalendar, earnings, market, replayMarket } = panel;
  const economy = eventsWithin(economicCalendar?.getEvents() ?? [], now - newsBiasWindow, now + 1);
  if (replayMarket) {
    const maxAgeHours = (replayMinutes(panel) * minute) / hour;
    return {
      headlines: rankIbkrHeadlines(replayHeadlines(panel, now), now, undefined, { maxAgeHours }),
      economy: economy.filter(event => hasReplayPublicationTime(event)),
    };
  }
  const isIndex = market?.contract && isNqHistoryContract(market.contract);
  return {
    ...news?.read(now),
    economy,
    earnings: isIndex ? earnings?.earningsForNewsBias(now).map(asPublished) : [],
  };
}

/** One of these is another object when that evidence has changed. */
export function marketVersions(panel: Panel, now: number): unknown[] {
  const { news, economicCalendar, earnings, replayMarket } = panel;
  const live = replayMarket ? undefined : news?.read(now);
  return [
    replayMarket ? replayHeadlines(panel, now) : live?.headlines,
    live?.dailySentiment,
    live?.insiderRows,
    economicCalendar?.getEvents(),
    earnings?.getEarnings(),
  ];
}
