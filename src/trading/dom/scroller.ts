import { $ } from '../../shell/lookup';
import type { RowTable } from './rows';

/** The ladder's scrolling, which tells its own moves from the trader's. */
export interface Scroller {
  /** Brings the row of a tick to the middle. False when there is no such row to be seen. */
  centerOn(tick: number | undefined): boolean;
  toTop(): void;
  /** After a drawing: keeps the centre at its height on the screen when distant rows came or went above it. */
  keep(centerTick: number | undefined): void;
  /** Notes where the rows are on the screen. */
  pin(): void;
  /** Brings them back there when something above the ladder has grown or shrunk. */
  holdPinned(): void;
}

/** Connects the scrolling container. `scrolled` runs when the trader scrolls, `resized` when its height changed. */
export function createScroller(
  container: HTMLElement,
  table: RowTable,
  calls: { scrolled(): void; resized(): void },
): Scroller {
  let scrollTop = 0;
  let height = 0;
  let centerIndex = -1;
  let rowCount = 0;
  let pinnedTop = 0;

  const indexOf = (tick: number | undefined) => table.views().findIndex(view => view.tick === tick);
  function scrollTo(top: number): void {
    container.scrollTop = top;
    ({ scrollTop, clientHeight: height } = container);
  }

  container.addEventListener('scroll', () => {
    // A container that grew or was hidden scrolls by itself.
    const byTrader = container.scrollTop !== scrollTop && container.clientHeight === height;
    ({ scrollTop } = container);
    if (byTrader) calls.scrolled();
  });
  container.addEventListener('pointerdown', event => {
    const { clientWidth, clientHeight, scrollHeight } = container;
    const onBar = event.target === container && event.offsetX >= clientWidth && event.offsetY < clientHeight;
    if (event.button === 0 && onBar && scrollHeight > clientHeight) calls.scrolled();
  });
  const observer = new ResizeObserver(() => {
    ({ scrollTop, clientHeight: height } = container);
    calls.resized();
  });
  for (const box of [container, $('replay-dom-mount')!]) observer.observe(box);

  return {
    centerOn(tick) {
      centerIndex = indexOf(tick);
      if (centerIndex < 0 || !container.clientHeight) return false;
      const row = table.views()[centerIndex].element.getBoundingClientRect();
      const middle = container.getBoundingClientRect().top + container.clientHeight / 2;
      scrollTo(container.scrollTop + row.top + row.height / 2 - middle);
      return true;
    },
    toTop() {
      centerIndex = -1;
      scrollTo(0);
    },
    pin() {
      pinnedTop = container.getBoundingClientRect().top;
    },
    holdPinned() {
      const { top } = container.getBoundingClientRect();
      if (top !== pinnedTop) scrollTo(container.scrollTop + top - pinnedTop);
      pinnedTop = top;
    },
    keep(centerTick) {
      const views = table.views();
      const index = indexOf(centerTick);
      const moved = index < 0 || centerIndex < 0 ? 0 : index - centerIndex;
      // Reading the position lays the page out, so it is done only when the position may have changed.
      if (moved) scrollTo(scrollTop + moved * views[index].element.getBoundingClientRect().height);
      else if (views.length < rowCount) ({ scrollTop } = container);
      centerIndex = index;
      rowCount = views.length;
    },
  };
}
