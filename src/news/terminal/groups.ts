/*
 * Sorts rows into the terminal's categories and turns insider declarations into headlines that can
 * go through the same sorting. A declaration is filtered, converted once and then remembered by
 * object, so later calls give back the same headline. The flag set during conversion is what later
 * files the headline under insider.
 */
import { searchText } from '../../shell/values/search-text';
import { ndxNewsWeights } from '../nasdaq-scope';
import type { InsiderTransaction, NewsArticle, NewsRating } from '../types';
import { joined } from '../views/joined';
import type { TerminalCategory } from './settings';

/**
 * Written in lower case without accents, because it is tested on the searchText form of a headline
 * and not on the raw one.
 */
const resultWords =
  /\b(?:earnings|eps|quarterly (?:results|revenue)|guidance|resultats trimestriels|benefice par action)\b/;
const insiderWords =
  /\b(?:insider (?:buying|selling|buys|sells)|form 4|transactions? d[ '’]inities|declaration d[ '’]initie)\b/;
/**
 * Keyed by the declaration object, not its id: a new object with an old id gets a new headline,
 * while one changed in place keeps its first.
 */
const declared = new WeakMap<InsiderTransaction, NewsArticle>();

/** The categories of a row, but for the two that depend on the weights. */
export function newsTerminalGroups(
  row: NewsArticle & { economic?: boolean; rating?: NewsRating },
): TerminalCategory[] {
  const { categories = [], symbols = [] } = row;
  const groups: TerminalCategory[] = [];
  if (row.economic || row.economicRelease || categories.includes('macro') || row.publicCategory === 'macro')
    groups.push('macro');
  // One symbol of the index is enough. Without one, an earnings story gets none of the three
  // groups below.
  if (symbols.some(symbol => ndxNewsWeights.has(symbol))) {
    const words = searchText(row.headline);
    if (categories.includes('earnings') || resultWords.test(words)) groups.push('earnings');
    if (row.analystAction || categories.includes('analyst')) groups.push('analyst');
    if (row.insiderTransaction || row.id?.startsWith('insider:') || insiderWords.test(words))
      groups.push('insider');
  }
  // Taken before top is added, so a five-star story with no group so far ends as top and other.
  const isOther = !groups.length;
  if (row.rating && row.rating.stars >= 4) groups.push('top');
  if (isOther) groups.push('other');
  return groups;
}

function headlineOf(row: InsiderTransaction): NewsArticle {
  const { symbol, firstSeen, transactionDate, publicationDate } = row;
  // A publication date has the precision of a day; without it, firstSeen serves as the time and
  // timeBasis says so.
  return {
    id: `insider:${row.id}`,
    provider: row.source || 'Alpha Vantage',
    symbols: [symbol],
    insiderTransaction: true,
    insiderDirection: row.direction,
    headline: joined([symbol, row.label || 'Transaction d’initié', row.executive || 'Déclarant']),
    summary: joined([
      `Transaction ${transactionDate || 'date non fournie'}`,
      `${row.shares ?? '—'} titres`,
      row.summary,
    ]),
    ...(publicationDate
      ? { articleDate: publicationDate, timePrecision: 'day' }
      : { time: firstSeen, timeBasis: 'first-seen', timePrecision: 'second' }),
    knownAt: firstSeen,
    receivedAt: firstSeen,
    transactionDate,
    link: row.link,
    sourceKind: 'insider-declaration',
  };
}

/** The declarations of the insiders of the Nasdaq-100 as headlines. */
export function terminalInsiderNews(rows: readonly InsiderTransaction[] = []): NewsArticle[] {
  return rows
    .filter(
      ({ symbol, id, firstSeen }) =>
        ndxNewsWeights.has(symbol) && typeof id === 'string' && Number.isFinite(firstSeen),
    )
    .map(row => declared.get(row) ?? declared.set(row, headlineOf(row)).get(row)!);
}
