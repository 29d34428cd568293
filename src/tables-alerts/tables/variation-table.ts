import type { MarketState } from '../../feeds/types';
import { minuteClock, sign, timeFormat, variationDate } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { background, color, paint, paintAttribute, paintHidden } from '../../shell/paint';
import { appendElement, appendLines } from './cells';
import {
  slotLength,
  slotWidth,
  type VariationCell,
  type VariationWindow,
  variationFrames,
  variationWindow,
} from './variation-window';

/** A view this close to the live edge follows it. */
const followWithin = 12;

interface Box {
  node: HTMLElement;
  values: HTMLElement;
  lines: HTMLElement[];
  shown?: VariationCell;
}

interface Track {
  node: HTMLElement;
  boxes: Box[];
  /** The box that the left edge of the view cuts, and how much of it is in sight. */
  cut?: { box: Box; seen: number };
}

/** What stands on the time line: it is built anew for another session or market. */
interface Layout {
  market: MarketState;
  start: number;
  filledUntil?: number;
  times: HTMLElement[];
  tracks: Track[];
}

/** The latest moment that the market knows of; a replay knows its own. */
function referenceTime({ replayTime, last, series }: MarketState): number | undefined {
  if (replayTime !== undefined) return replayTime;
  const { current, closed = [] } = series.get('1m') ?? {};
  const minute = closed[closed.length - 1];
  const times = [last?.time, current?.time, minute && minute.time + 59_999];
  const known = times.filter((time): time is number => Number.isFinite(time));
  return known.length ? Math.max(...known) : undefined;
}

/**
 * Links the time line with its slider and gives back the drawing of a market. The view stays at the live edge until the
 * trader scrolls away from it.
 */
export function createVariationTable(): (market: MarketState | undefined) => void {
  const panel = $('variation-panel')!;
  const replayLine = $('variation-replay-session')!;
  const scroll = $('variation-scroll')!;
  const timeline = $('variation-timeline')!;
  const slider = $<HTMLInputElement>('variation-slider')!;
  let layout: Layout | undefined;
  let liveOffset: number | undefined;
  // Reading a scroll position makes the browser lay out the page: only after something moved.
  let moved = true;
  let viewLeft = 0;
  let viewWidth = Infinity;

  const syncSlider = () => {
    const most = Math.max(0, scroll.scrollWidth - scroll.clientWidth);
    slider.max = String(most);
    viewLeft = scroll.scrollLeft;
    viewWidth = scroll.clientWidth || Infinity;
    slider.value = String(Math.round(viewLeft));
    slider.disabled = !most;
    // Cut at its left, 08:30 would read as 30.
    layout?.times.forEach((time, i) => {
      paintHidden(time, 3 * i * slotWidth < viewLeft);
    });
  };
  const onMove = () => {
    moved = true;
    syncSlider();
    for (const track of layout?.tracks ?? []) fitToView(track, viewLeft, viewWidth);
  };
  slider.addEventListener('input', () => {
    scroll.scrollLeft = Number(slider.value);
  });
  scroll.addEventListener('scroll', onMove, { passive: true });
  new ResizeObserver(onMove).observe(scroll);

  const followLiveEdge = ({ start, filledUntil }: VariationWindow) => {
    moved = false;
    // A closed tab can't scroll: noting an edge there would pass for the trader having left it.
    if (!scroll.clientWidth) return;
    const edge = ((filledUntil - start) / slotLength) * slotWidth;
    const offset = Math.max(0, edge - scroll.clientWidth);
    const following = liveOffset === undefined || Math.abs(scroll.scrollLeft - liveOffset) < followWithin;
    if (following && scroll.scrollLeft !== offset) scroll.scrollLeft = offset;
    liveOffset = offset;
    syncSlider();
  };

  const build = (market: MarketState, { start, end }: VariationWindow): Layout => {
    timeline.replaceChildren();
    timeline.style.width = `${((end - start) / slotLength) * slotWidth}px`;
    const axis = appendElement(timeline, 'div', 'variation-axis');
    const times: HTMLElement[] = [];
    for (let time = start; time < end; time += 3 * slotLength) {
      const label = appendElement(axis, 'span');
      times.push(label);
      label.textContent = minuteClock(time);
      label.style.left = `${((time - start) / slotLength) * slotWidth}px`;
    }
    const tracks = variationFrames.map(({ key }) => {
      const node = appendElement(timeline, 'div', 'variation-track');
      node.dataset.frame = key;
      return { node, boxes: [] };
    });
    liveOffset = undefined;
    return { market, start, times, tracks };
  };

  return market => {
    const reference = market && referenceTime(market);
    const replay = market?.replayTime !== undefined;
    replayLine.toggleAttribute('hidden', !replay);
    panel.toggleAttribute('hidden', reference === undefined);
    if (!market || reference === undefined) {
      if (layout) timeline.replaceChildren();
      layout = undefined;
      return;
    }
    const view = variationWindow(market.series, reference, replay);
    if (replay) {
      const empty = view.rows.every(({ cells }) => !cells.length);
      const waiting = empty ? ' · En attente de la première bougie de cette séance' : '';
      paint(replayLine, `Replay · Séance du ${variationDate(view.end)}${waiting}`, 'detail');
    }
    if (layout?.market !== market || layout.start !== view.start) layout = build(market, view);
    if (moved || layout.filledUntil !== view.filledUntil) followLiveEdge(view);
    layout.filledUntil = view.filledUntil;
    for (const [i, { cells }] of view.rows.entries()) {
      drawTrack(layout.tracks[i], cells);
      fitToView(layout.tracks[i], viewLeft, viewWidth);
    }
  };
}

