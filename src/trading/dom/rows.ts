import { createRowView, type RowScene, type RowView } from './row-view';
import type { DomRow } from './types';

/** The rows of one redraw. */
interface Taken {
  rows: readonly DomRow[];
  scene?: RowScene;
  /** The views that show them already. */
  drawn: WeakSet<RowView>;
  amendment?(view: RowView): void;
}

/** Keeps one table row for each tick shown, and adds, moves or removes only those that differ from the last drawing. */
export function createRowTable(body: HTMLElement) {
  let byTick = new Map<number, RowView>();
  let taken: Taken = { rows: [], drawn: new WeakSet() };

  function arrange(rows: readonly DomRow[]): RowView[] {
    const before = byTick;
    const views = rows.map(row => before.get(row.tick) ?? createRowView(row));
    byTick = new Map(views.map(view => [view.tick, view]));
    for (const [tick, view] of before) if (!byTick.has(tick)) view.element.remove();
    let next = body.firstElementChild;
    for (const { element } of views)
      if (element === next) next = next.nextElementSibling;
      else body.insertBefore(element, next);
    return views;
  }

  function leaveRoom(side: 'height' | 'paddingTop', rows: number): void {
    const length = `calc(var(--dom-row) * ${rows})`;
    if (body.style[side] !== length) body.style[side] = length;
  }

  /** Puts the rows from one place to before another on the page. */
  function show(from: number, to: number): void {
    const { rows, scene, drawn, amendment } = taken;
    const first = Math.max(0, Math.min(from, rows.length - (to - from)));
    leaveRoom('height', rows.length);
    leaveRoom('paddingTop', first);
    arrange(rows.slice(first, first + to - from)).forEach((view, offset) => {
      if (!scene || drawn.has(view)) return;
      const index = first + offset;
      const afterGap = !scene.byVolume && index > 0 && rows[index - 1].tick - view.tick > 1;
      view.draw(rows[index], scene, index, afterGap);
      amendment?.(view);
      drawn.add(view);
    });
  }

  return {
    count: () => taken.rows.length,
    /** The place of a tick's row from the top, -1 without one. */
    indexOf: (tick: number | undefined): number => taken.rows.findIndex(row => row.tick === tick),
    /** Takes new rows; the next `show` draws them. */
    take(rows: readonly DomRow[], shared: Omit<RowScene, 'largestVolume' | 'largestSize'>): void {
      const scene = { ...shared, largestVolume: 1, largestSize: 1 };
      for (const { volume = 0, bidDepth = 0, askDepth = 0 } of rows) {
        scene.largestVolume = Math.max(scene.largestVolume, volume);
        scene.largestSize = Math.max(scene.largestSize, bidDepth, askDepth);
      }
      taken = { rows, scene, drawn: new WeakSet() };
    },
    show,
    /** Runs `draw` on the rows of the page, and on those that come into it until new rows are taken. */
    amend(draw: (view: RowView) => void): void {
      taken.amendment = draw;
      for (const view of byTick.values()) draw(view);
    },
    /** Forgets all rows, as their ticks mean other prices in another market. */
    clear(): void {
      taken = { rows: [], drawn: new WeakSet() };
      show(0, 0);
    },
  };
}

/** The body of the ladder's table: as high as all its rows, of which only those asked for are on the page. */
export type RowTable = ReturnType<typeof createRowTable>;
