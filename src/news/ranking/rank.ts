/*
 * Turns raw headlines into a list of distinct, recent, scored stories. Each article passes the age
 * test, is analysed, then scored by content, index weight and freshness, and finally competes with
 * earlier copies under the same story key. Input articles aren't changed; the rows are copies.
 */
import { calendarDay, dateText, hour, minute, newYorkDate, sessionClock } from '../../market-time/time/clock';
import { type ArticleAnalysis, analysisOf } from '../article/analysis';
import { compareNewsPublication, publicationDay } from '../article/order';
import { newsWeightOf } from '../nasdaq-scope';
import type { IndexWeights, MarketCategory, NewsArticle, RankedArticle } from '../types';
import { newsSourcePriority } from './importance';

/** What each market is called. */
export const marketCategoryLabels: Readonly<Record<MarketCategory, string>> = {
  equity: 'NQ100',
  europe: 'Europe Market',
  asia: 'Asia Market',
  macro: 'Économie',
  korvane: 'Korvane',
  other: 'Autres',
};

const usualHours = 36;
/** How far the clock of a source may be ahead. */
const clockLead = minute;

function ageTest(now: number, maxAgeHours: number | undefined): (article: NewsArticle) => boolean {
  // A missing or non-finite limit means 36 hours; others are held between 1 hour and 366 days.
  const hours = Number.isFinite(maxAgeHours) ? Math.min(24 * 366, Math.max(1, maxAgeHours!)) : usualHours;
  const oldest = now - hours * hour;
  const today = sessionClock(now).date;
  // By default bare dates reach back to yesterday in New York. At 09:00, 36 hours back is 21:00
  // two days earlier, which would let in that whole day.
  const oldestDay =
    hours === usualHours ? dateText(newYorkDate(now) - calendarDay) : sessionClock(oldest).date;
  return article => {
    const { time, timePrecision } = article;
    if (timePrecision !== 'day') return typeof time === 'number' && time >= oldest && time <= now + clockLead;
    const day = publicationDay(article);
    return day !== undefined && day >= oldestDay && day <= today;
  };
}

function ranked(
  article: NewsArticle,
  analysis: ArticleAnalysis,
  now: number,
  weights?: IndexWeights,
): RankedArticle {
  const { symbols, categories, marketCategory, tone, analystAction, points } = analysis;
  const exposure = symbols.reduce((sum, symbol) => sum + newsWeightOf(symbol, weights), 0);
  // The weight's share reaches its cap of 30 at 12 %.
  const importance = points + Math.min(30, 2.5 * exposure);
  const isTimed = article.timePrecision !== 'day';
  // Freshness gives 14 points at publication and about 5.2 after five hours; a time slightly ahead
  // counts as now.
  const score = importance + (isTimed ? 14 * Math.exp(-Math.max(0, now - article.time!) / (5 * hour)) : 0);
  // Many times faster than a spread with further fields.
  const row = Object.assign({}, article, { symbols, categories, marketCategory, tone, importance, score });
  if (analystAction) row.analystAction = analystAction;
  if (!isTimed) delete row.time;
  return row;
}

/** Whether a copy of a story replaces the one that is kept. */
function isBetterCopy(row: RankedArticle, kept: RankedArticle): boolean {
  // The source decides before the score, so an official copy stays even when a newer one scores
  // higher. Licence and link only break a full tie.
  const order = newsSourcePriority(row) - newsSourcePriority(kept) || row.score - kept.score;
  if (order) return order > 0;
  return !kept.licensed && Boolean(row.licensed || (row.link && !kept.link));
}

/**
 * Each recent story once, with its companies, categories, tone and score; the best first. Despite the name it ranks the
 * headlines of all sources.
 */
export function rankIbkrHeadlines(
  headlines: readonly NewsArticle[] | undefined,
  now: number,
  indexWeights?: IndexWeights,
  { maxAgeHours }: { maxAgeHours?: number } = {},
): RankedArticle[] {
  if (!headlines || !Number.isFinite(now)) return [];
  const isRecent = ageTest(now, maxAgeHours);
  const stories = new Map<string, RankedArticle>();
  for (const article of headlines) {
    if (typeof article?.headline !== 'string' || !article.headline.trim()) continue;
    if (article.withdrawn || !isRecent(article)) continue;
    const analysis = analysisOf(article);
    if (analysis.stray) continue;
    const row = ranked(article, analysis, now, indexWeights);
    const earlier = stories.get(analysis.key);
    const kept = !earlier || isBetterCopy(row, earlier) ? row : earlier;
    // Whichever copy wins gets the companies of both, in a new list so that the analysis keeps its
    // own. Importance and score aren't recomputed for the added companies.
    if (earlier) kept.symbols = [...new Set([...earlier.symbols, ...row.symbols])];
    stories.set(analysis.key, kept);
  }
  return [...stories.values()].sort((a, b) => b.score - a.score || compareNewsPublication(a, b));
}