const looksSame = (a: VariationCell | undefined, b: VariationCell) =>
  a?.bar.time === b.bar.time &&
  a.left === b.left &&
  a.width === b.width &&
  a.points === b.points &&
  a.percentage === b.percentage;

function drawTrack({ node, boxes }: Track, cells: readonly VariationCell[]): void {
  for (const box of boxes.splice(cells.length)) box.node.remove();
  for (const [i, cell] of cells.entries()) {
    const box = (boxes[i] ??= appendBox(node));
    if (looksSame(box.shown, cell)) continue;
    box.shown = cell;
    const { bar, left, width, points, percentage } = cell;
    const lines = [`${sign(points)} pts`, `${sign(percentage)} %`];
    paintAttribute(box.node, 'class', `variation-cell ${background(points)} ${color(points)}`.trim());
    box.node.style.left = `${left}px`;
    box.node.style.width = `${width}px`;
    box.node.title = `${timeFormat(bar.time)} NY · ${lines.join(' · ')}`;
    for (const [line, text] of lines.entries()) paint(box.lines[line], text);
  }
}

/** The forming boxes change in every frame: the hundreds that are scrolled away must not be painted with them. */
function fitToView(track: Track, viewLeft: number, viewWidth: number): void {
  const margin = viewWidth / 2;
  for (const { node, shown } of track.boxes) {
    const { left, width } = shown!;
    paintHidden(node, left + width < viewLeft - margin || left > viewLeft + viewWidth + margin);
  }
  pinCutBox(track, viewLeft);
}

/** Keeps the texts of a box that is partly scrolled out in sight. They are cut at their end: half a "+" reads as "-". */
function pinCutBox(track: Track, viewLeft: number): void {
  const box = track.boxes.findLast(({ shown }) => shown!.left < viewLeft);
  const seen = box ? box.shown!.left + box.shown!.width - viewLeft : 0;
  if (box === track.cut?.box && seen === (track.cut?.seen ?? 0)) return;
  track.cut?.box.values.classList.remove('variation-cut');
  track.cut = box && { box, seen };
  box?.values.classList.add('variation-cut');
  box?.values.style.setProperty('--seen', `${seen}px`);
}

function appendBox(track: HTMLElement): Box {
  const node = appendElement(track, 'div');
  const values = appendElement(node, 'div', 'variation-values');
  return { node, values, lines: appendLines(values, 2) };
}
