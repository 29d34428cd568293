/*
 * Runs the dashboard reader on real markup, rebuilt from its source text so that a reference to
 * anything outside the function would fail.
 */
import { afterAll, expect, test } from 'vitest';
import { readDashboardLossFloor } from './dashboard';

const { href } = location;
history.replaceState(null, '', `${href}${location.search ? '&' : '?'}accountId=7`);
afterAll(() => history.replaceState(null, '', href));

/** As the browser runs it: from its text alone. */
const read = (id = '7') =>
  new Function(`return ${readDashboardLossFloor}`)()(id, location.origin + location.pathname);

// An amount counts when it alone follows the label, is visible, and no other amount competes; in
// the second case it is found two parents above the label.
test.each([
  ['<p>Liquidation Threshold: $46,000.00</p>', 46_000],
  ['<div><div><span>Seuil de liquidation</span></div><b>\u2212$1\u202f250.5 US</b></div>', -1250.5],
  ['<p>Minimum account balance $46000</p><p hidden>Liquidation level $1</p>', 46_000],
  ['<p>Liquidation value $46,000</p><p>Max loss limit threshold $45,000</p>', undefined],
  ['<p>Maximum loss limit $2,000</p>', undefined],
  ['<p>Liquidation threshold $46,000 of $50,000</p>', undefined],
])('%s gives %s', (markup, value) => {
  document.body.innerHTML = markup;
  expect(read()).toBe(value);
  expect(read('8')).toBeUndefined();
});
