/** Tells the styles how much of the screen the footer and what stands above the chart take. */
export function followSizes(page: Document, footer: HTMLElement, above: readonly Element[]): void {
  const Observer = page.defaultView?.ResizeObserver;
  if (!Observer) return;
  // On the root, each write would have the whole page styled anew.
  const readers = page.querySelectorAll<HTMLElement>(
    '.chart-canvas-viewport, #android-footer-room, #page-floats, #quote-two-day-chart',
  );
  const tell = (name: string, pixels: number) => {
    for (const { style } of readers) style.setProperty(name, `${pixels}px`);
  };
  const measure = () => {
    if (footer.offsetHeight) tell('--mobile-trade-height', footer.offsetHeight);
    const { width, top } = page.getElementById('live-chart')!.getBoundingClientRect();
    const expanded = ['chart-only-surface', 'chart-viewport'].some(
      id => page.getElementById(id)?.dataset.expanded,
    );
    if (!width || expanded) return;
    const reserved = Math.ceil(top + page.defaultView!.scrollY) + 8;
    tell('--mobile-chart-reserved', reserved);
  };
  let asked = 0;
  // Measuring at once would resize the page within its own resize, which browsers report as an error.
  const observer = new Observer(() => {
    cancelAnimationFrame(asked);
    asked = requestAnimationFrame(measure);
  });
  for (const element of [footer, ...above]) observer.observe(element);
}
