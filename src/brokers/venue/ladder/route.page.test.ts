/*
 * Draws the ticket of createRelayRoute in a page and redraws it with other orders, to check how
 * list rows are matched between draws. Own orders must keep their element, and orders that share
 * an id must each keep a row.
 */
import { expect, test } from 'vitest';
import { $ } from '../../../shell/lookup';
import type { RelayOrder } from '../../ibkr/snapshot';
import markup from '../dom.html?raw';
import { exit, openDesk } from '../relay-desk.fixture';
import { createRelayRoute } from './route';

const target = exit(1, 'LMT', 21_100);
const stop = exit(2, 'STP', 20_900);

/** The ladder's ticket, drawn with each list of orders that `draw` is given. */
function openTicket() {
  // Content inside a template element is inert, so the tags are stripped to put the ticket's
  // elements into the page itself.
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}
    <input type="number" id="ibkr-chart-quantity" value="1"><input type="checkbox" id="ibkr-direct">`;
  const { desk, market, change } = openDesk(2);
  const route = createRelayRoute(desk, {
    market: () => market,
    route() {},
    manage() {},
    linked: () => [],
    redraw() {},
  });
  return (...orders: RelayOrder[]) => {
    change({ orders });
    route.drawTicket(true, 21_000);
    return $('dom-ibkr-orders')!;
  };
}

test('a cross that is being pressed never comes to stand for another order', () => {
  const draw = openTicket();
  const [, pressed] = draw(target, stop).querySelectorAll('button');
  expect([draw(stop).querySelectorAll('button').length, pressed.isConnected]).toEqual([1, true]);
  expect(pressed.ariaLabel).toBe('Annuler l’ordre IBKR #2');
});

test('orders that were placed in TWS are all listed, though they share an id', () => {
  const draw = openTicket();
  const [first, second, third] = [21_200, 21_300, 21_400].map(price =>
    exit(0, 'LMT', price, { owned: false }),
  );
  // The three foreign orders share id 0. The second draw moves `first` from place 1 to 0 and adds
  // two more around the stop.
  draw(target, first, stop);
  expect(draw(first, second, stop, third).children).toHaveLength(4);
});
