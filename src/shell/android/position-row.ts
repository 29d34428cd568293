import { moveAside } from '../windows/move-aside';

/**
 * Keeps the open position and the button that closes it with the other orders, under the thumb. A chart that fills the
 * screen covers these, so there the position goes along with it.
 */
export function keepPositionInReach(page: Document): void {
  const find = (id: string) => page.getElementById(id);
  const [line, bar] = [find('replay-position-line'), find('android-mobile-orders')];
  const covers = ['chart-only-surface', 'chart-viewport'].map(find).filter(cover => cover !== null);
  if (!line || !bar) return;
  let bringBack: (() => void) | undefined;

  function place(): void {
    const isCovered = covers.some(({ dataset }) => dataset.expanded);
    if (isCovered) {
      bringBack?.();
      bringBack = undefined;
    } else bringBack ??= moveAside(line!, moved => bar!.prepend(moved));
  }

  const observer = new MutationObserver(place);
  for (const cover of covers) observer.observe(cover, { attributeFilter: ['data-expanded'] });
  place();
}
