import type { LevelKind } from '../../market-time/types';
import { number } from '../../shell/formats';
import { axisFont, palette } from '../palette';
import type { Drawing, Pen, PriceLabel } from '../surface';
import type { LevelMark } from '../types';

const widths: Partial<Record<LevelKind, number>> = {
  'risk-limit': 3,
  poc: 2,
  extreme: 1.5,
  'target-stop': 1.5,
  'replay-bracket': 1.5,
  'position-entry': 1.5,
};

const dashes: Partial<Record<LevelKind, readonly number[]>> = {
  fib: [3, 5],
  'replay-order': [3, 5],
  'target-stop': [3, 5],
  extreme: [8, 4],
  poc: [8, 4],
  'last-price': [2, 3],
};

const highlighted = new Set<LevelKind>(['cursor', 'last-price']);

/** The lines of the price levels, under the candles. */
export function drawLevelLines({ marks, left, right, top, bottom, y, line }: Drawing): void {
  for (const { line: place, level } of marks) {
    const { kind, color } = level;
    const height = y(level.price);
    if (place !== 'under' || height < top || height > bottom) continue;
    line(left, height, right, height, color, level.dash ?? dashes[kind], widths[kind]);
  }
}

/** The column of price labels; a label of a line over everything brings its line along. */
export function drawLabelColumn(drawing: Drawing): void {
  const { labels, left, right, top, bottom, width, line, text, box } = drawing;
  for (const { kind, color, line: place, name, value, font, lineY, labelY } of labels) {
    if (place === 'over') line(left, lineY, right, lineY, color, [6, 4]);
    const bright = highlighted.has(kind);
    box(right + 4, labelY - 6, width - right - 4, 13, bright ? color : palette.label);
    // A price beyond the scale has its label at the edge.
    if (lineY >= top && lineY <= bottom) line(right, lineY, right + 4, labelY, color);
    const style = { color: bright ? palette.ink : color, font };
    text(name, right + 5, labelY + 3, style);
    text(value, width - 3, labelY + 3, { ...style, align: 'right' });
  }
}

/** What a label keeps of its name on a narrow chart: the time of an opening, a loss limit, the account of a position. */
const narrowNames: Partial<Record<LevelKind, RegExp>> = {
  'session-open': /\d.*$/,
  'risk-limit': /\b[DM]*LL\b/,
  'position-entry': /[^·\s][^·]*$/,
};

/** The label of a mark on the price axis. */
export function priceLabel({ level, line }: LevelMark, isNarrow = false): PriceLabel {
  const { tag, label, price, color, kind } = level;
  const font = kind === 'risk-limit' ? `bold ${axisFont}` : axisFont;
  const text = tag ?? label;
  const name = (isNarrow && narrowNames[kind]?.exec(text)?.[0]) || text;
  return { price, color, kind, line, name, value: number(price), font };
}

/** Free pixels around and between the two texts of a label. */
const labelPadding = 13;

/** Width that the widest label asks for. */
export function widestLabel(labels: readonly PriceLabel[], { measure }: Pen): number {
  return labels.reduce(
    (widest, { name, value, font }) =>
      Math.max(widest, measure(name, font) + measure(value, font) + labelPadding),
    0,
  );
}

/** The labels with their names cut to the column; the prices always stay whole. */
export function fitLabels(labels: readonly PriceLabel[], column: number, { measure }: Pen): PriceLabel[] {
  return labels.map(label => {
    const { name, value, font } = label;
    const room = column - labelPadding - measure(value, font);
    if (measure(name, font) <= room) return label;
    let end = name.length;
    while (end > 0 && measure(`${name.slice(0, end)}…`, font) > room) end--;
    return { ...label, name: end ? `${name.slice(0, end).trimEnd()}…` : '' };
  });
}
