import { createRowView, type RowScene, type RowView } from './row-view';
import type { DomRow } from './types';

/** The body of the ladder's table. */
export interface RowTable {
  /** The rows on the page, top row first. */
  views(): readonly RowView[];
  draw(rows: readonly DomRow[], scene: Omit<RowScene, 'largestVolume' | 'largestSize'>): void;
  /** Forgets all rows, as their ticks mean other prices in another market. */
  clear(): void;
}

/** Keeps one table row for each tick, and adds, moves or removes only those that differ from the last drawing. */
export function createRowTable(body: HTMLElement): RowTable {
  let byTick = new Map<number, RowView>();
  let views: RowView[] = [];

  function arrange(rows: readonly DomRow[]): void {
    const before = byTick;
    views = rows.map(row => before.get(row.tick) ?? createRowView(row));
    byTick = new Map(views.map(view => [view.tick, view]));
    for (const [tick, view] of before) if (!byTick.has(tick)) view.element.remove();
    let next = body.firstElementChild;
    for (const { element } of views)
      if (element === next) next = next.nextElementSibling;
      else body.insertBefore(element, next);
  }

  return {
    views: () => views,
    draw(rows, shared) {
      if (rows.length !== views.length || rows.some((row, index) => row.tick !== views[index].tick))
        arrange(rows);
      const scene = { ...shared, largestVolume: 1, largestSize: 1 };
      for (const { volume = 0, bidDepth = 0, askDepth = 0 } of rows) {
        scene.largestVolume = Math.max(scene.largestVolume, volume);
        scene.largestSize = Math.max(scene.largestSize, bidDepth, askDepth);
      }
      rows.forEach((row, index) => {
        const afterGap = !scene.byVolume && index > 0 && rows[index - 1].tick - row.tick > 1;
        views[index].draw(row, scene, index, afterGap);
      });
    },
    clear: () => arrange([]),
  };
}
