import type { FootprintLevels } from '../../market-time/types';

/** Which volume of a level a bubble shows. */
export type BubbleSide = 'buy' | 'sell' | 'unknown';

/** How the bubbles of a side look, and on which side of their candle they stand. */
export const bubbleSides: Readonly<Record<BubbleSide, { fill: string; stroke: string; direction: number }>> =
  {
    buy: { fill: 'rgba(34, 197, 133, 0.32)', stroke: '#63e1a9', direction: 1 },
    sell: { fill: 'rgba(244, 76, 101, 0.33)', stroke: '#ff8b9c', direction: -1 },
    unknown: { fill: 'rgba(170, 182, 199, 0.28)', stroke: '#aab6c7', direction: 0 },
  };

/** A large volume at one price of one candle, as a circle on the chart. */
export interface VolumeBubble {
  /** Place of the candle among the displayed ones. */
  index: number;
  price: number;
  side: BubbleSide;
  volume: number;
  /** Centre in canvas pixels. */
  x: number;
  y: number;
  radius: number;
}

/** The plot in which bubbles are laid out. */
export interface BubbleGeometry {
  /** Centre of a candle, and place of a price. */
  x(index: number): number;
  y(price: number): number;
  /** Pixels per candle. */
  spacing: number;
  left: number;
  right: number;
  top: number;
  bottom: number;
}

const sides = Object.keys(bubbleSides) as BubbleSide[];
const levelsPerSide = 4;
const minimumRadius = 2.5;

type Candidate = Pick<VolumeBubble, 'index' | 'price' | 'side' | 'volume' | 'y'>;

/** Adds the largest levels of each side of a candle that lie inside the plot. */
function addLargestLevels(
  candidates: Candidate[],
  levels: FootprintLevels,
  index: number,
  { y, top, bottom }: BubbleGeometry,
): void {
  const kept = sides.map((): Candidate[] => []);
  for (const level of levels.values())
    for (let number = 0; number < sides.length; number++) {
      const side = sides[number];
      const largest = kept[number];
      const volume = level[side];
      let place = largest.length;
      if (!(volume > 0) || (place === levelsPerSide && volume <= largest[place - 1].volume)) continue;
      const height = y(level.price);
      if (!(height >= top && height <= bottom)) continue;
      while (place > 0 && largest[place - 1].volume < volume) place--;
      if (largest.length === levelsPerSide) largest.pop();
      largest.splice(place, 0, { index, price: level.price, side, volume, y: height });
    }
  for (const largest of kept) candidates.push(...largest);
}

/** Whether a circle would come within a pixel of one already placed. */
function isTaken(bubbles: readonly VolumeBubble[], x: number, y: number, radius: number): boolean {
  for (const other of bubbles) {
    const reach = other.radius + radius + 1;
    if ((other.x - x) ** 2 + (other.y - y) ** 2 < reach ** 2) return true;
  }
  return false;
}

/** The bubbles to draw: the largest volumes first, and none over another. Their area follows the volume. */
export function layoutVolumeBubbles(
  rows: readonly (FootprintLevels | undefined)[],
  geometry: BubbleGeometry,
): VolumeBubble[] {
  const { spacing, left, right, top, bottom } = geometry;
  const width = right - left;
  const height = bottom - top;
  const bubbles: VolumeBubble[] = [];
  if (!(width >= 10 && height >= 10 && spacing > 0)) return bubbles;

  const candidates: Candidate[] = [];
  rows.forEach((levels, index) => {
    const centre = geometry.x(index);
    if (levels?.size && centre >= left && centre <= right)
      addLargestLevels(candidates, levels, index, geometry);
  });
  candidates.sort((a, b) => b.volume - a.volume || b.index - a.index);

  const largestRadius = Math.min(13, width / 5, height / 4, Math.max(6, 0.45 * spacing + 3));
  const offset = Math.min(4, Math.max(1, 0.16 * spacing));
  const limit = Math.max(8, Math.min(64, Math.floor((width * height) / 1650)));
  for (const candidate of candidates) {
    const { index, side, volume, y } = candidate;
    const radius = Math.max(minimumRadius, Math.sqrt(volume / candidates[0].volume) * largestRadius);
    const wanted = geometry.x(index) + bubbleSides[side].direction * (radius + offset);
    const x = Math.min(Math.max(wanted, left + radius), right - radius);
    if (isTaken(bubbles, x, y, radius)) continue;
    bubbles.push({ ...candidate, x, radius });
    if (bubbles.length === limit) break;
  }
  return bubbles;
}

/** The bubble under the pointer: the one whose edge is nearest, within `slop` pixels. */
export function hitVolumeBubble(
  bubbles: readonly VolumeBubble[],
  x: number,
  y: number,
  slop = 4,
): VolumeBubble | undefined {
  let hit: VolumeBubble | undefined;
  let nearest = Infinity;
  for (const bubble of bubbles) {
    const distance = Math.max(0, Math.hypot(bubble.x - x, bubble.y - y) - bubble.radius);
    if (distance > slop || distance >= nearest) continue;
    hit = bubble;
    nearest = distance;
  }
  return hit;
}
