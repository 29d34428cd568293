/*
 * Runs the order bar in a real page and checks what it sends, writes and disables. Before each
 * test the page is rebuilt, then the bar is set up and connected, in that order. The bar reads the
 * variable `state` afresh on each draw and press, so a test steers it by changing that variable,
 * while `place` records the orders.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { connectAndroidOrderBar, type OrderBarState, setupAndroidOrderBar } from './android-order-bar';

const find = <Kind extends HTMLElement = HTMLButtonElement>(id: string) =>
  document.getElementById(id) as Kind;
const size = (action: string) => document.querySelector<HTMLButtonElement>(`[data-order-size="${action}"]`)!;
const live: OrderBarState = {
  replay: false,
  connected: true,
  canSend: true,
  position: '',
  mode: 'Simulé',
  message: '',
  price: 22000,
};

let state: OrderBarState;
let render: () => void;
const place = vi.fn();

beforeEach(() => {
  document.body.innerHTML = `
    <input id="dom-zirivez-quantity" value="2"><input id="replay-order-quantity" value="7">
    <p id="zirivez-order-confirmation" hidden></p>`;
  setupAndroidOrderBar(document, document.body);
  expect(find('android-mobile-orders').hidden).toBe(true);
  // A copy, so that a test that changes `state` leaves `live` intact for the next one.
  state = { ...live };
  place.mockReset();
  render = connectAndroidOrderBar(document, {
    read: () => state,
    place,
    formatPrice: price => `${price ?? '—'}`,
  })!;
  render();
});

test('an order is sent with the quantity of the order fields', () => {
  expect(find('android-order-buy').textContent).toBe('Acheter 2');
  find('android-order-buy').click();
  state.replay = true;
  state.connected = false;
  render();
  find('android-order-sell').click();
  expect(place.mock.calls).toEqual([
    ['buy', 2],
    ['sell', 7],
  ]);
});

test('the size buttons write the field, from any content of it', () => {
  const field = find<HTMLInputElement>('dom-zirivez-quantity');
  const press = (from: string, action: string) => {
    // Setting `value` from a script fires no input event, so the bar has to be drawn by hand.
    field.value = from;
    render();
    size(action).click();
    return field.value;
  };
  expect(press('0', 'plus')).toBe('2');
  // An empty field disables minus, so the click does nothing.
  expect(press('', 'minus')).toBe('');
  expect(press('3', 'minus')).toBe('2');
  expect(press('9', '4')).toBe('4');
  expect(size('4').ariaPressed).toBe('true');
  expect(press(String(Number.MAX_SAFE_INTEGER), 'plus')).toBe(String(Number.MAX_SAFE_INTEGER));
});

test('nothing is sent while an order waits for its confirmation, or while nothing may be sent', async () => {
  find('zirivez-order-confirmation').hidden = false;
  // The press comes before the bar has seen the confirmation.
  find('android-order-buy').click();
  // The mutation observer reports the change only after the current code has run.
  await vi.waitFor(() => expect(find('android-order-sell').disabled).toBe(true));
  find('zirivez-order-confirmation').hidden = true;
  await vi.waitFor(() => expect(find('android-order-sell').disabled).toBe(false));
  state.canSend = false;
  // The button is still drawn as enabled, since nothing rendered after the change; the click
  // handler's own check has to refuse.
  find('android-order-buy').click();
  state = { ...live, connected: false, canSend: false };
  render();
  expect(size('plus').disabled).toBe(true);
  expect(place).not.toHaveBeenCalled();
});
