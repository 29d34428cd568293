/*
 * Collects earnings results and headlines that fall in the time window and files them by company
 * and block as signed reasons. Results are filed before headlines, because a company with a result
 * takes no earnings signal from the press. Headlines about the market go to a separate list
 * instead. The returned evidence function reads the filed reasons and weakens each by its age when
 * it is asked.
 */
import type { NewsArticle } from '../../../news/types';
import { clamp } from '../../../shell/values/clamp';
import { titleKey } from '../../../shell/values/title-key';
import type { Horizon } from '../horizon';
import type { FlipRules } from './settings';
import type { CompanyBlock, FlipEarnings, FlipEvidence, FlipInput, FlipReason } from './types';

type EventBlock = Exclude<CompanyBlock, 'fundamentals'>;

/** The results and headlines of the event window, sorted to whom they are about. */
export interface FlipEvents {
  evidence(symbol: string, block: EventBlock): FlipEvidence;
  /** The headlines about the market as a whole. */
  reports: NewsArticle[];
  /** EODHD's toned articles are among them: its daily sentiment would count them twice. */
  hasTonedArticles: boolean;
}

/**
 * The dot in the last choice stands for one character, so both "full year" and "full-year" match.
 */
const yearlyWords = /\b(?:annual|fiscal year|yearly|analyst|research report|full.year)\b/i;
const marketTopics = ['macro', 'korvane', 'europe', 'asia'];
/**
 * The zero of a neutral tone also serves as a test: it is falsy, so such articles give no signal
 * and don't count as toned.
 */
const toneSigns = { bull: 1, bear: -1, neutral: 0 };

/** An archive of thousands is read again every minute. */
const titleKeys = new WeakMap<NewsArticle, string>();

/**
 * The key is computed once per article object. The weak map lets an entry go when its article is
 * no longer held elsewhere.
 */
function storyOf(article: NewsArticle): string {
  if (!titleKeys.has(article)) titleKeys.set(article, titleKey(article.headline));
  return titleKeys.get(article)!;
}

/**
 * The medium horizon takes earnings headlines only, the long one analyst actions or a headline
 * with a yearly word. Any other horizon, or none, lets everything through.
 */
function fitsHorizon({ categories, analystAction, headline }: NewsArticle, horizon?: Horizon): boolean {
  if (horizon === 'medium') return categories?.includes('earnings') ?? false;
  return horizon !== 'long' || analystAction !== undefined || yearlyWords.test(headline);
}

function resultReason({
  time,
  actual,
  consensus,
  source,
  publicationDate,
  timeBasis,
}: FlipEarnings): FlipReason {
  // The surprise is measured against a quarter of the consensus: 1.10 against 1.00 gives 0.10 /
  // 0.25 = 0.4, and a deviation of 25 % reaches the limit of 1. The floor of 0.05 avoids a
  // division by zero and keeps a tiny consensus from inflating the signal.
  return {
    label: `BPA ${actual} contre ${consensus} attendu`,
    signal: clamp((actual! - consensus!) / Math.max(0.05, Math.abs(consensus!) * 0.25), -1, 1),
    time: time!,
    source: source || 'Résultat publié',
    publicationDate,
    timeBasis: timeBasis || 'Référence du calendrier, précision de publication à vérifier',
  };
}

/** What a headline says of the companies that it names; of two with one key the newer stands. */
function weigh(article: NewsArticle): { block: EventBlock; key: string; signal: number } | undefined {
  const { analystAction, analystBiasEnabled, headline, categories, tone = 'neutral' } = article;
  // An analyst action is settled here and never falls through to the tone. Its key is the firm, so
  // a later action of the same firm replaces the earlier one for that company.
  if (analystAction) {
    const { action, direction, firm, firmKey } = analystAction;
    if (analystBiasEnabled === false || !direction) return undefined;
    // A changed price target weighs half as much as the other actions, 0.4 against 0.8.
    return {
      block: 'analysts',
      key: firmKey || firm || headline,
      signal: direction * (action === 'target' ? 0.4 : 0.8),
    };
  }
  if (!toneSigns[tone]) return undefined;
  return {
    block: categories?.includes('earnings') ? 'earnings' : 'news',
    key: storyOf(article),
    signal: toneSigns[tone] * 0.6,
  };
}

