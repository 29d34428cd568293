/**
 * How much of an element's upper and lower part is out of sight or covered, in pixels of the screen. It is read from the
 * boxes in which the element scrolls, and its scroll margin tells what lies over the page's edges.
 */
export function coveredEdges(element: HTMLElement) {
  const { scrollMarginTop, scrollMarginBottom } = getComputedStyle(element);
  let top = Number.parseFloat(scrollMarginTop);
  let bottom = document.documentElement.clientHeight - Number.parseFloat(scrollMarginBottom);
  for (let box = element.parentElement; box && box !== document.body; box = box.parentElement) {
    if (getComputedStyle(box).overflowY === 'visible') continue;
    const edges = box.getBoundingClientRect();
    top = Math.max(top, edges.top);
    bottom = Math.min(bottom, edges.bottom);
  }
  const own = element.getBoundingClientRect();
  return { above: Math.max(0, top - own.top), below: Math.max(0, own.bottom - bottom) };
}
