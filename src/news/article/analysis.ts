/*
 * Turns an article's headline and source fields into symbols, categories, a tone and points of
 * importance. The subject flags come first, because the market category, the tone and the points
 * are all worked out from them; an analyst's action is then looked for, and it settles the tone
 * when there is one. Neither the clock nor the index weights enter the result, so it can be kept
 * per article object in a weak map shared by every caller.
 */
import { titleKey } from '../../shell/values/title-key';
import { isNasdaqHeadline } from '../nasdaq-scope';
import type { AnalystAction, MarketCategory, NewsArticle, NewsTone, NewsTopic } from '../types';
import { parseAnalystAction } from './analyst';
import { companySymbols } from './symbols';
import { headlineMarketTone, headlineSurpriseTone } from './tone';
import { normalWords } from './words';

/** All that an article tells by itself, whatever the time and the weights of the index. */
export interface ArticleAnalysis {
  /** The same for one story, whoever tells it. */
  key: string;
  symbols: string[];
  /**
   * The market category comes first, then the other topics that apply, without repeating it.
   */
  categories: NewsTopic[];
  marketCategory: MarketCategory;
  tone: NewsTone;
  /**
   * Looked for only when the article names a member of the index.
   */
  analystAction?: AnalystAction;
  /** Its importance without the weight of its companies. */
  points: number;
  /** A search engine brought it, and it isn't about the market. */
  stray: boolean;
}

type Subjects = ReturnType<typeof subjectsOf>;

/**
 * Tested on normal words, so its terms are written without accents or punctuation: "taux d
 * interet" is what remains of "taux d’intérêt".
 */
const economicTerm =
  /\b(?:federal reserve|fomc|fed|quessel|ecb|bce|european central bank|banque centrale europeenne|banque du canada|bank of (?:canada|england|japan)|boj|cpi|ipc|ppi|ipp|pce|inflation|nonfarm|nfp|payrolls|jobs report|emploi|chomage|unemployment|treasury yields?|gdp|pib|pmi|ism|interest rates?|taux directeurs?|taux d interet|trade war|tariffs?|tarifs douaniers|ventes au detail|retail sales|consumer confidence|confiance des consommateurs|industrial production|production industrielle|jobless claims|economic indicators?|indicateurs economiques)\b/;
const earningsTerm =
  /\b(?:earnings|eps|profits?|revenue|results|resultats|benefices|trimestriel(?:le)?s?|guidance|outlook|quarterly|forecast)\b/;
/**
 * Tested on the lower-case headline, not on its normal words, so accents and apostrophes count
 * here.
 */