function isAboutMarket({ analystAction, categories = [] }: NewsArticle): boolean {
  return (
    !analystAction &&
    !categories.includes('earnings') &&
    categories.some(topic => marketTopics.includes(topic))
  );
}

/** Gathers the events that were known and fresh at the time of a reading. */
export function collectEvents(
  { now, earnings = [], headlines = [], providers }: FlipInput,
  { window, halfLife, horizon }: FlipRules,
  roster: ReadonlySet<string>,
): FlipEvents {
  const filed = new Map<string, Map<string, FlipReason>>();
  const isFresh = (time: number | null | undefined) =>
    typeof time === 'number' && time <= now && now - time <= window;
  // A missing time becomes NaN or 0 and so doesn't count as later: only a time known to lie after
  // the reading excludes an event.
  const isLater = (time: unknown) => Number(time) > now;
  function file(symbol: string, block: EventBlock, key: string, reason: FlipReason): void {
    const events = filed.get(`${symbol} ${block}`) ?? new Map<string, FlipReason>();
    filed.set(`${symbol} ${block}`, events);
    // At equal times the event filed last wins.
    if (reason.time >= (events.get(key)?.time ?? -Infinity)) events.set(key, reason);
  }

  const withResult = new Set<string>();
  for (const result of earnings) {
    if (
      !isFresh(result.time) ||
      isLater(result.knownAt) ||
      ![result.actual, result.consensus].every(Number.isFinite)
    )
      continue;
    withResult.add(result.symbol);
    // The fixed key leaves one result per company, the latest in the window.
    file(result.symbol, 'earnings', 'result', resultReason(result));
  }

  const reports: NewsArticle[] = [];
  // The update time is tested as well, so a text revised after the reading can't leak into it.
  const known = headlines.filter(
    ({ time, knownAt, updatedAt }) => isFresh(time) && !isLater(knownAt) && !isLater(updatedAt),
  );
  for (const article of known) {
    const { timePrecision, marketCategory, categories, headline, provider, time } = article;
    // These filters come after the known list is made, so an article skipped here can still count
    // for hasTonedArticles.
    if (timePrecision === 'day' || marketCategory === 'other' || !fitsHorizon(article, horizon)) continue;
    const symbols = article.symbols?.filter(symbol => roster.has(symbol)) ?? [];
    // The market test comes first: a macro headline goes to the reports even if it names companies
    // of the roster. An equity headline joins them only when it names none.
    if (isAboutMarket(article) || (!symbols.length && categories?.includes('equity'))) {
      reports.push(article);
      continue;
    }
    const event = weigh(article);
    if (!event) continue;
    const reason = {
      label: headline,
      signal: event.signal,
      time: time!,
      source: providers?.[provider] ?? provider,
    };
    // One headline is filed for each roster company it names, except that its earnings signal is
    // dropped where a published result exists.
    for (const symbol of symbols)
      if (event.block !== 'earnings' || !withResult.has(symbol)) file(symbol, event.block, event.key, reason);
  }

  return {
    reports,
    hasTonedArticles: known.some(
      ({ sourceKind, tone = 'neutral' }) => sourceKind === 'eodhd-news' && toneSigns[tone],
    ),
    evidence(symbol, block) {
      // The weight halves with each half-life: a signal of 0.8 that is one half-life old counts
      // 0.4. The copies leave the filed reasons unchanged, so repeated calls don't decay them
      // twice.
      const reasons = [...(filed.get(`${symbol} ${block}`)?.values() ?? [])].map(reason => ({
        ...reason,
        signal: reason.signal * 2 ** ((reason.time - now) / halfLife),
      }));
      const total = reasons.reduce((sum, { signal }) => sum + signal, 0);
      // The signal is the mean, so many headlines don't add up beyond the strength of one: 0.4 and
      // -0.2 give 0.1. Without reasons the divisor of 1 yields 0 instead of NaN, and coverage 0
      // tells that apart from a balanced signal.
      return { signal: total / (reasons.length || 1), coverage: reasons.length ? 1 : 0, reasons };
    },
  };
}
