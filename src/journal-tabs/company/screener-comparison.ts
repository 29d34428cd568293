/*
 * Compares the ratios of one company with the medians of its industry and its sector, as found in
 * a Finviz screener snapshot. The setup function answers a drawing function that callers may run
 * often: a change test lets it go on only when something relevant differs. It then has the
 * benchmarks computed, writes one status sentence and renders the table, or clears it when the
 * report has no rows.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { calendarDay } from '../../market-time/time/clock';
import {
  type BenchmarkRow,
  type FinvizBenchmarkReport,
  finvizBenchmarks,
  type MedianSummary,
} from '../../providers/finviz/profiles/benchmarks';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { figure, signedFigure } from '../../providers/fundamentals/analysis/wording';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { createChangeTest } from '../fundamentals/change-test';
import { joined, readingTime, table } from './parts';
import type { CardContext } from './profile-card';

function statusOf(
  symbol: string,
  report: FinvizBenchmarkReport,
  { via, fetchedAt }: FinvizScreenerSnapshot,
): string {
  const universe = joined(report.industry, report.sector, `${report.universeSize} titres dans ce relevé`);
  // Each sentence is built on every call and the status then picks one, so all of them must be
  // computable whatever the status is.
  return {
    ready: `${via === 'csv' ? 'CSV importé le' : 'Relevé API du'} ${readingTime(fetchedAt)} NY · ${universe}. Les filtres du Screener définissent les entreprises comparées. La médiane du secteur exige cinq pairs par ratio.`,
    stale: 'Relevé Finviz expiré. Actualise-le dans les réglages Finviz Elite.',
    'symbol-missing': `${symbol} est absent du relevé Finviz. Vérifie les filtres de ton Screener.`,
    'ratios-missing': `Aucun ratio exploitable pour ${symbol} dans le relevé Finviz. Vérifie les colonnes de ton Screener.`,
    unavailable: 'Relevé Finviz indisponible.',
  }[report.status];
}

function ratioRow({ label, description, unit, value, industry, sector }: BenchmarkRow): TemplateResult {
  // A gap between two percentages is worded in points, while a gap between two multiples keeps the
  // sign of the multiples.
  const [sign, gap] = unit === 'percent' ? ['%', 'pt de %'] : ['×', '×'];
  const middle = (found?: MedianSummary) =>
    found
      ? html`${figure(found.median)} ${sign}<small>${found.count} ${found.count > 1 ? 'pairs' : 'pair'} · écart ${signedFigure(found.delta)} ${gap}</small>`
      : 'Échantillon insuffisant';
  return html`<tr>
    <th scope="row" class="pane-words">${label}<small>${description}</small></th>
    <td>${figure(value)} ${sign}</td>
    <td>${middle(industry)}<small>${industry?.peers.map(({ symbol }) => symbol).join(', ')}</small></td>
    <td>${middle(sector)}</td>
  </tr>`;
}

/** Connects the table of a company's ratios within the trader's screener; answers what draws it. */
export function setupFinvizCompanyComparison(
  $: Lookup,
): (symbol: string | undefined, context: CardContext & { snapshot?: FinvizScreenerSnapshot }) => void {
  const hasChanged = createChangeTest();
  return (symbol, { snapshot, replay, now, maxAgeDays }) => {
    // Only the answers to "is it negative" and "is it past the limit" enter the change test, never
    // the age itself. With a limit of 7 days, the passing time thus causes one redraw when the
    // snapshot gets older than 7 days, and none before. Without a snapshot the age is 0.
    const age = now - (snapshot?.fetchedAt ?? now);
    // A screener may hold the whole market: it is indexed only when something is new.
    if (!hasChanged(snapshot, symbol, replay, maxAgeDays, age < 0, age > maxAgeDays * calendarDay)) return;
    $('finviz-company-comparison')!.hidden = replay || !symbol || !snapshot;
    // The old table stays in the hidden block. It can't come back unnoticed, since a symbol, a
    // snapshot or the end of the replay is a change that passes the test above.
    if (replay || !symbol || !snapshot) return;
    const report = finvizBenchmarks(symbol, snapshot, { now, maxAgeDays });
    const headings = ['Ratio', symbol, 'Médiane de l’industrie', 'Médiane du secteur'];
    const ratios = table(`Comparaisons des ratios Finviz de ${symbol}`, headings, report.rows.map(ratioRow));
    paintText($('finviz-company-status')!, statusOf(symbol, report, snapshot));
    render(report.rows.length ? ratios : nothing, $('finviz-company-ratios')!);
  };
}
