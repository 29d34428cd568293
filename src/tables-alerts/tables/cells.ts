import type { TrendReading } from '../../market-time/indicators/average-trend';
import type { Bar } from '../../market-time/types';
import {
  alertDate,
  extremeClock,
  minuteClock,
  missing,
  number,
  pct,
  preciseClock,
  sessionDate,
} from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { color, paint, paintAttribute } from '../../shell/paint';

type Value = number | null | undefined;

/** Appends a new element to a parent. */
export function appendElement<Tag extends keyof HTMLElementTagNameMap>(
  parent: Element,
  tag: Tag,
  classes = '',
): HTMLElementTagNameMap[Tag] {
  const node = parent.ownerDocument.createElement(tag);
  if (classes) node.className = classes;
  parent.append(node);
  return node;
}

/** Appends the lines of a cell and returns them in order. */
export function appendLines(parent: Element, count: number): HTMLSpanElement[] {
  return Array.from({ length: count }, () => appendElement(parent, 'span'));
}

/** Appends a header cell. */
export function appendHeader(parent: Element, title: string, scope: 'col' | 'row'): HTMLTableCellElement {
  const cell = appendElement(parent, 'th');
  cell.textContent = title;
  cell.scope = scope;
  return cell;
}

/** A run of bars in one direction: "↑ 3", or "↓ 12+" when it covers the whole known history. */
export function streakLabel(
  streak: { direction: number; count: number; capped?: boolean } | null | undefined,
): string {
  if (!streak) return missing;
  if (!streak.direction) return '0';
  return `${streak.direction > 0 ? '↑' : '↓'} ${streak.count}${streak.capped ? '+' : ''}`;
}

/** The elements of a candle drawn in a cell. */
export interface MiniCandle {
  candle: HTMLElement;
  candleWick: HTMLElement;
  candleBody: HTMLElement;
  /** Stands in for the figure while a price is missing. */
  candleEmpty: HTMLElement;
}

/** Builds a mini candle at the end of a cell. */
export function buildMiniCandle(parent: Element): MiniCandle {
  const candle = appendElement(parent, 'span', 'mini-candle');
  candle.setAttribute('role', 'img');
  const candleWick = appendElement(candle, 'span', 'mini-candle-wick');
  const candleBody = appendElement(candle, 'span', 'mini-candle-body');
  const candleEmpty = appendElement(parent, 'span', 'muted');
  candleEmpty.textContent = missing;
  candle.hidden = true;
  return { candle, candleWick, candleBody, candleEmpty };
}

/** Draws a bar in its mini candle. `note` ends the figure's description. */
export function drawMiniCandle(figure: MiniCandle, bar: Bar | null | undefined, note = ''): void {
  const { candle, candleWick, candleBody, candleEmpty } = figure;
  const drawable = !!bar && [bar.o, bar.h, bar.l, bar.c].every(Number.isFinite);
  candle.toggleAttribute('hidden', !drawable);
  candleEmpty.toggleAttribute('hidden', drawable);
  if (!drawable) return;
  const { o, h, l, c } = bar;
  const range = h - l;
  const top = range ? ((h - Math.max(o, c)) / range) * 100 : 50;
  const height = range ? (Math.abs(c - o) / range) * 100 : 0;
  paintAttribute(candle, 'class', `mini-candle ${color(c - o)}`.trim());
  candleWick.toggleAttribute('hidden', !range);
  paintAttribute(candleBody, 'class', height ? 'mini-candle-body' : 'mini-candle-body doji');
  paintPercent(candleBody, 'top', top);
  paintPercent(candleBody, 'height', height);
  const label = `Open ${number(o)} · Haut ${number(h)} · Bas ${number(l)} · Close ${number(c)}${note}`;
  paintAttribute(candle, 'title', label);
  paintAttribute(candle, 'aria-label', label);
}

/** Writes a place or size, in per cent of what holds the element, only when it changed. */
export function paintPercent(node: HTMLElement, property: 'top' | 'left' | 'height', share: number): void {
  // Two decimals come back from the page as they were written, so that an unmoved element compares equal.
  const value = `${Number(share.toFixed(2))}%`;
  if (node.style[property] !== value) node.style[property] = value;
}

/** Writes a bias on its button, in the colour of its direction; none while that is unknown. */
export function paintBias(button: Element, label: string | undefined, direction: number | undefined): void {
  const tone = direction === undefined ? '' : direction > 0 ? ' bull' : direction < 0 ? ' bear' : ' range';
  paint(button, label ?? 'En attente', `quote-bias${tone}`);
}

/** A cell that tells a trend in two lines. */
export interface TrendCell {
  cell: HTMLElement;
  direction: HTMLElement;
  strength: HTMLElement;
}

/** Appends a trend cell to a row. */
export function appendTrendCell(row: Element): TrendCell {
  const cell = appendElement(row, 'td', 'trend');
  const [direction, strength] = appendLines(cell, 2);
  return { cell, direction, strength };
}

const trendColors = { Bull: 'positive', Bear: 'negative', Range: 'muted' };

/** Writes a trend, or why there is none, and gives back the classes of the cell's fill. */
export function drawTrend(
  { cell, direction, strength }: TrendCell,
  trend: TrendReading | null | undefined,
  unavailable: string,
): string {
  paint(
    direction,
    trend?.label ?? trend?.direction ?? missing,
    trend ? trendColors[trend.direction] : 'muted',
  );
  paint(strength, trend && !trend.label ? trend.strength : '', 'secondary');
  const fill = trend ? `bg-${trend.direction} strength-${trend.strength}`.toLowerCase() : '';
  paintAttribute(cell, 'class', `trend ${fill}`.trim());
  const votes = trend && `${trend.bull} Bull · ${trend.bear} Bear · ${trend.neutral} neutre`;
  paintAttribute(cell, 'title', trend?.detail ?? votes ?? unavailable);
  return fill;
}

