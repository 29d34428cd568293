/*
 * Builds the rows of the candle table and of the sessions table once, then repaints those same
 * elements whenever new data comes in. The builders must run first: they append the cells and hand
 * back an object of element references, which the caller keeps and passes to the drawing function.
 * A draw picks the bar to show, derives its metrics, and gives both to small painters that share
 * nothing but the row. Units and sessions go through the same cell builder and the same draw, and
 * differ in a few optional cells and in whether the row carries a frame. No market data is kept
 * here, so what a row shows depends on the arguments of its last draw.
 */
import type { DerivedSeries } from '../../feeds/types';
import {
  type CandleMetrics,
  candleMetrics,
  candleStreak,
  rangePosition,
  trendConsensus,
} from '../../market-time/indicators/candle-metrics';
import { estimateNextBar, type NextBarEstimate } from '../../market-time/indicators/next-bar';
import {
  fibonacci,
  fibonacciDirection,
  fibonacciPrice,
  fibonacciRetracement,
} from '../../market-time/levels/fibonacci';
import { indicatorAlerts } from '../../market-time/levels/price-events';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, Frame, NamedSession, PriceMode } from '../../market-time/types';
import { fibLabel, missing, number, pct, ratio, sign, timeFormat, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { background, color, paint, paintAttribute } from '../../shell/paint';
import { type AverageCells, buildAverageHeaders, buildAverageRows } from './average-tables';
import {
  appendElement,
  appendHeader,
  appendLines,
  appendTrendCell,
  buildMiniCandle,
  dialogButton,
  drawCloseDistances,
  drawMiniCandle,
  drawTrend,
  type MiniCandle,
  streakLabel,
  type TrendCell,
} from './cells';
import { buildOverlayMenu, type OverlayMenu } from './overlay-menu';
import { buildRangeBar, drawRangeBar, type RangeBar } from './range-bar';

/** How long an alert stays in the row of its unit. */
const alertLife = 30_000;

/** The cells that describe one bar. */
export interface CandleCells {
  row: HTMLElement;
  state: HTMLElement;
  trend: TrendCell;
  /**
   * Carries the background of the change, while the text sits in the two lines below, points first
   * and per cent second.
   */
  changeCell: HTMLElement;
  change: HTMLElement[];
  rangeCell: HTMLElement;
  range: HTMLElement;
  rangeBar: RangeBar;
  candle: MiniCandle;
  streak: HTMLElement;
  retracement: HTMLElement;
  /**
   * One entry per level of `fibonacci`, in that order. The level stays beside its element so that
   * a draw can work out the price again.
   */
  fibLevels: { level: number; price: HTMLElement }[];
  /**
   * The distance to the high, then the distance to the low; drawCloseDistances relies on that
   * order.
   */
  closeDistances: HTMLElement[];
  close: HTMLElement;
  /** Absent in the rows of the sessions. */
  mode?: HTMLElement[];
  alert: HTMLElement;
  volatility: HTMLElement;
  volumeCell: HTMLElement;
  volume: HTMLElement[];
  rsiCell: HTMLElement;
  rsi: HTMLElement[];
  /**
   * Four lines in the order up, down, flat, sample; drawNextBar takes them apart by position.
   */
  nextDirection: HTMLElement[];
  /**
   * Four lines in the order median, its per cent, interval, its per cents; drawNextBar takes them
   * apart by position.
   */
  nextRange: HTMLElement[];
}

/** The rows of a unit: its candle and its averages. */
export interface UnitRow extends CandleCells {
  /**
   * Its presence also marks the row as a unit: drawRow tests for this key to tell the two kinds of
   * row apart, so a session row must not gain one.
   */
  frame: Frame;
  /** Absent where the unit has no end to count down to. */
  countdown?: HTMLElement;
  overlays: OverlayMenu;
  averages: AverageCells;
}

/** The row of a named session. */
export interface SessionRow extends CandleCells {
  sessionName: HTMLElement;
  bias: HTMLButtonElement;
}

/** What a row shows: a series, or as much of it as there is. */
export interface RowSource
  extends Partial<
    Pick<DerivedSeries, 'closed' | 'current' | 'error' | 'alerts' | 'nextBarStats' | 'smas' | 'emaMetrics'>
  > {
  /** Says where the row stands, in place of the usual words. */
  status?: string;
  /** False once the shown bar no longer forms, though it isn't among the closed ones. */
  inProgress?: boolean;
}

/** Builds the rows of all units in the candle table and in both tables of averages. */
export function buildTables(): UnitRow[] {
  buildAverageHeaders();
  // The table body must be in the page before this runs. Rows are appended without clearing, so a
  // second call would add a second set.
  const body = $('candles')!;
  return indicatorFrames.map(frame => {
    const row = appendElement(body, 'tr');
    const header = appendHeader(row, '', 'row');
    appendElement(header, 'span').textContent = frame.label;
    const state = appendElement(header, 'span', 'row-state');
    const overlays = buildOverlayMenu(header, frame);
    // The header cell is already in the row at this point, which keeps it in the first column; the
    // candle cells follow it.
    const cells = { row, state, ...buildCandleCells(row, true) };
    let countdown: HTMLElement | undefined;
    // A rolling frame gets no countdown element, so users of the row have to check for it.
    if (!frame.rolling) {
      countdown = appendElement(header, 'span', 'unit-countdown');
      countdown.title = 'Temps restant avant la clôture de la bougie';
    }
    return { frame, ...cells, countdown, overlays, averages: buildAverageRows(frame.label) };
  });
}

/** Builds the rows of the named sessions. The callbacks get the session's place in the list. */
export function buildSessionRows(
  sessions: readonly NamedSession[],
  openChart: (index: number) => void,
  showBias: (index: number, page: Document) => void,
): SessionRow[] {
  const body = $('sessions')!;
  return sessions.map(({ label, from, to }, index) => {
    const row = appendElement(body, 'tr');
    const sessionName = appendHeader(row, '', 'row');
    const chart = dialogButton(document, 'session-chart-button', 'session-chart-dialog');
    chart.textContent = label;
    chart.addEventListener('click', () => openChart(index));
    sessionName.append(chart);
    appendElement(sessionName, 'span', 'secondary').textContent = `${from}–${to} · New York`;
    const state = appendElement(sessionName, 'span', 'row-state');
    const cells = buildCandleCells(row, false);
    const bias = dialogButton(document, 'quote-bias', 'bias-reasons');
    // The document is read at the click rather than at build time, so the callback gets the page
    // that holds the button at that moment.
    bias.addEventListener('click', () => showBias(index, bias.ownerDocument));
    const biasCell = document.createElement('td');
    biasCell.append(bias);
    // The shared builder has already appended its cells, so the bias cell is slipped in right
    // after the trend. Session rows therefore have a column there that unit rows lack, and no mode
    // column further on.
    cells.trend.cell.after(biasCell);
    return { row, state, ...cells, sessionName, bias };
  });
}

/**
 * Each cell is appended to the row as soon as it is created, so the order of these statements is
 * the order of the columns. Moving one moves its column in both tables.
 */
function buildCandleCells(row: Element, withMode: boolean): Omit<CandleCells, 'row' | 'state'> {
  const cell = (classes?: string) => appendElement(row, 'td', classes);
  const trend = appendTrendCell(row);
  const changeCell = cell();
  const change = appendLines(changeCell, 2);
  const rangeCell = cell();
  const range = appendElement(rangeCell, 'span', 'range-text');
  const rangeBar = buildRangeBar(rangeCell);
  const candle = buildMiniCandle(cell('mini-candle-cell'));
  const streak = cell();
  const fibCell = cell('fib-cell');
  const retracement = appendElement(fibCell, 'span', 'secondary');
  retracement.title =
    'Retracement de la clôture depuis le haut d’une bougie haussière ou le bas d’une bougie baissière.';
  const fibLevels = fibonacci.map(level => {
    const line = appendElement(fibCell, 'span', 'fib-level');
    // Levels are fractions, so 0.5 is labelled as 50 per cent.
    appendElement(line, 'span', 'secondary').textContent = `${fibLabel(level * 100)} %`;
    return { level, price: appendElement(line, 'span') };
  });
  const closeDistances = appendLines(cell(), 2);
  const close = cell('close-price');
  // Left undefined rather than empty for sessions: no cell is appended, and drawRow skips the mode
  // on that account.
  const mode = withMode ? appendLines(cell(), 2) : undefined;
  const alert = cell('alerts');
  const volatility = cell();
  const volumeCell = cell();
  const volume = appendLines(volumeCell, 2);
  const rsiCell = cell();
  const rsi = appendLines(rsiCell, 2);
  const nextDirection = appendLines(cell('forecast'), 4);
  const nextRange = appendLines(cell('forecast'), 4);
  return {
    trend,
    changeCell,
    change,
    rangeCell,
    range,
    rangeBar,
    candle,
    streak,
    retracement,
    fibLevels,
    closeDistances,
    close,
    mode,
    alert,
    volatility,
    volumeCell,
    volume,
    rsiCell,
    rsi,
    nextDirection,
    nextRange,
  };
}

/**
 * Draws the candle of a unit or session. `threshold` is the multiple of the usual volume or range that counts as
 * abnormal.
 */
export function drawRow(
  row: UnitRow | SessionRow,
  series: RowSource = {},
  now: number,
  threshold = 1.5,
  extremeMinutes?: Pick<Bar, 'hMinute' | 'lMinute'>,
  priceMode?: PriceMode,
): void {
  const { closed = [], current } = series;
  // The forming bar wins over the last closed one. With neither, `bar` is undefined and the
  // painters below fall back to their empty texts.
  const bar = current ?? closed[closed.length - 1];
  // Only an explicit false ends the live state; a source that leaves `inProgress` out counts as
  // live while it has a current bar. This decides the provisional marks of the streak and the
  // forecast, not which bar is shown.
  const live = series.inProgress === false ? undefined : current;
  // A bar can lack a usable open. Its range in points is still shown, but the change, the range in
  // per cent and the forecast are withheld, since they are not given such a bar.
  const hasOpen = Number.isFinite(bar?.o);
  const metrics = bar && candleMetrics(closed, bar, Boolean(current));
  const unit = 'frame' in row ? row : undefined;

  drawState(row.state, series, bar);
  // The trend's fill classes come back from the draw and are reused on the range cell, so both
  // cells take the same tone. Without a trend the string is empty, which clears the old fill.
  const fill = drawTrend(
    row.trend,
    trendConsensus(rangePosition(bar)),
    'Consensus disponible quand le haut et le bas sont différents',
  );
  drawChange(row, hasOpen ? metrics : undefined);
  paintAttribute(row.rangeCell, 'class', fill);
  const rangeShare = hasOpen ? ` · ${pct(metrics?.rangePct)}` : '';
  paint(row.range, metrics ? `${number(metrics.range)} pts${rangeShare}` : missing, 'range-text');
  drawRangeBar(row.rangeBar, bar, extremeMinutes);
  drawMiniCandle(row.candle, bar);
  drawFibonacci(row, bar);
  drawCloseDistances(row.closeDistances, bar);
  paint(row.close, number(bar?.c), 'close-price');
  if (row.mode) drawMode(row.mode, priceMode, Boolean(unit?.frame.rolling));
  drawSignals(row, series, bar, metrics, now, threshold);
  if (unit?.frame.rolling) {
    // Only the first line of each forecast is painted. The other lines were built empty and stay
    // so, because a row never changes its frame.
    for (const node of [row.streak, row.nextDirection[0], row.nextRange[0]]) paint(node, missing, 'muted');
  } else {
    drawStreak(row.streak, closed, live);
    drawNextBar(row, estimateNextBar(series.nextBarStats, hasOpen ? bar : null), Boolean(live));
  }
}

function drawState(state: HTMLElement, { status, error, current }: RowSource, bar: Bar | undefined): void {
  const usual = current ? 'En cours' : bar ? 'Clôturée' : 'En attente';
  // A given status comes first, then an error, then the usual words. An empty status falls through
  // to the next choice.
  paint(state, status || (error ? 'Historique indisponible' : usual), 'row-state');
  paintAttribute(state, 'title', bar ? timeFormat(bar.time) : '');
}

function drawChange({ changeCell, change }: CandleCells, metrics: CandleMetrics | undefined): void {
  const points = metrics?.change;
  paintAttribute(changeCell, 'class', background(points));
  paint(change[0], metrics ? `${sign(points)} pts` : missing, color(points));
  paint(change[1], pct(metrics?.changePct, true), `secondary ${color(metrics?.changePct)}`.trim());
}

function drawFibonacci({ retracement, fibLevels }: CandleCells, bar: Bar | undefined): void {
  // A direction of 0 means there is no side to measure a retracement from, so that line shows the
  // missing mark. The level prices below are still asked for whenever there is a bar.
  const direction = bar ? fibonacciDirection(bar) : 0;
  const given = direction && bar ? fibonacciRetracement(bar) : undefined;
  // Compared with undefined rather than tested for truth, because a retracement of 0 is a real
  // value and must be printed.
  const text = given === undefined ? missing : `Retr. ${fibLabel(given * 100)} %`;
  paint(retracement, text, color(direction) || 'secondary');
  for (const { level, price } of fibLevels) paint(price, number(bar && fibonacciPrice(bar, level)));
}

function drawMode([price, sample]: HTMLElement[], mode: PriceMode | undefined, rolling: boolean): void {
  if (!mode) {
    paint(price, missing);
    paint(sample, rolling ? '' : 'En attente', 'secondary');
    return;
  }
  paint(price, `${mode.estimated ? '≈ ' : ''}${number(mode.price)}`);
  // The source's own unit wins. Without one, an estimated mode with a count of 40 reads "40 min"
  // and an exact one "40 occ.".
  const unit = mode.sampleUnit ?? (mode.estimated ? 'min' : 'occ.');
  paint(sample, `${whole(mode.count)} ${unit}`, 'secondary');
}

function drawSignals(
  row: CandleCells,
  series: RowSource,
  bar: Bar | undefined,
  metrics: CandleMetrics | undefined,
  now: number,
  threshold: number,
): void {
  const abnormal = metrics && indicatorAlerts(metrics, threshold);
  // A set keeps a name that was raised several times from being repeated. Recent alerts come
  // first, then the abnormal readings of the shown bar.
  const names = new Set<string>();
  // An alert aged exactly 30,000 ms still shows and one of 30,001 ms doesn't. It leaves the cell
  // at the next draw, as no timer runs here.
  for (const { name, at } of series.alerts ?? []) if (now - at <= alertLife) names.add(name);
  if (abnormal?.rsi) names.add(`RSI · ${abnormal.rsi}`);
  if (abnormal?.volume) names.add('Volume anormal');
  if (abnormal?.volatility) names.add('Volatilité anormale');
  if (names.size) paint(row.alert, [...names].join(' · '), 'alerts warn bg-alert');
  else paint(row.alert, missing, 'alerts muted');

  paint(row.volatility, ratio(metrics?.rangeRatio), abnormal?.volatility ? 'bg-cyan' : '');
  paintAttribute(row.volatility, 'title', abnormal?.volatility ? 'Volatilité anormale' : '');
  paintAttribute(row.volumeCell, 'class', abnormal?.volume ? 'bg-cyan' : '');
  paintAttribute(row.volumeCell, 'title', abnormal?.volume ? 'Volume anormal' : '');
  paint(row.volume[0], whole(bar?.v));
  paint(row.volume[1], ratio(metrics?.volumeRatio), 'secondary');

  const zone = abnormal?.rsi ?? '';
  // Overbought is filled as negative and any other named zone as positive. An empty zone yields an
  // empty class, which removes an earlier fill.
  const zoneFill = zone === 'Surachat' ? 'bg-negative' : zone && 'bg-positive';
  paintAttribute(row.rsiCell, 'class', zoneFill);
  paint(row.rsi[0], number(metrics?.rsi));
  paint(row.rsi[1], zone, 'secondary');
}

function drawStreak(cell: HTMLElement, closed: readonly Bar[], live: Bar | undefined): void {
  // Without a live bar the streak rests on the closed bars alone. With one, a rising run of 3
  // reads "↑ 3*", the star pointing to the tooltip.
  const streak = candleStreak(closed, live);
  const direction = streak?.direction;
  paint(
    cell,
    `${streakLabel(streak)}${streak && live ? '*' : ''}`,
    `${background(direction)} ${color(direction)}`.trim(),
  );
  const title = live
    ? '* Série provisoire avec la bougie en cours. Une bougie neutre met la série à zéro.'
    : 'Bougies clôturées consécutives. Une bougie neutre met la série à zéro.';
  paintAttribute(cell, 'title', title);
}

function drawNextBar(
  { nextDirection, nextRange }: CandleCells,
  estimate: NextBarEstimate | null,
  provisional: boolean,
): void {
  const [up, down, flat, sample] = nextDirection;
  const [median, medianShare, interval, intervalShare] = nextRange;
  // All eight lines are rewritten here, so that no figure of an earlier estimate stays beside the
  // notice.
  if (!estimate) {
    paint(up, missing);
    paint(median, missing);
    paint(down, '');
    for (const node of [flat, medianShare, interval, intervalShare]) paint(node, '', 'secondary');
    paint(sample, 'Historique insuffisant', 'secondary');
    return;
  }
  const [low, middle, high] = estimate.ranges;
  // An unconditional estimate is labelled "tous sens" even while the bar is forming. Only a
  // conditional one tells a provisional direction from a settled one.
  const scope = !estimate.conditional ? 'tous sens' : provisional ? 'provisoire' : 'même sens';
  paint(up, `↑ ${pct(estimate.bull)}`, 'positive');
  paint(down, `↓ ${pct(estimate.bear)}`, 'negative');
  paint(flat, `= ${pct(estimate.flat)}`, 'secondary');
  paint(sample, `n = ${estimate.n} · ${scope}`, 'secondary');
  paint(median, `${number(middle.points)} pts`);
  paint(medianShare, pct(middle.percent), 'secondary');
  paint(interval, `${number(low.points)} à ${number(high.points)} pts`, 'secondary');
  paint(intervalShare, `${pct(low.percent)} à ${pct(high.percent)}`, 'secondary');
}
