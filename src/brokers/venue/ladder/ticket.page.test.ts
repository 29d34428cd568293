/*
 * Draws the ticket with two orders and again with only the second, using a fixture desk, and
 * checks that the second's cross is still the same element. Matching rows by position would reuse
 * the first row for it and remove the pressed button.
 */
import { expect, test } from 'vitest';
import { $ } from '../../../shell/lookup';
import markup from '../dom.html?raw';
import { exit, openDesk } from '../relay-desk.fixture';
import { createRelayTicket } from './ticket';

test('a cross that is being pressed never comes to stand for another order', () => {
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}
    <input type="number" id="ibkr-chart-quantity" value="1"><input type="checkbox" id="ibkr-direct">`;
  const target = exit(1, 'LMT', 21_100);
  const stop = exit(2, 'STP', 20_900);
  const { desk, market, change } = openDesk(2, [target, stop]);
  const ticket = createRelayTicket(desk, {
    market: () => market,
    route() {},
    manage() {},
    linked: () => [],
    redraw() {},
  });
  const crosses = () => [...$('dom-ibkr-orders')!.querySelectorAll('button')];
  ticket.draw(desk.context(), 21_000);
  // Held across the redraw, as a user's press would be.
  const [, pressed] = crosses();
  change({ orders: [stop] });
  ticket.draw(desk.context(), 21_000);
  expect([crosses().length, pressed.isConnected]).toEqual([1, true]);
  expect(pressed.ariaLabel).toBe('Annuler l’ordre IBKR #2');
});
