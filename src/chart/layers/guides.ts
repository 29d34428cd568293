/*
 * Plans and paints the price guides of the units whose overlays ask for them. Planning ends early
 * when none is chosen; otherwise the guides come through the input's memo, and the same list goes
 * to two paint steps, one for the lines and one for the names. A segment reads as x, price, x,
 * price, and the end of a guide's last segment is where its name goes.
 */
import { medianOverlay } from '../../market-time/indicators/median';
import { elliottOverlay } from '../../market-time/indicators/wave-squeeze';
import { chartBars } from '../chart-data';
import { chartPriceGuides, type PriceGuide } from '../indicators/chart-price-guides';
import {
  channelOverlay,
  type SupportResistanceSettings,
  supportResistanceOverlay,
} from '../indicators/chart-price-indicators';
import { type ChartLayer, type Surface, slots } from '../types';
import { nameLine, namesSlot } from './plot-texts';
import { clipToPlot, drawSegments } from './segments';
import { unitDeps } from './unit-deps';

const kinds = [medianOverlay, channelOverlay, supportResistanceOverlay, elliottOverlay];
/** A wave that ends this near the left edge is named to its right. */
const waveNameRoom = 100;

/** How the trader wants the guides, by unit. */
export interface GuideSettings {
  supports: Readonly<Record<string, Partial<SupportResistanceSettings> | undefined>>;
  medians: Readonly<Record<string, { period?: unknown } | undefined>>;
}

/** Medians, channels, supports, resistances and waves of all units that show them. */
export function guidesLayer(settings: () => GuideSettings): ChartLayer {
  return {
    id: 'guides',
    order: 50,
    plan(input) {
      const { overlays, bars, series, source, unitKey, cutoff, tickSize } = input;
      if (!Object.values(overlays).some(chosen => kinds.some(kind => chosen.includes(kind))))
        return undefined;
      // Read anew on each plan, so changed settings count without building the layer again.
      const { supports, medians } = settings();
      // The settings enter as text: an equal but newly built object gives the same dependency,
      // while a change made in place gives a different one.
      const deps = [...unitDeps(input, kinds), tickSize, JSON.stringify([supports, medians])];
      const guides = input.memo('guides', deps, () =>
        chartPriceGuides(bars, series, overlays, source, unitKey, cutoff, chartBars, tickSize, supports, {
          median: medians,
        }),
      );
      if (!guides.length) return undefined;
      // Takes the two prices of each segment and skips its x values.
      return {
        prices: guides.flatMap(({ segments }) => segments.flatMap(([, from, , to]) => [from, to])),
        paint: [
          [slots.guides, surface => drawGuides(surface, guides)],
          [namesSlot, surface => nameGuides(surface, guides)],
        ],
      };
    },
  };
}

function drawGuides(surface: Surface, guides: readonly PriceGuide[]): void {
  const { context, x, y } = surface;
  clipToPlot(surface);
  for (const { segments, color, dash, kind, event } of guides) {
    drawSegments(surface, segments, color, dash, kind === 'middle' ? 1 : 1.5);
    if (event === undefined) continue;
    context.beginPath();
    // The event gives only the x of the dot; its height is the end price of the last segment, so a
    // guide with an event needs at least one.
    context.arc(x(event), y(segments[segments.length - 1][3]), 3, 0, 2 * Math.PI);
    context.fillStyle = color;
    context.fill();
  }
}

function nameGuides(surface: Surface, guides: readonly PriceGuide[]): void {
  const { left, x, y } = surface;
  for (const { label, unit, segments, color, kind } of guides) {
    if (!label) continue;
    const [, , endX, endPrice] = segments[segments.length - 1];
    const end = x(endX);
    // With the left edge at 0, a wave that ends at 60 has its name start at 64, since to the left
    // it might not fit. One that ends at 100 has its name finish at 96.
    const isLeft = kind === 'wave' && end - left < waveNameRoom;
    const line = y(endPrice);
    nameLine(surface, {
      text: label,
      unit,
      x: isLeft ? end + 4 : end - 4,
      y: line + (kind === 'bottom' ? 12 : -5),
      line,
      color,
      align: isLeft ? 'left' : 'right',
    });
  }
}
