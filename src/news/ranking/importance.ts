/*
 * Rates news for the Nasdaq-100 in stars, chooses between copies of an item by source, and draws
 * the rating into a page element. Each rule that applies gives a floor, a least number of stars
 * with its reason. The highest floor sets the stars, while the reasons of all floors are kept for
 * the tooltip. Weights come from the caller when given, else from the built-in roster.
 */
import { newsWeightOf } from '../nasdaq-scope';
import type { AnalystAction, IndexWeights, NewsRating } from '../types';

/** What is read of an article, a release or a result to rate it. */
export interface RatedItem {
  headline?: string;
  title?: string;
  categories?: readonly string[];
  importance?: number;
  currency?: string;
  impact?: string;
  symbols?: readonly string[];
  symbol?: string;
  kind?: string;
  analystAction?: AnalystAction;
  economicRelease?: boolean;
  publicCategory?: string;
  provider?: string;
  source?: string;
}

/** The least stars that a rule gives, and why. */
type Floor = [stars: number, reason: string];

const macroWord =
  /\b(?:fomc|federal reserve|cpi|pce|nonfarm|payrolls|inflation|taux directeur|ipc|pib|gdp|pmi|ism)\b/i;
/**
 * Looked at only once an item counts as macro, so a word found here but not in `macroWord` isn't
 * enough: "Fed rate decision due" without a currency or macro category gets no macro floor.
 */
const majorWord =
  /\b(?:fomc|federal funds|fed (?:interest )?rate|cpi|pce|nonfarm|nfp|payrolls|taux directeur|ipc)\b/i;
const resultsWord = /\b(?:earnings|guidance|r[ée]sultats)\b/i;
const heavyWeight = 5;

/**
 * The first rule that fits decides, so a major word gives 5 stars even when the source states a
 * lower impact.
 */
function macroFloor({ categories, currency, impact }: RatedItem, title: string): Floor | undefined {
  if (!categories?.includes('macro') && !currency && !macroWord.test(title)) return undefined;
  if (majorWord.test(title)) return [5, 'Publication monétaire, inflation ou emploi majeure'];
  if (impact === 'High') return [4, 'Impact macro élevé indiqué par la source'];
  return [impact === 'Medium' ? 3 : 2, 'Contexte macroéconomique'];
}

function companyFloors(item: RatedItem, title: string, weights?: IndexWeights): Floor[] {
  // A list in `symbols`, even an empty one, hides `symbol`; the set counts a repeated symbol once.
  const symbols = new Set(item.symbols ?? (item.symbol ? [item.symbol] : []));
  const exposure = [...symbols].reduce((sum, symbol) => sum + Math.max(0, newsWeightOf(symbol, weights)), 0);
  const isHeavy = exposure >= heavyWeight;
  const floors: Floor[] = [];
  // A summed weight of 1 % gives 2 stars, 2 % gives 3 and 5 % gives 4.
  if (exposure > 0)
    floors.push([
      isHeavy ? 4 : exposure >= 2 ? 3 : 2,
      `Poids cumulé dans le Nasdaq-100 ${exposure.toFixed(2)} %`,
    ]);
  if (
    isHeavy &&
    (item.categories?.includes('earnings') || item.kind === 'earnings' || resultsWord.test(title))
  )
    floors.push([5, 'Résultats ou perspectives d’une pondération majeure']);
  if (item.analystAction) floors.push([isHeavy ? 4 : 2, 'Révision d’analyste']);
  return floors;
}

/** Estimates from one to five stars how much an item matters to the Nasdaq-100. */
export function newsImportance(item: RatedItem, weights?: IndexWeights): NewsRating {
  const title = item.headline ?? item.title ?? '';
  // Caps at 100 so that no floor exceeds 5 stars: 150 becomes 100, hence 5, and 20.5 / 20 rounds
  // up to 2. A missing, zero or negative importance adds no floor.
  const supplied = Number.isFinite(item.importance) ? Math.min(100, item.importance!) : 0;
  const floors: Floor[] = [];
  if (supplied > 0)
    floors.push([Math.ceil(supplied / 20), `Importance du classement ${Math.round(supplied)}/100`]);
  const macro = macroFloor(item, title);
  if (macro) floors.push(macro);
  floors.push(...companyFloors(item, title, weights));
  // Keeps the list from being empty, since `Math.max` of nothing is -Infinity and `repeat` would
  // throw.
  if (!floors.length) floors.push([1, 'Pertinence générale ; informations d’importance limitées']);
  const stars = Math.max(...floors.map(([stars]) => stars));
  const reasons = floors.map(([, reason]) => reason);
  return { stars, label: '★'.repeat(stars) + '☆'.repeat(5 - stars), reasons, estimated: true };
}

/** Which copy of an item goes first: 2 for the economy as FXMacroData tells it, 1 as others do, 0 for the rest. */
export function newsSourcePriority(item: Omit<RatedItem, 'importance'>): number {
  const { economicRelease, kind, publicCategory, categories, provider, source } = item;
  if (!economicRelease && kind !== 'macro' && publicCategory !== 'macro' && !categories?.includes('macro'))
    return 0;
  return provider === 'FXMacroData' || String(source).startsWith('FXMacroData') ? 2 : 1;
}

/** Draws a rating as a row of stars; an unchanged one isn't drawn again. */
export function renderNewsRating<Node extends HTMLElement>(
  element: Node,
  { stars, reasons }: NewsRating,
): Node {
  const score = `${stars}/5`;
  const title = [`Importance estimée ${score}`, ...reasons].join(' · ');
  // The title holds the score and all reasons, so an equal title means an equal drawing. Anything
  // else that sets this title would stop the redraw.
  if (element.title === title) return element;
  const span = (className: string, textContent: string) =>
    Object.assign(element.ownerDocument.createElement('span'), { className, textContent });
  element.classList.add('news-star-rating');
  element.title = title;
  element.setAttribute('role', 'img');
  element.setAttribute('aria-label', `Importance estimée ${stars} sur 5`);
  element.replaceChildren(
    span('news-stars-filled', '★'.repeat(stars)),
    span('news-stars-empty', '☆'.repeat(5 - stars)),
    span('news-stars-score', score),
  );
  return element;
}
