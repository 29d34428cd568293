import { moveAside } from '../windows/move-aside';

/**
 * Keeps the open position, the button that closes it and the last answer to an order together, under the thumb. A chart
 * that fills the screen covers the other orders, so there these stand above the candles.
 */
export function keepPositionInReach(page: Document): void {
  const find = (id: string) => page.getElementById(id);
  const [line, bar, answer] = ['replay-position-line', 'android-mobile-orders', 'android-order-status'].map(
    find,
  );
  const covers = ['chart-only-surface', 'chart-viewport'].map(find).filter(cover => cover !== null);
  if (!line || !bar || !answer) return;
  let wasCovered: boolean | undefined;
  let bringBack: (() => void) | undefined;

  function place(): void {
    const isCovered = covers.some(({ dataset }) => dataset.expanded);
    if (isCovered === wasCovered) return;
    wasCovered = isCovered;
    bringBack?.();
    bringBack = isCovered
      ? moveAside(answer!, moved => line!.after(moved))
      : moveAside(line!, moved => bar!.prepend(moved));
  }

  const observer = new MutationObserver(place);
  for (const cover of covers) observer.observe(cover, { attributeFilter: ['data-expanded'] });
  place();
}
