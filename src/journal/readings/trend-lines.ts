import type { TrendAnchor } from '../../chart/detectors/chart-trends';
import { number } from '../../shell/formats';
import { compare } from '../measures';

/** A trend line with its price at the time of the reading, and the side on which the price stands. */
export interface TrendLineLevel extends TrendAnchor {
  level: number;
  side: number;
  /** Start of the forming bar. */
  next?: number;
}

/** Where a price stands against the trend lines of a unit. */
export interface TrendLineReading {
  heading: string;
  position: string;
  lines: readonly TrendLineLevel[];
  /** 1 above the line of the highs, -1 below that of the lows, 0 neither; false when the lines cross. */
  outside: number | false;
  signature: string;
  anchors: string;
}

const slopeWord = (direction: number) =>
  direction > 0 ? 'ascendante' : direction < 0 ? 'descendante' : 'horizontale';
const lineName = ({ field }: TrendAnchor) => (field === 'h' ? 'sommets' : 'creux');

function headingOf([first, second]: readonly TrendLineLevel[], crossed: boolean): string {
  if (!second) return `Ligne des ${lineName(first)} ${slopeWord(first.direction)}`;
  if (crossed) return 'Lignes de tendance croisées';
  if (first.direction !== second.direction) return 'Lignes de tendance de pentes différentes';
  return `Lignes de tendance ${slopeWord(first.direction)}s`;
}

function relationTo(line: TrendLineLevel): string {
  const relation = line.side > 0 ? 'au-dessus de' : line.side < 0 ? 'sous' : 'à hauteur de';
  return `Prix ${relation} la ligne des ${lineName(line)}`;
}

/** Reads the trend lines at a price and a time; `next` is the start of the bar after those that made them. */
export function trendLineAnalysis(
  anchors: readonly TrendAnchor[],
  price: number | undefined,
  time: number | undefined,
  tickSize?: number,
  next?: number,
): TrendLineReading | undefined {
  if (!Number.isFinite(price) || !Number.isFinite(time)) return undefined;
  const band = tickSize! > 0 ? tickSize! / 2 : 1e-8;
  const lines: TrendLineLevel[] = [];
  for (const anchor of anchors) {
    const level = anchor.second.time <= time! ? anchor.priceAt(time!, next) : Number.NaN;
    if (Number.isFinite(level)) lines.push({ ...anchor, level, side: compare(price! - level, band), next });
  }
  if (!lines.length) return undefined;
  const high = lines.find(({ field }) => field === 'h');
  const low = lines.find(({ field }) => field === 'l');
  const crossed = high !== undefined && low !== undefined && high.level <= low.level;
  const above = high !== undefined && high.side > 0;
  const below = low !== undefined && low.side < 0;
  const outside = crossed ? false : above ? 1 : below ? -1 : 0;

  const boundary = above ? high : below ? low : lines.find(({ side }) => side === 0);
  let position = relationTo(boundary ?? lines[0]);
  if (crossed) position = lines.map(relationTo).join('. ');
  else if (!boundary && lines.length > 1) position = 'Prix entre les deux lignes';
  const heading = headingOf(lines, crossed);
  return {
    heading,
    position,
    lines,
    outside,
    signature: [heading, high?.side, low?.side].join(':'),
    anchors: lines
      .map(({ field, first, second }) =>
        [field, first.time, first[field], second.time, second[field]].join(':'),
      )
      .join('|'),
  };
}

/** The reading in one line; empty without one. */
export function trendLinesText(reading: TrendLineReading | undefined): string {
  if (!reading) return '';
  const levels = reading.lines.map(
    line => `${line.field === 'h' ? 'Sommets' : 'Creux'} ${number(line.level)}`,
  );
  return [reading.heading, reading.position, ...levels].join(' · ');
}
