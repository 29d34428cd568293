/*
 * Turns measured releases into lit-html table rows: averages for each horizon, and single releases
 * with their published values and market move. Both kinds share the same formatters and take their
 * row class from the sign of the change. Unmeasured releases keep their cells, so the columns stay
 * aligned.
 */
import { html, type TemplateResult } from 'lit-html';
import { coverageTime, missing } from '../../../shell/formats';
import { eventDate } from '../dialog/event-list';
import { economicReleaseValues, frenchFigures } from '../values';
import { economicDurationLabel } from './durations';
import { fixedChange, fixedNumber } from './number-texts';
import type { EconomicRelease, ReleaseMeasures, ReleaseReport } from './release-stats';

/**
 * The placeholder for a missing number must not get a percent sign.
 */
const percent = (text: string) => (text === missing ? text : `${text} %`);
/**
 * An undefined change fails both comparisons and gets no class, just like a change of zero.
 */
const direction = (change: number | undefined) => (change! > 0 ? 'bull' : change! < 0 ? 'bear' : '');

/** The averages of the measured releases, a row for each horizon. */
export function summaryRows(measures: ReleaseMeasures): TemplateResult[] {
  return Array.from(measures, ([duration, reports]) => {
    const count = reports.length;
    // Percentages are averaged release by release: ranges of 10 on 1000 and 30 on 2000 give 1.25
    // %, not 40 / 3000. An empty list gives undefined instead of dividing by zero.
    const mean = (name: 'range' | 'rangePercent' | 'change' | 'changePercent') =>
      count ? reports.reduce((sum, report) => sum + report[name], 0) / count : undefined;
    // A flat release counts on neither side, so changes of 3, 0 and -1 give one rise and one fall
    // out of three.
    const moves = (sign: number) =>
      count ? reports.filter(({ change }) => Math.sign(change) === sign).length : missing;
    return html`<tr class=${direction(mean('change'))}>
      <th scope="row">${economicDurationLabel(duration)}</th><td>${count}</td>
      <td>${fixedNumber(mean('range'))}</td><td>${percent(fixedNumber(mean('rangePercent')))}</td>
      <td class="stat-change">${fixedChange(mean('change'))}</td>
      <td class="stat-change">${percent(fixedChange(mean('changePercent')))}</td>
      <td>${moves(1)}</td><td>${moves(-1)}</td>
    </tr>`;
  });
}

/** A release with its values and its measured move; `open` shows its chart in the page of the row. */
export function releaseRow(
  release: EconomicRelease,
  report: ReleaseReport | undefined,
  open: (page: Document) => void,
): TemplateResult {
  const { time, title, currency, source, allDay } = release;
  // An all-day event has no moment to open a chart at, so it gets plain text. The button passes on
  // its own document, which may belong to another window than the one running this code.
  const when = allDay
    ? `${eventDate(time)} · Toute la journée`
    : html`<button type="button" class="economic-chart-link" title="Ouvrir le graphique de cette annonce"
        @click=${({ currentTarget }: Event) => open((currentTarget as HTMLElement).ownerDocument)}>${coverageTime(time)}</button>`;
  // The order must match the column headings; without a report all five are undefined but still
  // yield a cell each.
  const prices = [report?.open, report?.high, report?.low, report?.close, report?.range];
  return html`<tr class=${direction(report?.change)}>
    <td>${when}</td><td>${[title, currency, source].filter(Boolean).join(' · ')}</td>
    ${economicReleaseValues(release).map(value => html`<td>${frenchFigures(value)}</td>`)}
    ${prices.map(value => html`<td>${fixedNumber(value)}</td>`)}
    <td>${percent(fixedNumber(report?.rangePercent))}</td>
    <td class="stat-change">${fixedChange(report?.change)}</td>
    <td class="stat-change">${percent(fixedChange(report?.changePercent))}</td>
  </tr>`;
}
