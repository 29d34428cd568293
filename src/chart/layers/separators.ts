import { type ChartLayer, type Surface, slots } from '../types';

/** How the named sessions are separated on the chart. */
export interface SessionSeparators {
  /** Colour of a session's lines by its label; white without one. */
  colors: Readonly<Record<string, string | undefined>>;
  /** Which of its two lines a session has, by its label; both without an entry. */
  lines: Readonly<Record<string, { start: boolean; end: boolean } | undefined>>;
}

/** Vertical lines where sessions start and end. `read` gives nothing while they are switched off. */
export function separatorsLayer(read: () => SessionSeparators | undefined): ChartLayer {
  return {
    id: 'separators',
    order: 50,
    plan() {
      const separators = read();
      return separators && { paint: [[slots.separators, surface => drawSeparators(surface, separators)]] };
    },
  };
}

function drawSeparators(surface: Surface, { colors, lines }: SessionSeparators): void {
  const { bands, left, spacing, top, volumeBottom, line } = surface;
  const placed = new Map<number, string>();
  for (const { label, left: from, right: to, startsSession, endsSession } of bands) {
    const color = colors[label] ?? '#ffffff';
    const { start = true, end = true } = lines[label] ?? {};
    const startX = Math.round(left + from * spacing);
    const endX = Math.round(left + to * spacing);
    if (endsSession && end && !placed.has(endX)) placed.set(endX, color);
    // Where one session follows another, the line is that of the new one.
    if (startsSession && start) placed.set(startX, color);
  }
  for (const [x, color] of placed) line(x, top, x, volumeBottom, color, [4, 4]);
}
