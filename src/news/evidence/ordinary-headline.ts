/*
 * Weighs a headline by the analyst action attached to it or, without one, by its tone. Either path
 * yields a `Subject` with a direction and a relevance, which `headlineEvidence` turns into a
 * weight using the category's setting, the stars and the ranking score. A headline without
 * direction gives no evidence.
 */
import type { BiasEvidence } from '../../journal/adjustments/types';
import type { NewsWeights } from '../../journal/types';
import { issuerOf, newsWeightOf } from '../nasdaq-scope';
import { newsImportance } from '../ranking/importance';
import type { AnalystAction, IndexWeights, NewsArticle } from '../types';

type Subject = Pick<BiasEvidence, 'key' | 'direction' | 'priority' | 'category' | 'signalBasis'> & {
  /** From 0 to 1: how much of its category's weight it can carry. */
  relevance: number;
};

/** A headline of this score weighs in full. */
const fullScore = 65;

function analystSubject(
  item: NewsArticle,
  action: AnalystAction,
  weights?: IndexWeights,
): Subject | undefined {
  const symbol = item.symbols?.[0];
  // Only an explicit false switches the action off; an absent flag leaves it counted.
  if (!symbol || item.analystBiasEnabled === false) return undefined;
  // Spelling is levelled so that "Firm A & Co." and "firm a co" share the key `firmaco`. When no
  // firm is given, the headline itself stands in.
  const firm = (action.firmKey || action.firm || item.headline).toLowerCase().replace(/[^a-z0-9]/g, '');
  // A company weight of 4 or more counts in full. At 2 the share is 0.5, and a mere change of
  // target brings it down to 0.175.
  const share = Math.min(1, Math.max(0, newsWeightOf(symbol, weights)) / 4);
  return {
    key: `analyst:${issuerOf(symbol)}:${firm}`,
    direction: Math.sign(action.direction),
    relevance: action.action === 'target' ? 0.35 * share : share,
    priority: 1,
    category: 'analyst',
    signalBasis:
      action.action === 'upgrade'
        ? 'Upgrade'
        : action.action === 'downgrade'
          ? 'Downgrade'
          : 'Révision de cible',
  };
}

function toneSubject({ tone, symbols, categories, marketCategory }: NewsArticle): Subject {
  const isPolitical = categories?.includes('korvane');
  // The `korvane` category has one key for all its headlines, whatever their symbols. Others are
  // keyed by the issuer of their first symbol, then by market category.
  return {
    key: isPolitical
      ? 'korvane'
      : `headline:${symbols?.length ? issuerOf(symbols[0]) : (marketCategory ?? 'market')}`,
    direction: tone === 'bull' ? 1 : tone === 'bear' ? -1 : 0,
    relevance: isPolitical || marketCategory === 'equity' ? 0.75 : 0.55,
    priority: 0,
    category: 'headlines',
    signalBasis: 'Tonalité estimée de la manchette',
  };
}

/** What a ranked headline weighs by the analyst's action that it tells, or else by its tone. */
export function headlineEvidence(
  item: NewsArticle,
  config: NewsWeights,
  weights?: IndexWeights,
): BiasEvidence | undefined {
  const { analystAction, marketCategory, score, time, headline } = item;
  const subject = analystAction ? analystSubject(item, analystAction, weights) : toneSubject(item);
  // This drops neutral tones, and it applies the category and score conditions to analyst actions
  // too.
  if (!subject?.direction || marketCategory === 'other' || !Number.isFinite(score)) return undefined;
  const { relevance, ...piece } = subject;
  const { stars } = newsImportance(item, weights);
  // A score of 32.5 is half of `fullScore`: with 4 stars and a relevance of 0.75, the weight is
  // 0.75 × 0.8 × 0.5 = 0.3 of the category's. Scores above 65 add nothing, and negative ones count
  // as zero.
  const weight =
    config[piece.category] * relevance * (stars / 5) * Math.min(1, Math.max(0, score!) / fullScore);
  return { ...piece, time: time!, title: headline, weight, stars };
}
