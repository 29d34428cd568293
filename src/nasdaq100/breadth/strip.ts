/*
 * Recounts the breadth from the current snapshot and ranges on each call, then paints four cells:
 * change, 26 weeks, 52 weeks and average. Nothing is kept between calls, and without a snapshot
 * the counts are zero and the cells show their reasons.
 */
import { counted } from '../../shell/french';
import { paintText } from '../../shell/paint';
import type { NasdaqFeed } from '../feed/feed';
import type { ViewPart } from '../view-part';
import { nasdaqFinvizBreadth } from './breadth';

/** Shows how many companies of the index go which way. */
export function drawBreadthStrip(
  get: ViewPart,
  { snapshot, ranges }: Pick<NasdaqFeed, 'snapshot' | 'ranges'>,
  total: number,
): void {
  const { quotes = [], fetchedAt = Date.now() } = snapshot ?? {};
  const counts = nasdaqFinvizBreadth(quotes, ranges.ranges, fetchedAt);
  const missing = 'Données Finviz indisponibles';
  // Seen only while the coverage is 0; once some ranges are there, the cell shows its figures even
  // if loading goes on.
  const missingRange = ranges.loading ? 'Historique Finviz en cours' : missing;

  const draw = (name: string, up: number, down: number, coverage: number, more: string, reason: string) => {
    // Relies on the cell's first three children standing in this order: up, down, detail.
    const [first, second, detail] = get(`breadth-${name}`).children;
    // A dash means that nothing is known, whereas 0 means that companies were compared and none
    // went this way.
    paintText(first, coverage ? String(up) : '—');
    paintText(second, coverage ? String(down) : '—');
    paintText(detail, coverage ? `${coverage}/${total} titres${more}` : reason);
  };
  const { unchanged, atSma200 } = counts;
  const stable = unchanged ? ` · ${counted(unchanged, 'stable')}` : '';
  const onAverage = atSma200 ? ` · ${atSma200} à la SMA` : '';
  draw('change', counts.advance, counts.decline, counts.changeCoverage, stable, missing);
  draw('26', counts.newHigh26, counts.newLow26, counts.coverage26, '', missingRange);
  draw('52', counts.newHigh52, counts.newLow52, counts.coverage52, '', missingRange);
  draw('sma', counts.aboveSma200, counts.belowSma200, counts.smaCoverage, onAverage, missing);
}
