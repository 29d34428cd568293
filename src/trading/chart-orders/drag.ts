import type { ChartDrag, ChartTool } from '../../chart/chart-tools';
import type { ChartView } from '../../chart/chart-view';
import { pickDrag } from './pick';
import type { HeldLine, OrderState } from './state';
import type { LineDrag } from './types';
import type { Venues } from './venues';

/** A line that was moved by fewer pixels was only clicked. */
const releaseThreshold = 3;

/** What the drags need. */
export interface DragContext {
  canvas: HTMLCanvasElement;
  view: ChartView;
  state: OrderState;
  venues: Venues;
  requestChart(): void;
}

/** Keeps the click of a release from whatever has just appeared under the pointer. */
function swallowClick(page: Document): void {
  const waiting = new AbortController();
  const options = { capture: true, signal: waiting.signal };
  page.addEventListener('pointerdown', () => waiting.abort(), options);
  page.addEventListener(
    'click',
    event => {
      // A key's or a script's click has no count, and isn't the release's.
      if (!event.detail) return;
      waiting.abort();
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    options,
  );
}

/**
 * Lets the trader move lines with the pointer, by a row's grip or on the canvas. There a finger scrolls the page, also
 * from a line: it only takes levels in hand while one is being placed.
 */
export function createOrderDrags({ canvas, view, state, venues, requestChart }: DragContext) {
  function startOrderLineDrag(event: PointerEvent, drag: LineDrag, fromGrip = false): ChartDrag | undefined {
    const anchor = view.chartPriceAnchor(drag.price);
    if (!anchor) return undefined;
    const box = canvas.getBoundingClientRect();
    const lineX = box.left + (anchor.left * box.width) / canvas.clientWidth;
    const lineY = box.top + (anchor.y * box.height) / canvas.clientHeight;
    const picker = view.chartPricePicker({ clientX: lineX, clientY: lineY });
    const held = picker && state.hold(drag);
    if (!held) return undefined;
    // A moved line keeps its distance from the point where it was taken.
    const offset = drag.placing ? 0 : lineY - event.clientY;

    return {
      swallowsClick: true,
      move({ clientY }) {
        held.price = picker.priceAt(clientY + offset);
        requestChart();
      },
      end(release) {
        if (!state.keepToScope() || state.held() !== held) return;
        state.endReplayOrderDrag();
        if (!release) return;
        const { clientX, clientY } = release;
        const { left, right } = canvas.getBoundingClientRect();
        const onPlot = view.chartPricePicker({ clientX: fromGrip ? lineX : clientX, clientY });
        const moved = Math.abs(clientY - event.clientY) >= releaseThreshold;
        const price = picker.priceAt(clientY + offset);
        if (clientX < left || clientX > right || !onPlot || !Number.isFinite(price)) return;
        if (moved || drag.placing) drag.drop(price, moved);
      },
    };
  }

  /** The level that a click here would place. */
  let aimed: HeldLine | undefined;

  /** What a press at this point would take in hand. */
  function dragAt(event: PointerEvent): LineDrag | undefined {
    const picker = view.chartPricePicker(event);
    if (!picker || !state.keepToScope()) return undefined;
    const price = picker.priceAt(event.clientY);
    return pickDrag(state, venues, { price, distanceFrom: picker.distanceFrom });
  }

  function aim(drag: LineDrag | undefined): void {
    const next = drag?.placing ? { drag, price: drag.price } : undefined;
    if (next?.price === aimed?.price) return;
    aimed = next;
    requestChart();
  }

  canvas.addEventListener('pointerleave', () => aim(undefined));

  // Only a finger that holds a line keeps the page from scrolling.
  canvas.addEventListener('touchstart', event => state.held() && event.preventDefault(), { passive: false });

  const tool: ChartTool = {
    press(event) {
      if (event.pointerType === 'touch' && !state.placement()) return undefined;
      const drag = dragAt(event);
      aim(undefined);
      return drag && startOrderLineDrag(event, drag);
    },
    hover(event) {
      if (event.pointerType === 'touch') return false;
      const drag = dragAt(event);
      aim(drag);
      canvas.classList.toggle('order-line-near', drag !== undefined && !drag.placing);
      return false;
    },
  };

  /** Follows a press on a row's grip until it is let go. */
  function dragByGrip(event: PointerEvent, grip: HTMLElement, drag: LineDrag): void {
    const running = state.keepToScope() && startOrderLineDrag(event, drag, true);
    if (!running) return;
    event.preventDefault();
    grip.setPointerCapture(event.pointerId);
    const listening = new AbortController();
    const on = (
      type: 'pointermove' | 'pointerup' | 'lostpointercapture',
      run: (event: PointerEvent) => void,
    ) =>
      // On the document: the row goes when its line leaves the plot.
      grip.ownerDocument.addEventListener(type, later => later.pointerId === event.pointerId && run(later), {
        signal: listening.signal,
      });
    const finish = (release?: PointerEvent) => {
      listening.abort();
      running.end(release);
    };
    on('pointermove', running.move);
    on('pointerup', release => {
      swallowClick(grip.ownerDocument);
      finish(release);
    });
    on('lostpointercapture', () => finish());
  }

  return {
    tool,
    dragByGrip,
    /** The level under a pointer that is about to place it. */
    aimed: () => (state.placement() ? aimed : undefined),
  };
}
