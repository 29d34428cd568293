/*
 * Turns a company profile into lit-html templates: valuation, ratios, analysts, single ratings and
 * history. The views only format what they are given and keep no state. Missing numbers mostly
 * pass through the small formatters at the top, and missing texts through the dash of `figureList`
 * and `cells`, so a sparse profile still gives complete lists and tables.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import type { FinvizValuation, MedianSummary } from '../../providers/finviz/profiles/benchmarks';
import type { CompanyProfile, HistoryRow } from '../../providers/finviz/profiles/profile';
import { figure, signedFigure, times } from '../../providers/fundamentals/analysis/wording';
import { formatFundamental } from '../../providers/fundamentals/reading';
import { plural } from '../../shell/french';
import { toneOf } from '../texts';
import { card, cells, figureList, orMissing, table } from './parts';

const dollars = (value?: number) => formatFundamental('eps', value);
const money = (value?: number) => formatFundamental('marketCap', value);
const multiple = (value?: number) => orMissing(value, times);
/**
 * The value is already in percent points and isn't scaled: 12 gives "12 %", not 1200.
 */
const percent = (value?: number) => orMissing(value, points => `${figure(points)} %`);
const signedPercent = (value?: number) => orMissing(value, points => `${signedFigure(points)} %`);

const frenchNames = new Map([
  ['Buy', 'Achat'],
  ['Hold', 'Conserver'],
  ['Sell', 'Vente'],
  ['Strong Buy', 'Achat fort'],
  ['Strong Sell', 'Vente forte'],
  ['Moderate Buy', 'Achat modéré'],
  ['Moderate Sell', 'Vente modérée'],
  ['Neutral', 'Neutre'],
  ['Outperform', 'Surperformance'],
  ['Underperform', 'Sous-performance'],
  ['Upgrade', 'Relèvement'],
  ['Downgrade', 'Abaissement'],
  ['Reiterated', 'Réitération'],
  ['Initiated', 'Début de couverture'],
  ['Resumed', 'Reprise de couverture'],
  ['Maintained', 'Maintien'],
  ['Reaffirmed', 'Confirmation'],
]);
/**
 * A name outside the map is shown as it came, and an absent one stays undefined so that the list
 * or cell can put its dash. The lookup is exact, capitals included.
 */
const french = (name?: string) => name && (frenchNames.get(name) ?? name);

/** A multiple of the company beside its peers, its industry and its sector. */
export function valuationView(
  { values }: CompanyProfile,
  valuation: FinvizValuation | undefined,
): TemplateResult {
  // Without a valuation everything here is undefined and the peers are empty: the list then shows
  // dashes and insufficient samples, and the peer table is hidden.
  const { value, comparison, industry, sector, peers = [] } = valuation ?? {};
  const median = (found?: MedianSummary) =>
    found ? `${times(found.median)} · ${found.count} titre(s)` : 'Échantillon insuffisant';
  const rows = peers.map(
    peer =>
      html`<tr>${cells([peer.symbol, times(peer.value), money(peer.marketCap), percent(peer.growth)])}</tr>`,
  );
  // The gap to the peers is relative to their median: a multiple of 30 against 25 gives (30 / 25 -
  // 1) * 100 = 20 percent. With a median but no multiple the result is NaN, which `orMissing`
  // turns into a dash.
  return html`${figureList([
    ['Dernier cours Finviz', dollars(values.price)],
    ['Multiple de la société', multiple(value)],
    ['Médiane des pairs Finviz', median(comparison)],
    ['Médiane de l’industrie suivie', median(industry)],
    ['Médiane du secteur suivi', median(sector)],
    ['Écart du multiple vs pairs', signedPercent(comparison && (value! / comparison.median - 1) * 100)],
  ])}
  <details ?hidden=${!rows.length}><summary>Voir les pairs inclus</summary>
    ${table('Pairs listés par Finviz', ['Symbole', 'Multiple', 'Capitalisation', 'Croissance BPA TTM'], rows)}
  </details>`;
}

