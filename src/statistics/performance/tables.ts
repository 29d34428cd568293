/*
 * Turns performance results into table rows and draws their distribution. The rows of periods and
 * calendars are returned as templates for the caller to place, whereas
 * `drawPerformanceDistribution` looks up its canvases and table body and fills them itself.
 * Calendar cells hold only days, so their move is worked out here with `periodPerformance`.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { decimal, missing, replaySignedNumber as signed, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import type { SideDistribution } from '../distribution/distribution';
import { drawVariationDistribution } from '../distribution/panels';
import type { CalendarRow, DayRange } from './calendar';
import { type PerformanceRow, periodPerformance } from './periods';

const plain = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });
/**
 * Takes undefined because a direction without periods may have no mean, median, mode or deviation.
 */
const percent = (value?: number) => (value === undefined ? missing : `${signed(value)} %`);
/**
 * A period of one day shows its date once.
 */
const reach = ({ start, end }: PerformanceRow) => (start === end ? start : `${start} au ${end}`);
const cellsOf = (texts: readonly string[]) => texts.map(text => html`<td>${text}</td>`);

/** A line of the table of periods. */
export function periodRow({ start, end, open, close, points, percent }: PerformanceRow): TemplateResult {
  // The direction follows the points, so a close equal to the open is neutral.
  const direction = points > 0 ? 'bull' : points < 0 ? 'bear' : 'neutral';
  const cells = cellsOf([start, end, plain(open), plain(close), signed(points), signed(percent)]);
  return html`<tr data-direction=${direction}>${cells}</tr>`;
}

function calendarCell(range: DayRange | undefined): TemplateResult {
  if (!range) return html`<td>${missing}</td>`;
  // Runs from the open of the first day to the close of the last, so a month is one move and not a
  // sum of daily ones.
  const move = periodPerformance(range.first, range.last);
  const tone = move.points > 0 ? 'positive' : move.points < 0 ? 'negative' : '';
  return html`<td class=${tone} title=${reach(move)}>${percent(move.percent)}<small>${signed(move.points)} pts</small></td>`;
}

/** A line of the table of weeks or years, with its total last. */
export function calendarRow(row: CalendarRow): TemplateResult {
  // A row is itself a range of days, so it can stand as its own last cell. The total includes gaps
  // between sessions, which the single cells leave out.
  return html`<tr><th scope="row">${row.label}</th>${[...row.cells, row].map(calendarCell)}</tr>`;
}

/** Draws how the changes of the periods are spread, and sums up each direction. */
export function drawPerformanceDistribution(rows: readonly PerformanceRow[]): void {
  const panel = (side: string) => ({
    canvas: $<HTMLCanvasElement>(`performance-chart-${side}`)!,
    extremes: $(`performance-extremes-${side}`)!,
  });
  const { groups, neutral, total } = drawVariationDistribution(
    { bull: panel('bull'), bear: panel('bear') },
    rows.map(row => ({ date: reach(row), value: row.percent })),
    { formatValue: percent },
  );
  // The empty default lets a direction without a group show a count of zero and missing figures.
  const line = (name: string, tone: string, side: Partial<SideDistribution> = {}) => {
    const { count = 0, mean, median, mode, sd } = side;
    const figures = [
      whole(count),
      `${plain((100 * count) / total)} %`,
      ...[mean, median, mode, sd].map(percent),
    ];
    return html`<tr class=${tone}><th scope="row">${name}</th>${cellsOf(figures)}</tr>`;
  };
  render(
    [
      line('Hausses', 'positive', groups.bull),
      line('Baisses', 'negative', groups.bear),
      line('Neutres', '', { count: neutral }),
    ],
    $('performance-distribution-results')!,
  );
}
