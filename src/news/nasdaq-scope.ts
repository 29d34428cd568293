import { ndxConstituents } from '../market-time/nasdaq-roster';
import type { IndexWeights, NewsArticle } from './types';

/** A company of the index; both classes of Alphabet are one. */
export interface IssuerProfile {
  issuer: string;
  /** Its weight in per cent. */
  exposure: number;
  /** From 1, the heaviest. */
  rank: number;
  /** It is among the first ten. */
  top: boolean;
  /** The share of its category's weight that its results can carry. */
  scale: number;
}

/** The issuers by their symbols, the heaviest first. */
export type IssuerIndex = ReadonlyMap<string, IssuerProfile>;

/** The built-in weight of each member of the Nasdaq-100, in per cent. */
export const ndxNewsWeights: IndexWeights = new Map(
  ndxConstituents.map(([symbol, , weight]) => [symbol, weight]),
);

/** The ways to name the Nasdaq, as a pattern. */
export const nasdaqSubject =
  'nasdaq(?:[ \\-\\u2010-\\u2014]?100| composite)?|nq[ \\-\\u2010-\\u2014]?100|ndx|qqq';

// The exchange before a ticker and a web address don't speak of the index.
const nasdaqMention = new RegExp(`\\b(?:${nasdaqSubject})\\b(?!\\s*[:.]\\s*[a-z\\d])`, 'i');
const topCount = 10;
/** So many observed weights are the whole index: a symbol among them that the roster lacks has entered it. */
const wholeIndex = 95;

/** The weight of a symbol: the observed one, else the built-in one, else 0. */
export const newsWeightOf = (symbol: string, weights?: IndexWeights): number =>
  weights?.get(symbol) ?? ndxNewsWeights.get(symbol) ?? 0;

/** The symbol under which a company reports. */
export const issuerOf = (symbol: string): string => (symbol === 'GOOG' ? 'GOOGL' : symbol);

/** Whether a headline names the Nasdaq. */
export const isNasdaqHeadline = (headline: string): boolean => nasdaqMention.test(headline);

function rankIssuers(symbols: Iterable<string>, weights?: IndexWeights): IssuerIndex {
  const exposures = new Map<string, number>();
  for (const symbol of symbols) {
    const observed = weights?.get(symbol);
    const isUsable = typeof observed === 'number' && observed >= 0 && observed <= 100;
    const issuer = issuerOf(symbol);
    exposures.set(issuer, (exposures.get(issuer) ?? 0) + (isUsable ? observed : newsWeightOf(symbol)));
  }
  const ranked = [...exposures]
    .filter(([, exposure]) => exposure > 0)
    .sort(([a, weightA], [b, weightB]) => weightB - weightA || (a < b ? -1 : 1));
  return new Map(
    ranked.map(([issuer, exposure], place) => {
      const top = place < topCount;
      const share = Math.sqrt(exposure / ranked[top ? 0 : topCount][1]);
      const scale = top ? 0.5 + 0.5 * share : 0.35 + 0.65 * share;
      return [issuer, { issuer, exposure, rank: place + 1, top, scale }];
    }),
  );
}

/** Ranks the issuers of the Nasdaq-100 by weight; an observed weight goes before the built-in one. */
export function earningsIndex(weights?: IndexWeights): IssuerIndex {
  const entered = weights && weights.size >= wholeIndex ? weights.keys() : [];
  return rankIssuers(new Set([...ndxNewsWeights.keys(), ...entered]), weights);
}

/** The symbols of the ten heaviest issuers of the built-in roster. */
export function topNasdaqNewsSymbols(weights?: IndexWeights): ReadonlySet<string> {
  const heaviest = [...rankIssuers(ndxNewsWeights.keys(), weights).keys()].slice(0, topCount);
  return new Set(heaviest.flatMap(issuer => (issuer === 'GOOGL' ? ['GOOGL', 'GOOG'] : issuer)));
}

/** The test of a scope: "ndx-top10" for the heaviest issuers, "ndx" for the index and its members, else all news. */
export function nasdaqNewsMatches(
  scope: string | undefined,
  weights?: IndexWeights,
): (row: Pick<NewsArticle, 'headline' | 'symbols'>) => boolean {
  if (scope === 'ndx')
    return ({ headline, symbols = [] }) =>
      symbols.some(symbol => ndxNewsWeights.has(symbol)) || isNasdaqHeadline(headline);
  if (scope !== 'ndx-top10') return () => true;
  const top = topNasdaqNewsSymbols(weights);
  return ({ symbols = [] }) => symbols.some(symbol => top.has(symbol));
}
