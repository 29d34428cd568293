/*
 * Reads news, sentiment and economic publications for one pass and puts what arrives into the
 * `HeldData` that the pass carries. Requests go through the pass's `ask`, which fails once the
 * pass is given up, so a late answer changes nothing here. `readNews` sends its requests together
 * and hands their failures back for the caller to judge, while the other two readings throw theirs
 * and otherwise return a report. The planner in `HeldData` is told how each company request ended,
 * since its next pages depend on that.
 */
import { calendarDay } from '../../../market-time/time/clock';
import type { IndexWeights, NewsArticle, SentimentSnapshot } from '../../../news/types';
import type { EodhdQuery } from '../client';
import { parseEodhdNews, utcDay } from '../news/articles';
import { type CompanyNewsTarget, createEodhdCompanyNews, type EodhdCompanyNews } from '../news/company-news';
import { parseEodhdSentiments } from '../news/sentiment';
import type { ChannelReport } from './channels';
import { type EodhdEvent, parseEodhdEconomicEvents, readEconomicWindow } from './economic-events';
import { emptyPool, type NewsPool, withArticles } from './news-pool';

/** All that was read with one key. Only a successful reading replaces a part of it. */
export interface HeldData {
  news: NewsPool;
  planner: EodhdCompanyNews;
  sentiment?: SentimentSnapshot;
  events: readonly EodhdEvent[];
}

/** What the readings of one pass share. */
export interface Pass {
  held: HeldData;
  weights: IndexWeights;
  signal: AbortSignal;
  /** Fails once the pass is given up. */
  ask(route: string, query: EodhdQuery): Promise<unknown>;
}

/** Before the first reading. */
export const noData = (): HeldData => ({ news: emptyPool, planner: createEodhdCompanyNews(), events: [] });

const week = 7 * calendarDay;

/** Reads the general news and those of some companies at once; gives the failures among them. */
export async function readNews(
  { held, signal, ask }: Pass,
  withGeneral: boolean,
  targets: readonly CompanyNewsTarget[],
): Promise<unknown[]> {
  // `undefined` stands for the general request and keeps `asked` in step with `answers`, so that
  // one place fits both.
  const asked = withGeneral ? [undefined, ...targets] : targets;
  const answers = await Promise.allSettled(
    asked.map(async target => {
      const rows = await ask('news', target?.params ?? { limit: 100, offset: 0 });
      // The parser throws unless `rows` is an array, so its length can be read. The planner needs
      // this raw count, not that of the articles kept: fewer than 100 rows end a company's scan.
      return { articles: parseEodhdNews(rows, Date.now(), target), size: (rows as unknown[]).length };
    }),
  );
  // Taking the targets removed them from the planner's queue. They go back before the throw below,
  // or the scan would lose those pages.
  if (signal.aborted) held.planner.restore(targets);
  signal.throwIfAborted();
  const read = { general: [] as NewsArticle[], companies: [] as NewsArticle[] };
  const issues: unknown[] = [];
  for (const [place, answer] of answers.entries()) {
    const target = asked[place];
    if (answer.status === 'rejected') {
      issues.push(answer.reason);
      if (target) held.planner.complete(target, 0, answer.reason);
    } else {
      // Targets of the slow rotation have no scan, so their articles join the general ones.
      read[target?.scan ? 'companies' : 'general'].push(...answer.value.articles);
      if (target) held.planner.complete(target, answer.value.size);
    }
  }
  // One success is enough to update the pool; when every request failed, or none was sent, it
  // stays as it was.
  if (issues.length < asked.length) held.news = withArticles(held.news, read, Date.now());
  return issues;
}

/** Reads the daily sentiment of the index. */
export async function readSentiments({ held, weights, ask }: Pass): Promise<ChannelReport> {
  const now = Date.now();
  const s = [...weights.keys()].map(symbol => `${symbol}.US`).join();
  const answer = await ask('sentiments', { s, from: utcDay(now - week), to: utcDay(now) });
  // An answer without a usable snapshot also replaces the earlier one, by `undefined`; a request
  // or parser that throws leaves it.
  held.sentiment = parseEodhdSentiments(answer, Date.now(), weights);
  if (!held.sentiment) return { state: 'limited', message: 'Aucune agrégation quotidienne récente fournie' };
  const { date, coverage } = held.sentiment;
  return { state: 'verified', message: `${date} · ${Math.round(coverage * 100)} % du poids couvert` };
}

/** Reads the publications from a week ago to a week ahead. */
export async function readEconomy({ held, ask }: Pass): Promise<ChannelReport> {
  // Midnight UTC, so that the window begins and ends on whole days.
  const today = Date.parse(utcDay(Date.now()));
  const page = (query: EodhdQuery) => ask('economic-events', query);
  const { rows, truncated } = await readEconomicWindow(page, today - week, today + week);
  held.events = parseEodhdEconomicEvents(rows, Date.now(), held.events);
  const count = `${held.events.length} publication(s) · USD/CAD/EUR/JPY/CNY/GBP`;
  return truncated
    ? { state: 'limited', message: `${count} · réponse partielle, limite de pagination` }
    : { state: 'verified', message: count };
}
