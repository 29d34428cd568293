/*
 * Turns everything the news tells at a given moment into pieces of evidence, then into one bias
 * for the index. `marketNewsBias` fills in the weights and passes what `newsEvidence` collects to
 * `newsBiasOf`. Headlines, earnings results, macro figures, insider context and the daily
 * sentiment each take their own path to a `BiasEvidence`. Headlines have to be weighed first,
 * because results are then adjusted by the guidance found in them. Everything is measured against
 * the same `now`, passed in by the caller.
 */
import { newsBiasOf } from '../../journal/adjustments/news-bias';
import type { BiasEvidence, NewsBias } from '../../journal/adjustments/types';
import { defaultNewsBiasWeights } from '../../journal/analysis/bias-weights';
import type { NewsWeights } from '../../journal/types';
import { articleLink } from '../article/link';
import { isRecentSentiment } from '../article/sentiment-label';
import { isTimedBiasNews } from '../article/times';
import { earningsIndex, type IssuerIndex } from '../nasdaq-scope';
import { newsSpeechHeadline } from '../speech/headline';
import type { IndexWeights, NewsArticle, SentimentSnapshot } from '../types';
import {
  asPublished,
  type EarningsResult,
  earningsHeadlineEvidence,
  earningsReleaseEvidence,
  mergeEarningsGuidance,
} from './earnings';
import { insiderLife, withinInsiderLimit } from './insiders';
import { macroHeadlineEvidence } from './macro-headline';
import { macroReleaseEvidence } from './macro-releases';
import { headlineEvidence } from './ordinary-headline';
import type { MacroRelease } from './release-figure';

/** All that the bias can weigh. */
export interface NewsBiasInputs {
  economy?: readonly MacroRelease[];
  earnings?: readonly EarningsResult[];
  /** As the ranking gives them. */
  headlines?: readonly NewsArticle[];
  /** The context of insiders. */
  corporateEvidence?: readonly BiasEvidence[];
  dailySentiment?: SentimentSnapshot;
  /** The names of the providers by their codes. */
  providers?: Readonly<Record<string, string>>;
  weights?: IndexWeights;
  config?: Partial<NewsWeights>;
}

/**
 * What stays the same for every headline of one call: the merged weights, the issuer index and the
 * moment of reading.
 */
interface Scales extends Pick<NewsBiasInputs, 'providers' | 'weights'> {
  config: NewsWeights;
  index: IssuerIndex;
  now: number;
}

/** A headline is weighed in one way only. */
function weigh(item: NewsArticle, { config, index, weights, now }: Scales): BiasEvidence | undefined {
  // An item with an analyst action skips the macro and earnings paths, even if its headline names
  // an indicator or its categories include earnings.
  if (!item.analystAction) {
    const macro = macroHeadlineEvidence(item, config);
    // A macro piece without `time` holds only its key: the headline names an indicator but tells
    // no usable surprise. It ends here with nothing, so that its tone isn't weighed instead.
    if (macro) return 'time' in macro ? macro : undefined;
    // The earnings path is final too: when it finds nothing, the headline doesn't fall back to its
    // tone.
    if (item.categories?.includes('earnings')) return earningsHeadlineEvidence(item, index, config, now);
  }
  return headlineEvidence(item, config, weights);
}

function headlinePiece(item: NewsArticle, scales: Scales): BiasEvidence | undefined {
  const piece = weigh(item, scales);
  if (!piece) return undefined;
  // A public item is credited to its publisher, another to the display name of its provider. An
  // absent or empty name leaves the provider's code.
  const source = (item.public ? item.publisherName : scales.providers?.[item.provider]) || item.provider;
  return { ...piece, source, link: articleLink(item.link), speechHeadline: newsSpeechHeadline(item) };
}

/** A result gives way to itself adjusted by the latest outlook, even where that makes it smaller. */
function withGuidance(result: BiasEvidence, headlines: readonly BiasEvidence[]): BiasEvidence {
  // Each headline is tried against the result, and those that yield no merge drop out. The newest
  // guidance comes first after the sort; without any, the result stays as it was.
  const merged = headlines.flatMap(headline => mergeEarningsGuidance(result, headline) ?? []);
  return merged.sort((a, b) => b.guidance!.time! - a.guidance!.time!)[0] ?? result;
}

