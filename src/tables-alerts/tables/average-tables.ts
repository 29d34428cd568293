/*
 * Builds and draws the tables of simple and exponential averages, with one row per unit in each.
 * The build functions create the cells once and return references to them; `drawAverageRow` then
 * writes into those same cells on each draw. Both kinds share the code and differ in their pairs,
 * their metrics and the price their trend is judged against. The metrics are matched to the
 * columns by position, so their order must follow `smaDefinitions`.
 */
import { movingAverageTrend, smaTrend } from '../../market-time/indicators/average-trend';
import {
  type AverageMetrics,
  type AveragePair,
  compareAveragePair,
  emaPairs,
  percent,
  smaDefinitions,
  smaPairs,
} from '../../market-time/indicators/averages';
import type { Bar } from '../../market-time/types';
import { number, pct, smallSlope } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { background, color, paint, paintAttribute } from '../../shell/paint';
import {
  appendElement,
  appendHeader,
  appendLines,
  appendTrendCell,
  drawTrend,
  streakLabel,
  type TrendCell,
} from './cells';

/**
 * The lower-case form also makes up the element ids, as in `sma-head` and `smas`, so a new kind
 * needs matching markup.
 */
type Kind = 'SMA' | 'EMA';
/**
 * A null entry stands for one average without a result, undefined for a unit with no metrics at
 * all.
 */
type Metrics = readonly (AverageMetrics | null)[] | undefined;

/** One unit's row of the simple or of the exponential averages. */
export interface AverageRow {
  row: HTMLElement;
  kind: Kind;
  trend: TrendCell;
  pairs: { pair: AveragePair; line: HTMLElement; value: HTMLElement }[];
  /**
   * One entry for each of `smaDefinitions`, in that order. `values` holds four lines: value,
   * distance from the last price, slope and count.
   */
  averages: { cell: HTMLElement; values: HTMLElement[] }[];
}

/** The two rows of averages of a unit. */
export interface AverageCells {
  smas: AverageRow;
  emas: AverageRow;
}

/** Builds the headers of both tables. */
export function buildAverageHeaders(): void {
  for (const kind of ['SMA', 'EMA'] as const) {
    const row = appendElement($(`${kind.toLowerCase()}-head`)!, 'tr');
    appendHeader(row, 'Unité', 'col');
    appendHeader(row, `Tendance ${kind}`, 'col');
    appendHeader(row, `${kind} vs ${kind}`, 'col').title =
      `${kind} Close calculées sur les bougies clôturées`;
    // The exponential table takes its column labels from the same definitions, which keeps headers
    // and cells equal in number for both kinds.
    for (const [, , label] of smaDefinitions) appendHeader(row, `${kind} ${label}`, 'col');
  }
}

/** Builds the rows of a unit in both tables. */
export function buildAverageRows(label: string): AverageCells {
  return { smas: buildAverageRow('SMA', label), emas: buildAverageRow('EMA', label) };
}

function buildAverageRow(kind: Kind, label: string): AverageRow {
  const row = appendElement($(`${kind.toLowerCase()}s`)!, 'tr');
  appendHeader(row, label, 'row');
  const trend = appendTrendCell(row);
  const pairsCell = appendElement(row, 'td', 'average-pairs');
  const pairs = (kind === 'SMA' ? smaPairs : emaPairs).map(pair => {
    const line = appendElement(pairsCell, 'span');
    appendElement(line, 'span', 'secondary').textContent = pair.label;
    return { pair, line, value: appendElement(line, 'span') };
  });
  const averages = smaDefinitions.map(() => {
    const cell = appendElement(row, 'td');
    // `drawAverage` unpacks exactly these four lines by position.
    return { cell, values: appendLines(cell, 4) };
  });
  return { row, kind, trend, pairs, averages };
}

/** What a unit's averages are drawn from. */
export interface AverageSource {
  closed?: readonly Bar[];
  /** The forming bar: with it the counts include the latest price. */
  current?: Bar;
  smas?: Metrics;
  emaMetrics?: Metrics;
}

