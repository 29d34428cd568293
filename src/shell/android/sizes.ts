/** What the styles have to know of the screen. */
export interface SizedParts {
  footer: HTMLElement;
  /** What stands above the chart. */
  above: readonly Element[];
  /** A tap unfolds it above the chart for a moment: the candles keep their height, and move down. */
  unfolding: HTMLElement;
  /** They stand between that and the candles, unless something covers the page: then in front of it. */
  notices: HTMLElement;
}

const topOf = (element: Element) => element.getBoundingClientRect().top;

/**
 * Tells the styles how much of the screen the footer, the notices and what stands above the chart take. Gives what asks
 * for it to be measured again.
 */
export function followSizes(page: Document, { footer, above, unfolding, notices }: SizedParts): () => void {
  const Observer = page.defaultView?.ResizeObserver;
  if (!Observer) return () => {};
  // On the root, each write would have the whole page styled anew.
  const readers = page.querySelectorAll<HTMLElement>(
    '.chart-canvas-viewport, #android-footer-room, #page-floats, #quote-two-day-chart, #replay-dom-dock',
  );
  const tell = (name: string, pixels: number) => {
    for (const { style } of readers) style.setProperty(name, `${pixels}px`);
  };
  const home = notices.parentElement;
  const noticeHeight = () => {
    const ends = [...notices.children].map(child => {
      const { offsetTop, offsetHeight } = child as HTMLElement;
      return offsetHeight && offsetTop + offsetHeight + 6;
    });
    return Math.max(...ends);
  };
  const measure = () => {
    if (footer.offsetHeight) tell('--mobile-trade-height', footer.offsetHeight);
    const chart = page.getElementById('live-chart')!;
    const expanded = ['chart-only-surface', 'chart-viewport'].some(
      id => page.getElementById(id)?.dataset.expanded,
    );
    if (!chart.offsetWidth || expanded) return;
    if (notices.parentElement === home) tell('--notice-height', noticeHeight());
    const room = Number.parseFloat(getComputedStyle(chart.parentElement!).marginTop);
    const top = topOf(chart) - room;
    notices.style.setProperty('--notice-place', `${top - topOf(page.getElementById('market')!)}px`);
    const reserved = top + page.defaultView!.scrollY - unfolding.offsetHeight;
    tell('--mobile-chart-reserved', Math.ceil(reserved) + 4);
  };

  let asked = 0;
  let isDue = false;
  let isTouched = false;
  // Measuring at once would resize the page within its own resize, which browsers report as an error.
  const ask = () => {
    isDue = true;
    cancelAnimationFrame(asked);
    asked = requestAnimationFrame(() => {
      if (isTouched) return;
      isDue = false;
      measure();
    });
  };
  const observer = new Observer(ask);
  for (const element of [footer, ...above, unfolding, ...notices.children]) observer.observe(element);
  // A chart that moved under the finger would give a dragged stop another price.
  for (const type of ['touchstart', 'touchend', 'touchcancel'] as const)
    page.addEventListener(
      type,
      ({ touches }) => {
        isTouched = touches.length > 0;
        if (!isTouched && isDue) ask();
      },
      { capture: true, passive: true },
    );
  return ask;
}
