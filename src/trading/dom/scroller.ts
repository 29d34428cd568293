import { $ } from '../../shell/lookup';
import type { RowTable } from './rows';

/** Rows beyond each edge of the box: few while it stands still, many while the trader scrolls faster than frames come. */
const spareRows = { still: 6, scrolling: 50 };

/**
 * The ladder's scrolling, which tells its own moves from the trader's and keeps the rows in sight on the page.
 * `scrolled` runs when the trader scrolls, `resized` when the container's height changed.
 */
export function createScroller(
  container: HTMLElement,
  table: RowTable,
  calls: { scrolled(): void; resized(): void },
) {
  let scrollTop = 0;
  let height = 0;
  let centerIndex = -1;
  let rowCount = 0;
  let pinnedTop = 0;
  let rowHeight = 20;

  function showAt(top: number, spare = spareRows.still, boxHeight = height): void {
    table.show(Math.floor(top / rowHeight) - spare, Math.ceil((top + boxHeight) / rowHeight) + spare);
  }

  /** The rows may have another height. */
  function measure(): void {
    rowHeight = Number.parseFloat(getComputedStyle(container).getPropertyValue('--dom-row')) || rowHeight;
    showAt(container.scrollTop, spareRows.still, container.clientHeight);
  }

  function scrollTo(top: number): void {
    // The rows first: the page is then laid out once.
    showAt(top);
    container.scrollTop = top;
    ({ scrollTop, clientHeight: height } = container);
    showAt(scrollTop);
  }

  container.addEventListener('scroll', () => {
    // A container that grew or was hidden scrolls by itself.
    if (container.scrollTop === scrollTop) return;
    const byTrader = container.clientHeight === height;
    ({ scrollTop } = container);
    showAt(scrollTop, spareRows.scrolling, container.clientHeight);
    if (byTrader) calls.scrolled();
  });
  container.addEventListener('pointerdown', event => {
    const { clientWidth, clientHeight, scrollHeight } = container;
    const onBar = event.target === container && event.offsetX >= clientWidth && event.offsetY < clientHeight;
    if (event.button === 0 && onBar && scrollHeight > clientHeight) calls.scrolled();
  });
  const observer = new ResizeObserver(() => {
    ({ scrollTop, clientHeight: height } = container);
    measure();
    calls.resized();
  });
  for (const box of [container, $('replay-dom-mount')!]) observer.observe(box);

  return {
    /** After a drawing: shows the rows in sight, of whose height the observer tells nothing while this window is hidden. */
    fill: () => (container.ownerDocument === document ? showAt(scrollTop) : measure()),
    measure,
    /** Brings the row of a tick to the middle. False when there is no such row to be seen. */
    centerOn(tick: number | undefined): boolean {
      centerIndex = table.indexOf(tick);
      // The body gets the height of its new rows before the box is scrolled.
      showAt(scrollTop);
      if (centerIndex < 0 || !container.clientHeight) {
        // A table that has lost its rows scrolls by itself.
        ({ scrollTop } = container);
        return false;
      }
      const rowsTop = container.querySelector('tbody')!.getBoundingClientRect().top;
      const middle = container.getBoundingClientRect().top + container.clientHeight / 2;
      scrollTo(container.scrollTop + rowsTop + (centerIndex + 0.5) * rowHeight - middle);
      return true;
    },
    /** The row of a tick is in the box. */
    shows(tick: number | undefined): boolean {
      const top = table.indexOf(tick) * rowHeight - scrollTop;
      return top >= 0 && top <= height - rowHeight;
    },
    toTop(): void {
      centerIndex = -1;
      scrollTo(0);
    },
    /** Notes where the rows are on the screen. */
    pin(): void {
      pinnedTop = container.getBoundingClientRect().top;
    },
    /** Brings them back there when something above the ladder has grown or shrunk. */
    holdPinned(): void {
      const { top } = container.getBoundingClientRect();
      if (top !== pinnedTop) scrollTo(container.scrollTop + top - pinnedTop);
      pinnedTop = top;
    },
    /** After a drawing: keeps the centre at its height on the screen when distant rows came or went above it. */
    keep(centerTick: number | undefined): void {
      const index = table.indexOf(centerTick);
      const moved = index < 0 || centerIndex < 0 ? 0 : index - centerIndex;
      // Reading the position lays the page out, so it is done only when the position may have changed.
      if (moved) scrollTo(scrollTop + moved * rowHeight);
      else if (table.count() < rowCount) {
        showAt(scrollTop);
        ({ scrollTop } = container);
      }
      centerIndex = index;
      rowCount = table.count();
    },
  };
}
