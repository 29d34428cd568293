/*
 * Turns one ranked article into a list item: its market and tickers, the headline, then a small
 * line with publication, known facts and rating. The facts are gathered as optional parts, where
 * one that does not apply is false or empty before the join. The time, the provider names and the
 * weights come from the caller.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { safeNewsLink } from '../../calendar-macro/calendar/links';
import { number, tradeDayClock } from '../../shell/formats';
import { isFinvizNews, publishedAge } from '../article/order';
import { newsImportance } from '../ranking/importance';
import { marketCategoryLabels } from '../ranking/rank';
import type { AnalystAction, IndexWeights, RankedArticle } from '../types';
import { ratingChip } from '../views/chips';
import { joined } from '../views/joined';

const impacts = {
  bull: 'Impact estimé positif',
  bear: 'Impact estimé négatif',
  neutral: 'Impact indéterminé',
};

/**
 * A change of rating needs both ends: with only toRating known, neither is told. A target of 0
 * counts as none.
 */
const analystText = ({ label, firm, fromRating, toRating, target }: AnalystAction) =>
  joined([
    label,
    firm,
    fromRating && toRating && `${fromRating} → ${toRating}`,
    target && `Cible ${number(target)} USD`,
  ]);

function publication({ time, articleDate }: RankedArticle, now: number): TemplateResult {
  // Compared with undefined rather than tested for truth, so that only a missing time falls back
  // to the article's date.
  return time === undefined
    ? html`<time datetime=${articleDate} title="Date de l’article ; l’heure de publication n’est pas fournie par la source.">Article du ${articleDate} · heure indisponible</time>`
    : html`<time datetime=${new Date(time).toISOString()} title="${tradeDayClock(time)} NY">${publishedAge(now, time)}</time>`;
}

/** One headline of the section with all that is known of it. */
export function headlineRow(
  row: RankedArticle,
  now: number,
  providers: Readonly<Record<string, string>>,
  weights: IndexWeights,
): TemplateResult {
  const { headline, provider, symbols, categories, sentimentPolarity } = row;
  const link = safeNewsLink(row.link);
  // Names are looked up for relayed rows only; a code that has no name in the list is shown as it
  // stands.
  const source = (!row.public && !row.licensed && !isFinvizNews(row) && providers[provider]) || provider;
  // Number.isFinite lets a sentiment of 0 through, which a plain truth test would drop. The
  // publisher is left out where it equals the source, so that no name stands twice.
  const facts = joined([
    row.time !== undefined && `${tradeDayClock(row.time)} NY`,
    source,
    row.licensed && 'API sous abonnement',
    row.sourceKind === 'cnbc-tab' && 'titres de l’onglet Chrome',
    row.indexedBy && `via ${row.indexedBy}`,
    row.publisherName !== source && row.publisherName,
    row.archivedBy && `via ${row.archivedBy}`,
    categories.includes('korvane') && 'Korvane',
    categories.includes('earnings') && 'Earnings',
    row.analystAction && analystText(row.analystAction),
    Number.isFinite(sentimentPolarity) && `Sentiment textuel EODHD ${number(sentimentPolarity)} / ±1`,
    impacts[row.tone],
  ]);
  const tickers = html`<span role="group" aria-label="Tickers Nasdaq-100">${symbols.map(symbol => html`<b>${symbol}</b>`)}</span>`;
  return html`<li data-tone=${row.tone}>
    <div class="news-market">${marketCategoryLabels[row.marketCategory]}${symbols.length ? tickers : nothing}</div>
    <div>${link ? html`<a href=${link} target="_blank" rel="noopener noreferrer">${headline}</a>` : html`<span>${headline}</span>`}
      <small>${publication(row, now)} · ${facts} · ${ratingChip(newsImportance(row, weights))}</small></div>
  </li>`;
}
