/*
 * Sets the width of the ladder's dock through a CSS property on the chart viewport, and keeps the
 * trader's choice in the settings. A drag applies widths as it goes but saves only when the
 * pointer is released; a key press saves at once. Both are held within limits measured from the
 * current layout. A drag that is broken off goes back to the last chosen width.
 */
import { $ } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { clamp } from '../../shell/values/clamp';

const widthProperty = '--chart-dom-width';

interface Drag {
  pointerId: number;
  startX: number;
  startWidth: number;
  width: number;
  host: Element | null;
}

/**
 * Lets the trader set the dock's width at its divider, by pointer or keys. The returned call brings the divider in
 * line with the dock.
 */
export function setupDomWidth(
  divider: HTMLElement,
  dock: HTMLElement,
  settings: Pick<Settings, 'add' | 'save'>,
  resize: () => void,
): () => void {
  const viewport = $('chart-viewport')!;
  /** The column that the ladder shares with the account's cards. */
  const column = dock.parentElement!;
  // The last width saved or restored. While it is undefined, the property is removed and the
  // stylesheet decides.
  let preference: number | undefined;
  let drag: Drag | undefined;

  // Measures anew at each call, as the room depends on the layout. Gives nothing without a plot or
  // while the divider isn't rendered.
  function limits() {
    const plot = viewport.querySelector('.chart-plot');
    if (!plot || !divider.getClientRects().length) return undefined;
    const style = getComputedStyle(dock);
    const bound = (name: string, usual: number) =>
      Number.parseFloat(style.getPropertyValue(`--chart-dom-${name}-width`)) || usual;
    const min = bound('min', 280);
    const current = column.getBoundingClientRect().width;
    // The column may take from the plot until the chart is at its minimum. With the usual bounds,
    // a column of 300 and a plot of 700 leave 300 + 700 - 400 = 600. If the room falls below
    // `min`, `max` equals `min`.
    const room = Math.floor(current + plot.getBoundingClientRect().width - bound('chart-min', 400));
    const max = clamp(room, min, bound('cap', 640));
    const bounded = (width: number) => clamp(Math.round(width), min, max);
    return { min, max, current: bounded(current), bounded };
  }

  function announce(): void {
    const known = limits();
    if (!known) return;
    divider.ariaValueMin = String(known.min);
    divider.ariaValueMax = String(known.max);
    divider.ariaValueNow = String(known.current);
    divider.ariaValueText = `${known.current} px`;
  }

  function apply(width: number | undefined): void {
    if (width === undefined) viewport.style.removeProperty(widthProperty);
    else viewport.style.setProperty(widthProperty, `${width}px`);
    announce();
    resize();
  }

  function save(width: number): void {
    preference = width;
    apply(width);
    settings.save({ chartDomWidth: width });
  }

  function move(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointerId) return;
    // Moving left widens the dock: from 300, a pointer going from x 900 to 860 gives 340. Without
    // limits the last width stays.
    const width = limits()?.bounded(drag.startWidth + drag.startX - event.clientX) ?? drag.width;
    if (width === drag.width) return;
    drag.width = width;
    apply(width);
  }

  function finish(commit: boolean): void {
    if (!drag) return;
    const { pointerId, width, startWidth } = drag;
    // Cleared before the capture is released, so the lostpointercapture that follows finds no drag
    // and can't undo the result.
    drag = undefined;
    delete divider.dataset.dragging;
    if (divider.hasPointerCapture(pointerId)) divider.releasePointerCapture(pointerId);
    // A press without a change of width saves nothing.
    if (commit && width !== startWidth) save(width);
    else apply(preference);
  }

  function sync(): void {
    divider.hidden = dock.hidden;
    // Ends a drag whose column has moved to another parent or whose limits can no longer be
    // measured.
    if (drag && (drag.host !== column.parentElement || !limits())) finish(false);
    if (!dock.hidden) announce();
  }

  divider.addEventListener('pointerdown', event => {
    const width = limits()?.current;
    if (drag || !event.isPrimary || event.button !== 0 || width === undefined) return;
    event.preventDefault();
    divider.setPointerCapture(event.pointerId);
    divider.focus({ preventScroll: true });
    divider.dataset.dragging = '';
    drag = {
      pointerId: event.pointerId,
      startX: event.clientX,
      startWidth: width,
      width,
      host: column.parentElement,
    };
  });
  divider.addEventListener('pointermove', move);
  divider.addEventListener('pointerup', event => {
    // Takes in the release position before the width is committed.
    move(event);
    if (event.pointerId === drag?.pointerId) finish(true);
  });
  for (const type of ['pointercancel', 'lostpointercapture'])
    divider.addEventListener(type, () => finish(false));
  divider.addEventListener('keydown', event => {
    const known = limits();
    if (drag || !known) return;
    const step = event.shiftKey ? 64 : 16;
    const widths: Record<string, number | undefined> = {
      ArrowLeft: known.current + step,
      ArrowRight: known.current - step,
      Home: known.min,
      End: known.max,
    };
    const width = widths[event.key];
    // Other keys leave here and keep their normal effect.
    if (width === undefined) return;
    event.preventDefault();
    save(known.bounded(width));
  });
  addEventListener('resize', sync);
  new ResizeObserver(sync).observe(dock);

  settings.add({
    name: 'ladder width',
    keys: ['chartDomWidth'],
    restore({ chartDomWidth: stored }) {
      // A stored width never replaces one already chosen or restored here, and only a positive
      // whole number is accepted.
      if (
        preference !== undefined ||
        typeof stored !== 'number' ||
        !Number.isSafeInteger(stored) ||
        stored <= 0
      )
        return;
      preference = stored;
      // During a drag the stored width is only remembered; it is applied if the drag ends without
      // a new one.
      if (!drag) apply(stored);
    },
  });
  return sync;
}
