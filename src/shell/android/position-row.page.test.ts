/*
 * Checks where the position line and the order answer stand as the chart is enlarged and left
 * again. The test reads the id of each one's parent, so a pair of equal ids means that they are
 * together.
 */
import { expect, test, vi } from 'vitest';
import { keepPositionInReach } from './position-row';

test('the position and the last answer stand together, with the orders or above the enlarged chart', async () => {
  document.body.innerHTML = `
    <div id="chart-only-surface"><div id="holder"><p id="replay-position-line"></p></div></div>
    <div id="android-mobile-orders"><button></button><p id="android-order-status"></p></div>`;
  const surface = document.getElementById('chart-only-surface')!;
  const places = () =>
    ['replay-position-line', 'android-order-status'].map(
      id => document.getElementById(id)!.parentElement!.id,
    );
  keepPositionInReach(document);
  // The first placing is done within the call; the later ones follow a mutation observer, hence
  // the waiting below.
  expect(places()).toEqual(['android-mobile-orders', 'android-mobile-orders']);
  surface.dataset.expanded = 'window';
  await vi.waitFor(() => expect(places()).toEqual(['holder', 'holder']));
  delete surface.dataset.expanded;
  await vi.waitFor(() => expect(places()).toEqual(['android-mobile-orders', 'android-mobile-orders']));
});
