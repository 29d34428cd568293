/*
 * Puts a finished weighing of news into words, once as a text to be spoken and once as a summary
 * to be displayed. Both draw on the same items and point labels, but the speech names only the
 * strongest pieces while the display lists them all.
 */
import { signed } from '../formats';
import type { NewsBias, NewsCategory, NewsWeightReading, WeighedNews } from './types';

/** Names of the kinds of news. */
export const newsCategoryLabels: Readonly<Record<NewsCategory, string>> = {
  majorMacro: 'Macro majeure',
  otherMacro: 'Macro secondaire',
  topEarnings: 'Résultats Top 10 Nasdaq-100',
  otherEarnings: 'Autres résultats Nasdaq-100',
  analyst: 'Révisions d’analystes',
  headlines: 'Autres nouvelles',
};

/**
 * A basis without an entry is spoken as it stands.
 */
const spokenBases: Partial<Record<string, string>> = {
  Upgrade: 'Relèvement de recommandation',
  Downgrade: 'Abaissement de recommandation',
};

const mostSpoken = 3;

/**
 * An empty basis falls back to the category name too, hence || and not ??.
 */
const basisOf = ({ signalBasis, category }: WeighedNews) => signalBasis || newsCategoryLabels[category];

/** Says how the news were weighed: the sum, the share of each kind and the three that count most. */
export function journalNewsWeightReading(news: NewsBias | undefined): NewsWeightReading | undefined {
  if (!news?.items.length) return undefined;
  const { items, pointsLabel } = news;
  // A Set keeps the order of first appearance, so the kinds follow the order of the items.
  const categories = [...new Set(items.map(({ category }) => category))].map(category => {
    const points = items.reduce((sum, item) => sum + (item.category === category ? item.points : 0), 0);
    return `${newsCategoryLabels[category]}, ${signed(points)} points.`;
  });
  // The filter drops silent figures and also yields a new array, so the sort leaves the items of
  // the caller in their order.
  const strongest = items
    .filter(({ points }) => points)
    .sort((a, b) => Math.abs(b.points) - Math.abs(a.points))
    .slice(0, mostSpoken);
  const sentences = strongest.map(item => {
    const basis = basisOf(item);
    return `${spokenBases[basis] ?? basis}. ${item.title}. ${item.pointsLabel} points.`;
  });
  return {
    text: [
      `Pondération des nouvelles. Contribution nette ${pointsLabel} points au score du biais.`,
      ...categories,
      ...sentences,
    ].join(' '),
    speechHeadlines: strongest.flatMap(({ speechHeadline }) => speechHeadline ?? []),
    visual: {
      title: 'Nouvelles · pondération du biais',
      summary: [
        `Contribution nette ${pointsLabel} pts`,
        ...items.map(item => {
          const stars = item.stars === undefined ? '' : ` · ${item.stars}/5`;
          return `${basisOf(item)} · ${item.title}${stars} · ${item.pointsLabel} pts`;
        }),
      ],
    },
  };
}