/** The text elements of a bar's open, high and low. */
export interface CandlePrices {
  open: Element;
  high: Element;
  highTime: Element;
  low: Element;
  lowTime: Element;
}

/** Writes a bar's open, high and low, with the time of both extremes or its estimate. */
export function drawCandlePrices(
  cells: CandlePrices,
  bar: Bar | null | undefined,
  extremes: { hMinute?: number; lMinute?: number } = {},
  { approxSeconds = false, includeDate = false } = {},
): void {
  paint(cells.open, `O  ${number(bar?.o)}`, 'range-open-value');
  paint(cells.high, `H  ${number(bar?.h)}`);
  paint(cells.low, `L  ${number(bar?.l)}`);
  const paintTime = (node: Element, exact: Value, estimate: Value, tradingDate: Value) => {
    const seconds = approxSeconds && Number.isFinite(exact);
    if (seconds) paintExtremeTime(node, undefined, exact, { seconds, includeDate, tradingDate });
    else paintExtremeTime(node, exact, estimate, { includeDate, tradingDate });
  };
  paintTime(cells.highTime, bar?.hTime, extremes.hMinute ?? bar?.hMinute, bar?.hDate);
  paintTime(cells.lowTime, bar?.lTime, extremes.lMinute ?? bar?.lMinute, bar?.lDate);
}

/** Writes when an extreme was traded: exactly, else estimated, else only its trading date. */
export function paintExtremeTime(
  node: Element,
  time: Value,
  minute: Value,
  options: { seconds?: boolean; includeDate?: boolean; tradingDate?: Value } = {},
): void {
  const { seconds, includeDate, tradingDate } = options;
  const date = (instant: Value) => (includeDate ? `${alertDate(instant)} ` : '');
  let text = missing;
  let title = 'Heure de transaction indisponible pour cet extrême';
  if (Number.isFinite(time)) {
    text = date(time) + extremeClock(time);
    title = `${new Date(time!).toISOString()} UTC · affiché en heure de New York`;
  } else if (Number.isFinite(minute)) {
    text = `≈ ${date(minute)}${seconds ? preciseClock(minute) : minuteClock(minute)}`;
    title = `${seconds ? 'Seconde' : 'Minute'} du haut ou du bas estimée · heure de New York`;
  } else if (Number.isFinite(tradingDate)) {
    text = sessionDate(tradingDate);
    title = 'Date de la séance de l’extrême';
  }
  paint(node, text, 'secondary extreme-time');
  paintAttribute(node, 'title', title);
}

/** Writes how far a bar's close is from its high and from its low. */
export function drawCloseDistances([high, low]: readonly Element[], bar: Bar | null | undefined): void {
  const close = Number.isFinite(bar?.c) ? bar : undefined;
  paintCloseDistance(high, 'H−C', close && close.h - close.c, close?.c, 'high');
  paintCloseDistance(low, 'C−L', close && close.c - close.l, close?.c, 'low');
}

/** Writes one distance from the close, in points and in per cent of the close. */
export function paintCloseDistance(
  node: Element,
  label: string,
  points: Value,
  close: Value,
  side: 'high' | 'low',
): void {
  if (!Number.isFinite(points)) paint(node, `${label}  ${missing}`, 'close-distance');
  else {
    const share = pct((points! / Math.abs(close!)) * 100);
    paint(node, `${label}  ${number(points)} pts · ${share}`, `close-distance close-distance-${side}`);
  }
}

/**
 * Puts a settings button beside the overlay choices whose waves can be tuned; any other choice keeps its label
 * alone.
 */
export function waveSettingsControl(label: HTMLElement, kind: string, frameKey?: string): HTMLElement {
  if (kind !== 'Vagues d’Elliott' && kind !== 'TTM Squeeze') return label;
  const row = label.ownerDocument.createElement('div');
  row.className = 'chart-wave-setting-row';
  label.replaceWith(row);
  const button = dialogButton(row.ownerDocument, 'chart-wave-settings-button', 'wave-bias-settings-dialog');
  button.textContent = 'Paramètres';
  button.setAttribute('aria-label', 'Paramètres Elliott et Squeeze pour les biais');
  // The dialog belongs to the journal, which not every page has.
  button.hidden = !$('wave-bias-settings-dialog');
  button.addEventListener('click', () => {
    const unit = $<HTMLSelectElement>('chart-level-frame');
    if (frameKey && unit && unit.value !== frameKey) {
      unit.value = frameKey;
      unit.dispatchEvent(new Event('change', { bubbles: true }));
    }
    const dialog = $<HTMLDialogElement>('wave-bias-settings-dialog');
    if (dialog && !dialog.open) dialog.showModal();
    dialog?.ownerDocument.defaultView?.focus();
  });
  row.append(label, button);
  return row;
}

/** The button that shows the market structure of a unit or session. */
export function structureButton(
  key: string,
  label: string,
  showStructure: (key: string) => void,
): HTMLButtonElement {
  const button = dialogButton(document, 'structure-button', 'structure-dialog');
  button.textContent = 'Struc.';
  button.setAttribute('aria-label', `Struc. · Structure du marché · ${label}`);
  button.addEventListener('click', () => {
    if (button.ownerDocument !== document) window.focus();
    showStructure(key);
  });
  return button;
}

/** A button that opens a dialog. */
export function dialogButton(page: Document, classes: string, dialog: string): HTMLButtonElement {
  const button = page.createElement('button');
  button.type = 'button';
  button.className = classes;
  button.setAttribute('aria-haspopup', 'dialog');
  button.setAttribute('aria-controls', dialog);
  return button;
}
