import { barAtTime } from '../../market-time/candles/bars';
import { barEnd, minute } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';

/** A minute stands for the shorter candles after it only so long after its start. */
const minuteServes = 2 * minute;

/** A compared contract as the chart draws it. */
export interface ComparedLine {
  label: string;
  color: string;
  /** In rising time: candles of the chart's unit, or minutes where that is shorter. */
  bars: readonly Bar[];
  contractName?: string;
  family?: string;
}

/** The way of a compared contract, as if it had started at the main one's price. */
export interface ComparisonLine extends Omit<ComparedLine, 'bars'> {
  /** One price a candle of the chart, as far as it is known. */
  points: readonly (number | undefined)[];
  /** What it did since the common start: 0.001 is 0.1 %. */
  move: number;
  /** Start of the candle from which all lines set out. */
  baseTime: number;
}

type Prices = readonly (number | undefined)[];

/** The price of a compared contract at each candle of the chart. */
function pricesAt(bars: readonly Bar[], frame: Frame, peer: readonly Bar[], now: number): Prices {
  if (frame.minutes! >= 1) return bars.map(({ time }) => barAtTime(peer, time)?.c);
  let next = 0;
  return bars.map(bar => {
    const known = Math.min(now, barEnd(frame, bar));
    while (next < peer.length && peer[next].time + minute <= known) next++;
    const last = peer[next - 1];
    return last && known - last.time <= minuteServes ? last.c : undefined;
  });
}

/** The first candle from which the most lines can set out; the last one is none, a line needs two ends. */
function commonStart(bars: readonly Bar[], lines: readonly { prices: Prices }[]): number {
  const lasts = lines.map(({ prices }) => prices.findLastIndex(price => price! > 0));
  let start = -1;
  let most = 0;
  for (let index = 0; index < bars.length - 1 && most < lines.length; index++) {
    if (!(bars[index].c > 0)) continue;
    const count = lines.filter(({ prices }, line) => prices[index]! > 0 && lasts[line] > index).length;
    if (count <= most) continue;
    start = index;
    most = count;
  }
  return start;
}

/** Sets the compared contracts on the main one's price at their first common candle. */
export function comparisonLines(
  bars: readonly Bar[],
  frame: Frame | undefined,
  peers: readonly ComparedLine[],
  now: number,
): ComparisonLine[] {
  if (!frame || bars.length < 2) return [];
  const lines = peers
    .map(peer => ({ peer, prices: pricesAt(bars, frame, peer.bars, now) }))
    .filter(({ prices }) => prices.filter(price => price! > 0).length >= 2);
  const start = commonStart(bars, lines);
  if (start < 0) return [];
  const { c: base, time: baseTime } = bars[start];
  return lines.flatMap(({ peer: { bars: _, ...names }, prices }) => {
    const from = prices[start];
    if (!(from! > 0)) return [];
    const points = prices.map((price, index) =>
      index >= start && price! > 0 ? (base * price!) / from! : undefined,
    );
    return { ...names, points, move: points.findLast(point => point)! / base - 1, baseTime };
  });
}