/** Draws a row of averages: the simple ones judged against the last price, the others against the shown close. */
export function drawAverageRow(
  row: AverageRow,
  { closed = [], current, smas, emaMetrics }: AverageSource = {},
  lastPrice: number | undefined,
): void {
  // The forming bar's close comes first, then the last closed bar's; with neither, the close is
  // undefined and NaN goes to the trend functions.
  const close = (current ?? closed[closed.length - 1])?.c;
  const simple = row.kind === 'SMA';
  const metrics = simple ? smas : emaMetrics;
  drawTrend(
    row.trend,
    simple
      ? smaTrend(metrics, lastPrice ?? close ?? Number.NaN)
      : movingAverageTrend(metrics, close ?? Number.NaN),
    `Tendance ${row.kind} disponible avec 55 bougies clôturées et un prix${simple ? ' reçu' : ''}`,
  );
  drawPairs(row, metrics);
  // Undefined without a forming bar, which is what keeps the counts to closed bars. With one, its
  // own close steps in while no last price has come.
  const livePrice = current && (lastPrice ?? current.c);
  for (const i of row.averages.keys()) drawAverage(row, i, metrics?.[i], lastPrice, livePrice);
}

function drawPairs({ kind, pairs }: AverageRow, metrics: Metrics): void {
  for (const { pair, line, value } of pairs) {
    const compared = compareAveragePair(metrics, pair);
    const side = compared?.direction;
    // An undefined side means the pair can't be compared and shows a dash; 0 means the two
    // averages count as equal and shows "=".
    paint(value, side === undefined ? '—' : side > 0 ? 'Bull' : side < 0 ? 'Bear' : '=', color(side));
    paintAttribute(line, 'class', background(side));
    const values = compared
      ? `${number(compared.left)} / ${number(compared.right)}`
      : 'historique insuffisant';
    paintAttribute(line, 'title', `${kind} ${pair.label} · ${values}`);
  }
}

function drawAverage(
  { kind, averages }: AverageRow,
  position: number,
  average: AverageMetrics | null | undefined,
  lastPrice: number | undefined,
  livePrice: number | undefined,
): void {
  const { cell, values } = averages[position];
  const [value, distance, slope, count] = values;
  // The distance needs a real last price and doesn't fall back on the bar's close. A price of 101
  // over an average of 100 gives +1 %.
  const away =
    average && lastPrice !== undefined ? percent(lastPrice - average.value, average.value) : undefined;
  paintAttribute(cell, 'class', background(away));
  paint(value, number(average?.value));
  paint(distance, `Price vs Last  ${pct(away, true)}`, color(away));
  const change = average?.change;
  // A slope of zero and a missing one both go without a class.
  const slopeClass = change ? `average-slope-${change > 0 ? 'positive' : 'negative'}` : '';
  paint(slope, `${kind}%(5)  ${slopeLabel(change)}`, slopeClass);

  // The count is provisional only when there is both an average and a live price; the asterisk and
  // the title then say so.
  const provisional = average && livePrice !== undefined;
  const streak = provisional ? liveStreak(average, livePrice) : average;
  paint(count, `Count  ${streakLabel(streak)}${provisional ? '*' : ''}`, color(streak?.direction));
  const title = provisional
    ? '* Compteur provisoire avec la bougie en cours'
    : 'Compteur des bougies clôturées';
  paintAttribute(count, 'title', title);
}

/** A slope that two decimals would show as nothing gets four. */
function slopeLabel(change: number | null | undefined): string {
  // A change of 0.003 would round to 0.00, so it goes to the finer format; an exact zero or a
  // missing change keeps the usual one.
  return change && Math.abs(change) < 0.005 ? `${smallSlope(change)} %` : pct(change, true);
}

/** The run of bars on one side of an average with the forming bar counted in. */
function liveStreak({ value, direction, count, capped }: AverageMetrics, price: number) {
  // With an average of 100 and an upward run of 4, a price of 101 gives 5 and keeps `capped`. A
  // price of 99 starts a downward run at 1, and exactly 100 gives direction 0, since the price is
  // then on neither side.
  const side = Math.sign(price - value);
  if (side && side === direction) return { direction, count: count + 1, capped };
  return { direction: side, count: 1, capped: false };
}
