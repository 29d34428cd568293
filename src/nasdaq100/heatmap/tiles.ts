import type { NasdaqRow } from '../../market-time/nasdaq-roster';

/** The place of a company on the map, in per cent of the map's sides. */
export interface WeightTile {
  item: NasdaqRow;
  x: number;
  y: number;
  w: number;
  h: number;
}

type Place = Omit<WeightTile, 'item'>;

/** Lays out companies by halves of their weight, the heaviest at the top left. Each area goes by the weight. */
export function weightTiles(rows: readonly NasdaqRow[]): WeightTile[] {
  const weighted = rows.filter(([, , weight]) => weight > 0 && weight < Infinity).sort((a, b) => b[2] - a[2]);
  const total = weighted.reduce((sum, [, , weight]) => sum + weight, 0);
  const tiles: WeightTile[] = [];

  function lay(part: readonly NasdaqRow[], weight: number, { x, y, w, h }: Place): void {
    if (part.length < 2) {
      for (const item of part) tiles.push({ item, x, y, w, h });
      return;
    }
    let first = 0;
    let count = 0;
    while (first < weight / 2 && count < part.length - 1) first += part[count++][2];
    const ratio = first / weight;
    const [left, right] = [part.slice(0, count), part.slice(count)];
    if (w >= h) {
      lay(left, first, { x, y, w: w * ratio, h });
      lay(right, weight - first, { x: x + w * ratio, y, w: w * (1 - ratio), h });
    } else {
      lay(left, first, { x, y, w, h: h * ratio });
      lay(right, weight - first, { x, y: y + h * ratio, w, h: h * (1 - ratio) });
    }
  }
  lay(weighted, total, { x: 0, y: 0, w: 100, h: 100 });
  return tiles;
}