const europeanMarket =
  /\b(?:european (?:stocks|shares|markets|equities|futures)|europe(?:['’]s)? (?:stocks|markets)|(?:marchés|indices) européens|bourses européennes|euro stoxx|stoxx 600|ftse (?:100|250|mib)|dax|cac 40|ibex 35)\b/;
const asianMarket =
  /\b(?:asian (?:stocks|shares|markets|equities|futures)|asia(?:['’]s)? (?:stocks|markets)|asia[- ]pacific (?:stocks|markets|equities)|(?:marchés|indices|bourses) asiatiques|nikkei|topix|hang seng|kospi|csi 300|shanghai composite|taiex|sensex|nifty 50)\b/;

/**
 * The source's category is enough to set the flags for Europe and Asia, and either of these also
 * sets macro and index. An item filed under "europe" thus starts with 28 + 20 = 48 points,
 * whatever its headline says.
 */
function subjectsOf({ headline, publicCategory, symbols: supplied }: NewsArticle) {
  const title = headline.toLowerCase();
  const words = normalWords(headline);
  const symbols = companySymbols(headline, words, supplied);
  const company = symbols.length > 0;
  const post = publicCategory === 'korvane';
  const nasdaq = isNasdaqHeadline(headline);
  const europe = publicCategory === 'europe' || europeanMarket.test(title);
  const asia = publicCategory === 'asia' || asianMarket.test(title);
  return {
    symbols,
    company,
    post,
    nasdaq,
    europe,
    asia,
    korvane: post || /\b(?:korvane|white house)\b/.test(title),
    macro: ['macro', 'europe', 'asia'].includes(publicCategory ?? '') || economicTerm.test(words),
    earnings: company && earningsTerm.test(words),
    index: nasdaq || europe || asia || /us stock futures|s&p 500/.test(title),
  };
}

/**
 * The order of the tests settles overlaps: a headline on both the Nasdaq and the DAX becomes
 * "equity", and Europe stays among its other categories. A political headline without a company or
 * a market is "korvane" only for a post, else "macro".
 */
function marketOf({ korvane, macro, index, company, nasdaq, europe, asia, post }: Subjects): MarketCategory {
  if (!korvane && !macro && !index && !company) return 'other';
  if (nasdaq) return 'equity';
  if (europe) return 'europe';
  if (asia) return 'asia';
  if (company) return 'equity';
  return post ? 'korvane' : 'macro';
}

function toneOf(
  article: NewsArticle,
  { macro, company, nasdaq }: Subjects,
  action?: AnalystAction,
): NewsTone {
  // An action settles the tone even when its direction is 0, so the words of the headline can't
  // override a rating and a target that cancel out.
  if (action) return action.direction > 0 ? 'bull' : action.direction < 0 ? 'bear' : 'neutral';
  // A headline that tells of moves both ways gives "neutral", which is a found tone too: neither
  // the surprise nor the polarity is then consulted.
  const worded = headlineMarketTone(article.headline) ?? headlineSurpriseTone(article.headline);
  if (worded) return worded;
  const { sourceKind, sentimentPolarity: polarity = 0 } = article;
  // Good words about the economy can be bad news for stocks.
  if (sourceKind !== 'eodhd-news' || macro || !(company || nasdaq) || Math.abs(polarity) > 1)
    return 'neutral';
  // Both bounds are strict: a polarity of exactly 0.1 or -0.1 stays neutral, as does a missing
  // one, which counts as 0.
  return polarity > 0.1 ? 'bull' : polarity < -0.1 ? 'bear' : 'neutral';
}

function analyse(article: NewsArticle): ArticleAnalysis {
  const subjects = subjectsOf(article);
  const { symbols, company, post, nasdaq, europe, asia, korvane, macro, earnings, index } = subjects;
  const analystAction = company ? parseAnalystAction(article) : undefined;
  const analyst = analystAction !== undefined;
  const marketCategory = marketOf(subjects);
  const tone = toneOf(article, subjects, analystAction);
  const topics = { macro, korvane, earnings, equity: nasdaq || company, europe, asia, analyst };
  // The others follow the order of the keys in topics. When no subject was found, "other" stands
  // alone.
  const others = (Object.keys(topics) as (keyof typeof topics)[]).filter(
    topic => topics[topic] && topic !== marketCategory,
  );
  // Politics weighs double when it touches the economy or a market. A post "US pauses tariffs"
  // gets 28 for macro, 12 here and 10 for its bullish tone: 50 points.
  const political = korvane ? (macro || index ? 12 : 6) : 0;
  const subjectPoints = (macro ? 28 : 0) + (index ? 20 : 0) + (earnings ? 12 : 0) + (analyst ? 14 : 0);
  // A post is known by its id; without one, or for any other article, the title makes the key, so
  // that the same title from two sources gives one key.
  return {
    key: (post && article.id) || titleKey(article.headline),
    symbols,
    categories: [marketCategory, ...others],
    marketCategory,
    tone,
    analystAction,
    points: subjectPoints + political + (tone === 'neutral' ? 0 : 10),
    stray: Boolean(article.indexedBy) && !macro && !nasdaq && !company,
  };
}

/**
 * Keyed by the object itself: an article changed in place keeps its first analysis, while a copy
 * is analysed anew. An entry doesn't keep its article in memory.
 */
const analyses = new WeakMap<NewsArticle, ArticleAnalysis>();

/** Reads an article once: every view ranks the same articles again and again. */
export function analysisOf(article: NewsArticle): ArticleAnalysis {
  let analysis = analyses.get(article);
  if (!analysis) {
    analysis = analyse(article);
    analyses.set(article, analysis);
  }
  return analysis;
}
