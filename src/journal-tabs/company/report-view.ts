/*
 * Lays out a finished company analysis as lit-html templates and writes them into elements that
 * already stand in the page, found by a shared id prefix. Small functions turn rows, points and
 * periods into templates, and the drawing function at the end puts each into its place and hides
 * the blocks that would be empty. No state is kept between calls, so each call repaints the whole
 * section from the report it receives.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import type {
  AnalysisRow,
  CompanyAnalysisReport,
  PeriodSummary,
} from '../../providers/fundamentals/analysis/types';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { toneOf } from '../texts';
import { card, cells, joined, readingTime, table } from './parts';

const periodColumns: [field: keyof PeriodSummary, heading: string][] = [
  ['filingDate', 'Dépôt'],
  ['currency', 'Devise'],
  ['revenue', 'Chiffre d’affaires'],
  ['netIncome', 'Bénéfice net'],
  ['operatingMargin', 'Marge opérationnelle'],
  ['freeCashFlow', 'Flux de trésorerie disponible'],
  ['eps', 'BPA'],
];

const items = (sentences: readonly string[]) => sentences.map(sentence => html`<li>${sentence}</li>`);
const peerLines = ({ peers }: AnalysisRow) =>
  [peers.industry, peers.sector].filter(line => line !== undefined);

/**
 * The first period is taken as the latest one, so the order of the report's periods matters;
 * without any period, its two parts are falsy. The last part counts over all groups of the report:
 * with five groups of which three have rows, it reads "3/5 volets documentés".
 */
function metaOf({
  sector,
  industry,
  periods: [latest],
  source,
  asOf,
  groups,
}: CompanyAnalysisReport): string {
  return joined(
    sector,
    industry !== sector && industry,
    latest && `Exercice clos le ${latest.period}`,
    latest?.filingDate && `Déposé le ${latest.filingDate}`,
    source,
    asOf !== undefined && `Relevé du ${readingTime(asOf)} NY`,
    `${groups.filter(({ rows }) => rows.length).length}/${groups.length} volets documentés`,
  );
}

function points(title: string, tone: string, sentences: readonly string[]): unknown {
  return sentences.length
    ? card(title, html`<ul class="pane-list" data-direction=${tone}>${items(sentences)}</ul>`)
    : nothing;
}

function rowView(row: AnalysisRow): TemplateResult {
  return html`<li data-direction=${toneOf(row.direction)}>
    <p class="company-figure"><b>${row.label}</b><b class="pane-signed">${row.value}</b></p>
    <p class="detail">${joined(row.basis, row.comparison)}</p>
    <p>${row.interpretation}</p>
    ${peerLines(row).map(line => html`<p class="detail">${line}</p>`)}
  </li>`;
}

function periodTable(periods: readonly PeriodSummary[]): TemplateResult {
  // A column stays as soon as one period has a value for it, so a period without that value still
  // gets a cell. Headings and cells both come from this filtered list, which keeps them aligned.
  const columns = periodColumns.filter(([field]) => periods.some(period => period[field]));
  const rows = periods.map(
    year => html`<tr><th scope="row">${year.period}</th>${cells(columns.map(([field]) => year[field]))}</tr>`,
  );
  return table('Évolution par exercice', ['Exercice', ...columns.map(([, heading]) => heading)], rows);
}

/** Writes the analysis of a company into its section. */
export function drawCompanyReport($: Lookup, report: CompanyAnalysisReport): void {
  const part = (name: string) => $(`market-fundamental-company-${name}`)!;
  const { symbol, name, strengths, watch, periods, missing } = report;
  const groups = report.groups.filter(({ rows }) => rows.length);
  paintText(part('heading'), joined(symbol, name !== symbol && name));
  paintText(part('meta'), metaOf(report));
  paintText(part('summary'), report.conclusion);
  render(
    [points('Points d’appui', 'bull', strengths), points('Points de vigilance', 'bear', watch)],
    part('evidence'),
  );
  // The note shows only when at least one row prints an industry or sector line under its figure.
  part('comparison-note').hidden = !groups.some(({ rows }) => rows.some(row => peerLines(row).length));
  render(
    groups.map(({ title, rows }) => card(title, html`<ul class="pane-list">${rows.map(rowView)}</ul>`)),
    part('categories'),
  );
  part('periods').hidden = !periods.length;
  // Rendered even when the block is hidden, so that the periods of the previous company don't stay
  // in the table.
  render(periodTable(periods), part('period-table'));
  part('missing').hidden = !missing.length;
  render(items(missing), part('missing-list'));
}