/** The ratios and amounts of the company. */
export function profileCards({ values, ratios, facts }: CompanyProfile): TemplateResult[] {
  // The two entries from `facts` are shown as they stand, without formatting.
  const size = figureList([
    ['Capitalisation', money(values.marketCap)],
    ['Valeur d’entreprise', money(values.enterpriseValue)],
    ['Dividende versé sur 12 mois', dollars(values.dividend)],
    ['Rendement du dividende', percent(ratios.dividendYield)],
    ['Taux de distribution', percent(ratios.payoutRatio)],
    ['Date ex-dividende', facts['Dividend Ex-Date']],
    ['Résultats · affichage Finviz', facts.Earnings],
  ]);
  const profit = figureList([
    ['ROA', percent(ratios.roa)],
    ['ROE', percent(ratios.roe)],
    ['ROIC', percent(ratios.roic)],
    ['Marge brute', percent(ratios.grossMargin)],
    ['Marge opérationnelle', percent(ratios.operatingMargin)],
    ['Marge nette', percent(ratios.profitMargin)],
    ['Croissance des ventes sur 12 mois', percent(ratios.salesGrowthTtm)],
    ['Croissance du BPA sur 12 mois', percent(ratios.epsGrowthTtm)],
  ]);
  const balance = figureList([
    ['Ratio de liquidité générale', multiple(ratios.currentRatio)],
    ['Ratio de liquidité réduite', multiple(ratios.quickRatio)],
    ['Dette / capitaux propres', multiple(ratios.debtEquity)],
    ['Dette à long terme / capitaux propres', multiple(ratios.ltDebtEquity)],
    ['Part du flottant vendue à découvert', percent(values.shortFloat)],
    [
      'Ratio de rachat des positions vendeuses',
      orMissing(values.shortRatio, days => `${figure(days)} jour${plural(days)}`),
    ],
    ['Actions en circulation', formatFundamental('shares', values.shares)],
  ]);
  return [
    card('Taille et dividende', size),
    card('Rentabilité et croissance', profit),
    card('Bilan et positions vendeuses', balance),
  ];
}

/** What the analysts say together. */
export function analystsView({ analyst }: CompanyProfile): TemplateResult {
  const { consensus, target, upside, count, distribution: votes } = analyst;
  // The tone is taken from the English consensus, before translation. Matching its end lets
  // "Strong Buy" and "Moderate Buy" count like "Buy"; "Hold" stays without a tone. A missing
  // upside counts as 0 for its tone, while its text is a dash.
  return figureList([
    [
      'Consensus Finviz',
      french(consensus),
      consensus?.endsWith('Buy') ? 'bull' : consensus?.endsWith('Sell') ? 'bear' : undefined,
    ],
    ['Objectif moyen', dollars(target)],
    ['Écart objectif / dernier cours', signedPercent(upside), toneOf(upside ?? 0)],
    ['Analystes', figure(count)],
    ['Répartition', votes && `${votes.buy} achat · ${votes.hold} conservation · ${votes.sell} vente`],
  ]);
}

/** The steps of single analysts. */
export function ratingsView({ ratings }: CompanyProfile): TemplateResult {
  // Joins the ends that exist: "Conserver" and "Achat" give "Conserver → Achat", a single end
  // stands alone. With no end the result is an empty string, so the cell stays blank instead of
  // showing a dash.
  const step = (...ends: (string | undefined)[]) => ends.filter(Boolean).join(' → ');
  const rows = ratings.map(({ date, action, firm, upside, ...rating }) => {
    // Only a change of grade colours the row; a reiterated or newly started rating stays neutral,
    // whatever its upside.
    const tone = action === 'Upgrade' ? 'bull' : action === 'Downgrade' ? 'bear' : undefined;
    const grades = step(french(rating.previousRecommendation), french(rating.recommendation));
    // Missing targets are removed before formatting, because `step` drops only empty ends and
    // would keep a formatted placeholder.
    const targets = step(...[rating.previousTarget, rating.targetPrice].filter(Number.isFinite).map(dollars));
    return html`<tr class=${tone ? 'pane-signed' : nothing} data-direction=${tone ?? nothing}>
      ${cells([date, french(action), firm, grades, targets, signedPercent(upside)])}</tr>`;
  });
  return table(
    'Recommandations Finviz',
    ['Date', 'Action', 'Analyste', 'Note', 'Objectif', 'Écart au cours'],
    rows,
  );
}

function bars(history: readonly HistoryRow[], key: 'eps' | 'revenue' | 'shares'): unknown {
  // Rows without this figure go first, so the limit yields the last ten usable periods in the
  // order given, not ten periods with holes.
  const rows = history.filter(row => Number.isFinite(row[key])).slice(-10);
  if (!rows.length) return html`<p>Donnée indisponible.</p>`;
  // The longest bar sets the scale, by size without sign: 2 and -4 give bars of 0.5 and 1, the
  // second marked as a loss. The floor of 1 avoids dividing by zero when all values are 0; it also
  // means that a largest value of 0.5 fills only half a bar.
  const largest = Math.max(1, ...rows.map(row => Math.abs(row[key]!)));
  return rows.map(
    ({ name, [key]: value = 0 }) => html`<div class="history-bar"><span>${name}</span>
      <meter aria-hidden="true" value=${Math.abs(value) / largest} ?data-loss=${value < 0}></meter>
      <span>${formatFundamental(key, value)}</span></div>`,
  );
}

/** Earnings, sales and shares, period by period. */
export function historyCards(history: readonly HistoryRow[]): TemplateResult[] {
  // An empty history gets one message for the whole section; a history that lacks just one figure
  // keeps its three cards, and `bars` reports the gap inside the card concerned.
  if (!history.length) return [html`<p>Historique Finviz indisponible pour cette fréquence.</p>`];
  return [
    card('BPA (GAAP)', bars(history, 'eps')),
    card('Chiffre d’affaires', bars(history, 'revenue')),
    card('Actions en circulation', bars(history, 'shares')),
  ];
}
