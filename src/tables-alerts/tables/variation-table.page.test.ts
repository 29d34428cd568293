/*
 * Exercises the variation time line in a browser page, where layout, scrolling and animation
 * frames are real. Each test makes its own drawing function over freshly inserted markup, passes
 * it markets from marketAt and reads the resulting DOM. Where a test scrolls, it awaits frame()
 * before going on, because the table reacts to the scroll event and not to the assignment.
 */
import { beforeEach, expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import markup from './dom.html?raw';
import { createVariationTable } from './variation-table';
import styles from './variation-table.css?raw';
import { slotWidth } from './variation-window';

const slot = 300_000;
/** Thursday 18:00 in New York. */
const open = Date.UTC(2026, 2, 5, 23);
const bar = (time: number, c = 102): Bar => ({ time, o: 100, h: 103, l: 99, c });
/**
 * Resize observers run after the callbacks of a frame, so only the second callback is sure to find
 * both the scroll and the resize handlers done.
 */
const frame = () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));

// What a template element holds is inert, so its tags are stripped. The fixed width makes the time
// line overflow and scroll.
beforeEach(() => {
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}<style>
    #variation-scroll { width: 400px; overflow-x: auto }</style>`;
});

/**
 * At open + 20 slots this gives 20 closed bars and a current one, hence 21 boxes.
 */
function marketAt(time: number, replayTime?: number) {
  const closed = Array.from({ length: Math.floor((time - open) / slot) }, (_, i) => bar(open + i * slot));
  const five = { closed, current: bar(open + closed.length * slot) };
  return {
    last: { time, price: 102 },
    replayTime,
    series: new Map([['5m', five]]),
  } as unknown as MarketState;
}

test('the view follows the live edge until the trader leaves it', async () => {
  const draw = createVariationTable();
  const scroll = $('variation-scroll')!;
  const market = marketAt(open + 20 * slot);
  const later = (slots: number) => {
    // The market object stays the same: another one would rebuild the layout and reset the live
    // offset.
    market.last = { time: open + slots * slot, price: 102 };
    draw(market);
    return scroll.scrollLeft + scroll.clientWidth;
  };
  draw(market);
  expect(scroll.scrollLeft + scroll.clientWidth).toBe(21 * slotWidth);
  await frame();
  expect(later(21)).toBe(22 * slotWidth);
  scroll.scrollLeft -= 11;
  await frame();
  expect(later(22)).toBe(23 * slotWidth);
  // At 11 pixels the view still followed; 12 is the first distance that counts as having left the
  // edge.
  scroll.scrollLeft -= 12;
  await frame();
  expect(later(23)).toBe(23 * slotWidth - 12);
  expect(Number($<HTMLInputElement>('variation-slider')!.value)).toBe(scroll.scrollLeft);
});

test('a box that is partly scrolled out keeps the sign of its texts in sight', async () => {
  document.body.insertAdjacentHTML('beforeend', `<style>${styles}</style>`);
  createVariationTable()(marketAt(open + 20 * slot));
  const scroll = $('variation-scroll')!;
  for (const hidden of [10, 50]) {
    scroll.scrollLeft = 3 * slotWidth + hidden;
    await frame();
    const text = document.querySelectorAll('.variation-values')[3].firstElementChild!;
    expect(text.getBoundingClientRect().left).toBeGreaterThanOrEqual(scroll.getBoundingClientRect().left);
  }
});

test('only the box that changed is written again', async () => {
  const draw = createVariationTable();
  const market = marketAt(open + 20 * slot + 1000);
  draw(market);
  await frame();
  // The resize observer has asked for a new measurement by now; this drawing uses it up, so the
  // next has nothing to do.
  draw(market);
  const boxes = [...document.querySelectorAll('.variation-cell')];
  const changed = new Set<Node>();
  const observer = new MutationObserver(() => {});
  observer.observe($('variation-timeline')!, { subtree: true, childList: true, attributes: true });
  draw(market);
  // Setting an attribute is recorded even when its value stays the same, so an empty list proves
  // that nothing was written.
  expect(observer.takeRecords()).toEqual([]);
  market.series.get('5m')!.current = bar(open + 20 * slot, 99);
  draw(market);
  for (const { target } of observer.takeRecords())
    changed.add((target as Element).closest('.variation-cell') ?? target);
  expect([...changed]).toEqual([boxes[20]]);
  expect(boxes[20].className).toBe('variation-cell bg-negative negative');
  observer.disconnect();
});

test('a table without a time hides, and a replay says what it waits for', () => {
  const draw = createVariationTable();
  draw(marketAt(open + slot));
  draw(undefined);
  expect([$('variation-panel')!.hidden, $('variation-timeline')!.childElementCount]).toEqual([true, 0]);
  const replay = marketAt(open, open + 1000);
  // Without any series the replay time alone still places the session, so the panel stays visible.
  replay.series.clear();
  draw(replay);
  expect($('variation-panel')!.hidden).toBe(false);
  expect($('variation-replay-session')!.textContent).toMatch(
    /^Replay · Séance du 6 mars 2026 · En attente de la première bougie de cette séance$/,
  );
});
