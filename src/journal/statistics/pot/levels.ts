/*
 * Turns the trader's POT levels into chart lines and draws their names beside them. `potLine`
 * makes the level with its texts and colour; the layer asks `read` for such levels at each plan,
 * and both the marks and the text painter use that one list.
 */
import { writeAt } from '../../../chart/layers/plot-texts';
import { axisFont } from '../../../chart/palette';
import { type ChartLayer, ranks, slots } from '../../../chart/types';
import type { MarketState } from '../../../feeds/types';
import type { ChartLevel } from '../../../market-time/types';
import { number } from '../../../shell/formats';
import { type PotLevel, roleOf } from './ladder';
import { potPercent } from './reading';

const colors = { TP: '#79e4ba', SL: '#ff9eab' };
const plainColor = '#83cfff';

/** The line of one of the trader's levels, with how often it was touched where that is known. */
export function potLine(
  { index, price }: PotLevel,
  reference: number | undefined,
  side: number,
  chance: number | undefined,
): ChartLevel {
  // Without a role, when the price equals the reference or no reference is known, the name falls
  // back to the level's number: index 1 becomes `POT 2` in the plain colour.
  const role = roleOf(price, reference, side);
  const name = role ? `${role} POT` : `POT ${index + 1}`;
  const share = chance === undefined ? '' : potPercent(chance);
  return {
    tag: share ? `${name} ${share}` : name,
    label: [name, number(price), share && `${share} de touche`].filter(Boolean).join(' · '),
    price,
    color: role ? colors[role] : plainColor,
    kind: 'pot-protection',
    dash: [4, 4],
  };
}

/** The trader's levels on the live chart, each with its name on the line. */
export function potLevelsLayer(read: (market: MarketState | undefined) => readonly ChartLevel[]): ChartLayer {
  return {
    id: 'POT levels',
    order: 50,
    plan({ market, endTime }) {
      // A plan with an end time gets no levels, and `read` isn't even called for it.
      const levels = endTime === undefined ? read(market) : [];
      if (!levels.length) return undefined;
      return {
        marks: levels.map(level => ({ rank: ranks.pot, line: 'under', level })),
        paint: [
          [
            slots.levelTexts,
            surface => {
              const { top, y, measure } = surface;
              const left = surface.left + 7;
              for (const { label, price, color } of levels) {
                // The text sits 4 above its line but stays inside the top edge: with `top` 0 and
                // the line at 5, the baseline is 10 instead of 1.
                const baseline = Math.max(top + 10, y(price) - 4);
                const right = left + measure(label, axisFont);
                const place = { left, right, top: baseline - 9, bottom: baseline + 2 };
                writeAt(surface, label, place, color, axisFont);
              }
            },
          ],
        ],
      };
    },
  };
}
