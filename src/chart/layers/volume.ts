/*
 * Shows traded volume by price in three places: inside the candles, as bubbles and as texts and a
 * table on the page. One drawing runs through `plan`, then painting, then `after`, and they share
 * the variables of the closure. `plan` computes the rows and prepares what is to be read, painting
 * records where the bubbles are, and `after` writes the page and empties the readings. Only the
 * chosen bubble and the table's writer outlive a drawing, while the bubble positions stay until
 * the next plan so that clicks can be matched with them.
 */
import type { FootprintLevels } from '../../market-time/types';
import { number, timeFormat, tradedVolume } from '../../shell/formats';
import { plural } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import type { ChartView } from '../chart-view';
import { chartFootprint } from '../indicators/chart-footprint';
import {
  type BubbleSide,
  bubbleSides,
  hitVolumeBubble,
  layoutVolumeBubbles,
  type VolumeBubble,
} from '../indicators/chart-volume-bubbles';
import { type ChartInput, type ChartLayer, type Surface, slots } from '../types';
import { drawFootprint } from './footprint';
import { type FootprintReading, setupFootprintDetails } from './footprint-details';
import { clipToPlot } from './segments';

/** What the volume layer reads besides the drawing's own record. */
export interface VolumeContext {
  /**
   * The candle chosen by a click; without one the last candle is read.
   */
  view: Pick<ChartView, 'selectedBar'>;
  /** The volume by price is shown inside the candles. */
  footprint(): boolean;
  /** The largest volumes are shown as bubbles. */
  bubbles(): boolean;
}

const sideNames: Record<BubbleSide, string> = { buy: 'Achats', sell: 'Ventes', unknown: 'Sens inconnu' };

/**
 * The volume is left out on purpose of this type: it grows with new trades and is looked up again
 * for each drawing.
 */
type SelectedBubble = Pick<VolumeBubble, 'side' | 'price'>;

/** The traded volume at each price: inside the candles, as bubbles beside them and as a table below the chart. */
export function volumeLayer({ view, footprint, bubbles }: VolumeContext): ChartLayer {
  // Set up on the first `after` that finds the panel, then kept, so the setup runs once per layer.
  let details: ReturnType<typeof setupFootprintDetails> | undefined;
  // Filled while painting and read by `hit`, so it holds the bubbles as they are on screen.
  let drawn: VolumeBubble[] = [];
  let selected: SelectedBubble | undefined;
  /** Of the drawing under way; absent when something else stands in the chart's place. */
  let reading: FootprintReading | undefined;
  // A function rather than a text, because whether bubbles were drawn is known only after
  // painting.
  let readBubble: (() => string) | undefined;

  return {
    id: 'volume',
    order: 40,
    writes: ['footprint'],

    plan(input, facts) {
      const hasFootprint = footprint();
      const hasBubbles = bubbles();
      // Emptied before the early returns: a layer that is switched off must leave no bubble to
      // click and no text to show.
      drawn = [];
      reading = readBubble = undefined;
      // Switching the bubbles off also drops the choice, so switching them on again starts with
      // the hint.
      if (!hasBubbles) selected = undefined;
      if (!hasFootprint && !hasBubbles) return undefined;

      const { bars, unit, market, tickSize, replay, source, equity } = input;
      // A replayed market gives no trade buffer, so its rows are computed without live trades.
      const buffer = market?.replayTime === undefined ? market?.volumeTrades : undefined;
      const rows = chartFootprint(bars, unit, buffer, tickSize);
      const bar = view.selectedBar ?? bars.at(-1);
      // `rows` runs parallel to `bars`. A chosen candle that is no longer displayed has index -1
      // and therefore no levels.
      const levels = bar && rows[bars.indexOf(bar)];
      if (hasFootprint) {
        facts.footprint = new Set(bars.filter((_, index) => rows[index]?.size));
        // A missing tick size compares as false, which leaves the reading without a bar.
        const isKnown = unit && tickSize! > 0;
        reading = { replay, bar: isKnown ? bar : undefined, levels, open: bar === source.current, equity };
      }
      if (hasBubbles) readBubble = () => bubbleText(input, levels, bar?.time, selected, drawn.length > 0);
      // Nothing to paint, but the readings are already set, so `after` can still say why there is
      // no volume.
      if (!rows.some(row => row?.size)) return undefined;

      return {
        paint: [
          [slots.footprint, surface => hasFootprint && drawFootprint(surface, rows, tickSize!)],
          [
            slots.bubbles,
            surface => {
              if (hasBubbles && !replay) drawn = drawBubbles(surface, rows);
            },
          ],
        ],
        hit(x, y) {
          const bubble = hitVolumeBubble(drawn, x, y);
          // The distance counts from the rim and is 0 inside: 10 pixels from the centre of a
          // bubble with radius 6 gives 4.
          return (
            bubble && {
              distance: Math.max(0, Math.hypot(bubble.x - x, bubble.y - y) - bubble.radius),
              bar: bars[bubble.index],
              select: () => void (selected = bubble),
              forget: () => void (selected = undefined),
            }
          );
        },
      };
    },

    after() {
      const panel = $('chart-footprint-panel');
      if (panel) {
        details ??= setupFootprintDetails(
          panel,
          $('chart-footprint-status')!,
          $<HTMLTableSectionElement>('chart-footprint-rows')!,
        );
        // Called without a reading too, which is how the panel learns that it has to hide.
        details(reading);
      }
      const legend = $('chart-volume-bubbles-legend');
      if (legend) {
        paintHidden(legend, !readBubble);
        if (readBubble) paintText($('chart-volume-bubbles-status')!, readBubble());
      }
      // A later `after` without a plan before it then finds nothing to read and hides both parts.
      reading = readBubble = undefined;
    },
  };
}

function drawBubbles(surface: Surface, rows: readonly (FootprintLevels | undefined)[]): VolumeBubble[] {
  const { context, candleRight } = surface;
  // The right edge is the candles' own, for layout and clipping alike, so bubbles keep out of the
  // space beyond it.
  const bubbles = layoutVolumeBubbles(rows, { ...surface, right: candleRight });
  clipToPlot({ ...surface, right: candleRight });
  context.lineWidth = 1.15;
  for (const { x, y, radius, side } of bubbles) {
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fillStyle = bubbleSides[side].fill;
    context.fill();
    context.strokeStyle = bubbleSides[side].stroke;
    context.stroke();
  }
  return bubbles;
}

/** The volume of the chosen bubble as it stands now, or what there is to see. */
function bubbleText(
  { tickSize = Number.NaN, equity, replay }: ChartInput,
  levels: FootprintLevels | undefined,
  time: number | undefined,
  selected: SelectedBubble | undefined,
  hasBubbles: boolean,
): string {
  // Levels are keyed by whole ticks: 101 at a tick of 0.25 is key 404. Rounding absorbs the error
  // of the division. When the candle has no volume there on that side, the general hints below
  // apply.
  const volume = selected && levels?.get(Math.round(selected.price / tickSize))?.[selected.side];
  if (volume) {
    const { side, price } = selected;
    const traded = `${tradedVolume(volume)} ${equity ? 'titre' : 'contrat'}${plural(volume)} à ${number(price)}`;
    return `${sideNames[side]} · ${traded} · ${timeFormat(time)} NY`;
  }
  if (replay)
    return 'Le Replay affiche des bougies agrégées. Le volume par prix est disponible avec les transactions en direct.';
  if (hasBubbles) return 'Clique sur une bulle pour lire son volume.';
  return 'En attente de transactions dans la partie visible du graphique.';
}
