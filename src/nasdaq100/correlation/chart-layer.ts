import { drawSegments, type Segment } from '../../chart/layers/segments';
import { type ChartLayer, slots } from '../../chart/types';
import { type ComparedLine, type ComparisonLine, comparisonLines } from './comparison-lines';

const lineWidth = 1.65;

/** The pieces of a line between candles that follow each other and both have a point. */
function* pieces({ points }: ComparisonLine): Generator<Segment> {
  for (let index = 1; index < points.length; index++) {
    const [from, to] = [points[index - 1], points[index]];
    if (from !== undefined && to !== undefined) yield [index - 1, from, index, to];
  }
}

/** The compared contracts as lines over the candles; `drawn` hears of them after each drawing. */
export function comparisonsLayer(
  peers: () => readonly ComparedLine[],
  drawn: (lines: readonly ComparisonLine[]) => void,
): ChartLayer {
  let lines: readonly ComparisonLine[] = [];
  return {
    id: 'comparisons',
    order: 50,
    plan({ bars, unit, now }) {
      lines = [];
      const compared = peers();
      if (!compared.length) return undefined;
      lines = comparisonLines(bars, unit, compared, now);
      const prices = lines.flatMap(({ points }) => points.filter(point => point !== undefined));
      return {
        prices,
        paint: [
          [
            slots.comparisons,
            surface => {
              for (const line of lines) drawSegments(surface, pieces(line), line.color, [], lineWidth);
            },
          ],
        ],
      };
    },
    after: layout => drawn(layout ? lines : []),
  };
}
