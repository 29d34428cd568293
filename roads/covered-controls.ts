import type { Page } from 'playwright-core';

const marks = ':is(#chart-news-markers, #economic-calendar-markers, #chart-finviz-markers)';

/** What may lie over which controls: the head of a table over its rows, warnings and other marks over those of events. */
const mayCover = {
  'tbody *': 'thead',
  [`${marks} *`]: `${marks}, .chart-order-notes, #zirivez-warnings`,
};

/**
 * Controls under something else that takes their click, as "control under cover". The browser tells what a click meets:
 * nothing that has scrolled out of sight, is inert or takes no pointer. A control of which less than half is in sight
 * isn't looked at.
 */
export const coveredControls = (page: Page): Promise<string[]> =>
  page.evaluate(mayCover => {
    const parts = [0.2, 0.5, 0.8];
    /** What a click meets at nine points of a control, from top to bottom, where the control is in sight. */
    function clicksOn(control: Element): Element[][] {
      const { x, y, width, height } = control.getBoundingClientRect();
      // Whole pixels: between two of them a click would meet what lies on either side of an edge.
      const at = (right: number, down: number) =>
        document.elementsFromPoint(Math.round(x + right * width), Math.round(y + down * height));
      return parts.flatMap(right => parts.map(down => at(right, down))).filter(met => met.includes(control));
    }
    const takesClickFrom = (control: Element, cover: Element) =>
      !control.contains(cover) &&
      cover.closest('label')?.control !== control &&
      !Object.entries(mayCover).some(([under, over]) => control.matches(under) && cover.closest(over));
    const nameOf = (element: Element) =>
      `#${element.closest('[id]')?.id} ${element.localName} "${element.textContent!.replace(/\s+/g, ' ').trim().slice(0, 60)}"`;

    return [...document.querySelectorAll('a[href], button, input, select, textarea, summary')].flatMap(
      control => {
        const clicks = clicksOn(control);
        if (clicks.length < 5) return [];
        // An alert passes.
        const first = clicks.map(met => met.find(({ id }) => id !== 'signal-flash')!);
        const cover = first.find(element => takesClickFrom(control, element));
        return cover ? `${nameOf(control)} under ${nameOf(cover)}` : [];
      },
    );
  }, mayCover);
