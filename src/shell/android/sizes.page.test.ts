/*
 * Checks the room that the page's layout gives to the candles, read from the custom properties
 * that `followSizes` sets on the chart's viewport and on the notices. Layout is measured with some
 * delay, so the tests wait for a first value before they change anything.
 */
import { expect, test, vi } from 'vitest';
import { followSizes } from './sizes';

test('a warning gets its room from the candles, but not while a finger is on the page', async () => {
  document.body.innerHTML = `
    <div id="notices" style="position: relative"><p id="warning" style="margin: 0; height: 50px" hidden></p></div>
    <div id="market"><div class="chart-canvas-viewport"><canvas id="live-chart"></canvas></div></div>
    <footer></footer>`;
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  const warning = find('#warning');
  const room = () => find('.chart-canvas-viewport').style.getPropertyValue('--notice-height');
  // `touches` lists the fingers still on the page, so the event that ends the touch carries an
  // empty list.
  const touch = (type: string, touches: Touch[]) =>
    find('canvas').dispatchEvent(new TouchEvent(type, { bubbles: true, touches }));
  // The unfolding element is a paragraph outside the document: nothing unfolds in this test.
  followSizes(document, {
    footer: find('footer'),
    above: [],
    unfolding: document.createElement('p'),
    notices: find('#notices'),
  });
  await vi.waitFor(() => expect(room()).toBe('0px'));

  touch('touchstart', [new Touch({ identifier: 1, target: find('canvas') })]);
  warning.hidden = false;
  // An unchanged value can't be waited for, so this leaves time in which a wrong change would
  // show.
  await new Promise(done => setTimeout(done, 200));
  expect(room()).toBe('0px');
  touch('touchend', []);
  // The warning has been visible since before the finger was lifted; its 50px now count, and the
  // room grows from 0px to 56px.
  await vi.waitFor(() => expect(room()).toBe('56px'));
});

test('the candles keep their height while the account is unfolded above them, and after', async () => {
  document.body.innerHTML = `
    <div id="notices"><p hidden></p></div>
    <div id="market"><details><summary></summary><p style="margin: 0; height: 200px"></p></details>
      <div class="chart-canvas-viewport"><canvas id="live-chart"></canvas></div></div>
    <footer></footer>`;
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  const reserved = () => find('.chart-canvas-viewport').style.getPropertyValue('--mobile-chart-reserved');
  const unfolding = find('details') as HTMLDetailsElement;
  const notices = find('#notices');
  const measure = followSizes(document, { footer: find('footer'), above: [], unfolding, notices });
  await vi.waitFor(() => expect(reserved()).not.toBe(''));
  const before = reserved();
  const place = () => Number.parseFloat(notices.style.getPropertyValue('--notice-place'));
  // Read before unfolding, as the starting point for the comparison below.
  const first = place();

  unfolding.open = true;
  measure();
  // The unfolded paragraph is 200px high and pushes the chart down by that much; asking for more
  // than 199 leaves room for rounding.
  await vi.waitFor(() => expect(place()).toBeGreaterThan(first + 199));
  // The notices have moved by now, so the new layout has been measured, and the reserved height
  // must still be the same text as before.
  expect(reserved()).toBe(before);
});