function insiderPieces(context: readonly BiasEvidence[], now: number): BiasEvidence[] {
  // The context comes from the caller, so its kind, points and age are checked again here. Points
  // that aren't finite would spoil the sum that `withinInsiderLimit` divides by.
  const recent = context.filter(
    ({ contextOnly, key, points, time }) =>
      contextOnly &&
      key.startsWith('insider:') &&
      Number.isFinite(points) &&
      time <= now &&
      now - time <= insiderLife,
  );
  // The limit is applied after the filter, so only the pieces that remain share the two points.
  // The fields set here override whatever the caller's pieces carried.
  return withinInsiderLimit(recent).map(piece => ({
    ...piece,
    verified: false,
    priority: 0,
    category: 'headlines',
  }));
}

function sentimentPiece(
  snapshot: SentimentSnapshot | undefined,
  { config, now }: Scales,
): BiasEvidence | undefined {
  if (snapshot?.source !== 'EODHD' || snapshot.basis !== 'daily' || !isRecentSentiment(snapshot, now))
    return undefined;
  const { score, coverage, date, fetchedAt } = snapshot;
  // The test is written as a negation so that a NaN score or coverage fails it too. Coverage may
  // pass 1 by a rounding error, which the `Math.min` below takes back.
  if (!(Math.abs(score) <= 1 && coverage >= 0.3 && coverage <= 1.001)) return undefined;
  // A score of 0.5 with a coverage of 0.6 gives 0.3 of the weight for headlines.
  const points = config.headlines * score * Math.min(1, coverage);
  return {
    key: 'sentiment:eodhd',
    time: fetchedAt,
    title: `Sentiment quotidien EODHD · ${date} · couverture ${(coverage * 100).toFixed(0)} %`,
    points,
    direction: Math.sign(points),
    verified: false,
    contextOnly: true,
    priority: 0,
    category: 'headlines',
    source: 'EODHD',
  };
}

/** Every piece of evidence that the news known at a time give, before it fades and is chosen. */
export function newsEvidence(inputs: NewsBiasInputs, now: number): BiasEvidence[] {
  const { economy = [], earnings = [], headlines = [], corporateEvidence = [], providers, weights } = inputs;
  const config = { ...defaultNewsBiasWeights, ...inputs.config };
  const scales = { config, index: earningsIndex(weights), providers, weights, now };
  // Headlines, the releases attached to them and the check for toned articles all start from this
  // list. An item without a text headline therefore loses its release as well.
  const fresh = headlines.filter(item => isTimedBiasNews(item, now) && typeof item.headline === 'string');
  const told = fresh.flatMap(item => headlinePiece(item, scales) ?? []);
  const results = earnings
    .filter(result => isTimedBiasNews(asPublished(result), now))
    .flatMap(result => earningsReleaseEvidence(result, scales.index, config, now) ?? []);
  // The sentiment of the day sums up these very articles: they would count twice.
  const hasTonedArticles = fresh.some(
    ({ sourceKind, tone }) => sourceKind === 'eodhd-news' && (tone === 'bull' || tone === 'bear'),
  );
  // Neutral articles don't set the snapshot aside; one recent bullish or bearish article from that
  // feed is enough to do so.
  const sentiment = hasTonedArticles ? undefined : sentimentPiece(inputs.dailySentiment, scales);
  // Pieces aren't merged by key here: a release and a headline about the same family both appear
  // under `macro:` and its name. Headlines whose guidance adjusted a result also remain in the
  // list.
  return [
    ...macroReleaseEvidence([...economy, ...fresh.flatMap(item => item.release ?? [])], now, config),
    ...results.map(result => withGuidance(result, told)),
    ...told,
    ...insiderPieces(corporateEvidence, now),
    ...(sentiment ? [sentiment] : []),
  ];
}

/** What the news known at a time say of the Nasdaq-100 together, in points of bias. */
export function marketNewsBias(inputs: NewsBiasInputs, now: number): NewsBias {
  const config = { ...defaultNewsBiasWeights, ...inputs.config };
  // Without a finite time no age can be computed, so nothing is gathered and the bias is asked for
  // as disabled.
  if (!Number.isFinite(now)) return newsBiasOf([], now, { ...config, enabled: false });
  return newsBiasOf(newsEvidence(inputs, now), now, config);
}
