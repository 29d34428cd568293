/*
 * Puts a bar for market orders into the page and keeps it in step with the trading state. The bar
 * is first built hidden and disabled; connecting it then finds its elements by id, so building has
 * to come first. It stores neither state nor quantity: each press reads both again, and a draw
 * does so unless it is handed a state. The size buttons write the quantity field and fire its
 * input event, which leads back into the drawing.
 */
import { $ } from '../lookup';
import { makeElement } from '../make-element';
import { paintAttribute, paintText } from '../paint';

/** What the market-order bar shows and may do, as the trading features see it now. */
export interface OrderBarState {
  /** A replay is shown, and the bar trades the replay. */
  replay: boolean;
  /** A VevozudU session is open. */
  connected: boolean;
  /** An order may be sent now. */
  canSend: boolean;
  /** Texts, empty for none. */
  position: string;
  mode: string;
  message: string;
  /** The message is a warning. */
  tone?: 'warn';
  price?: number;
  bid?: number;
  ask?: number;
  /** Profit and loss in words. */
  realized?: string;
  open?: string;
}

/** Where the bar gets its state and sends its orders. */
export interface OrderBarServices {
  read(): OrderBarState;
  /** Sends a market order. */
  place(side: 'buy' | 'sell', quantity: number): void;
  formatPrice(price: number | undefined): string;
}

const sizes = ['1', '2', '3', '4', '5'];
/**
 * From here on adding one is no longer exact, so plus stops at this number.
 */
const mostContracts = Number.MAX_SAFE_INTEGER;
/**
 * Refuses NaN, fractions, zero and negative numbers: 2 passes, 0 and 2.5 don't.
 */
const isQuantity = (value: number) => Number.isSafeInteger(value) && value >= 1;

/** Builds the market-order bar. It stays hidden until something is there to trade with. */
export function setupAndroidOrderBar(page: Document, footer: HTMLElement): void {
  const button = (id: string, text: string) =>
    makeElement(page, 'button', { type: 'button', id, textContent: text, disabled: true });
  const output = (id: string, text: string) => makeElement(page, 'span', { id, textContent: text });
  const size = (action: string, text: string, name?: string) => {
    const made = makeElement(page, 'button', { type: 'button', textContent: text, disabled: true });
    made.dataset.orderSize = action;
    // Only the step buttons get a name. The numbered ones get a pressed state instead, and drawing
    // later tells the two kinds apart by it.
    if (name) made.ariaLabel = name;
    else made.ariaPressed = String(action === '1');
    return made;
  };
  footer.append(
    makeElement(
      page,
      'section',
      { id: 'android-mobile-orders', ariaLabel: 'Ordres au marché', hidden: true },
      makeElement(
        page,
        'p',
        { className: 'android-order-meta' },
        output('android-order-position', '—'),
        output('android-order-type', 'Marché'),
        output('android-order-mode', 'Hors connexion'),
      ),
      makeElement(
        page,
        'div',
        { className: 'android-order-sizes', role: 'group', ariaLabel: 'Nombre de contrats' },
        size('minus', '−', 'Enlever un contrat'),
        ...sizes.map(text => size(text, text)),
        size('plus', '+', 'Ajouter un contrat'),
      ),
      makeElement(
        page,
        'div',
        { className: 'android-order-actions' },
        button('android-order-buy', 'Acheter'),
        makeElement(
          page,
          'p',
          { className: 'android-order-quote' },
          makeElement(page, 'strong', { id: 'android-order-last', textContent: '—' }),
          makeElement(page, 'output', {
            id: 'android-order-accounts',
            className: 'group-size',
            hidden: true,
          }),
          output('android-order-spread', 'Bid — · Ask —'),
        ),
        button('android-order-sell', 'Vendre'),
      ),
      // A tap opens what has no room in its lines.
      makeElement(page, 'p', { id: 'android-order-status', role: 'status', tabIndex: 0, hidden: true }),
    ),
  );
}

/**
 * Connects the order bar with the trading features and gives back what draws it. The quantity lives in the order
 * fields of the ladder and of the replay. Undefined where the page has no order bar.
 */
export function connectAndroidOrderBar(
  page: Document,
  { read, place, formatPrice }: OrderBarServices,
): ((state?: OrderBarState) => void) | undefined {
  const bar = page.getElementById('android-mobile-orders');
  if (!bar) return undefined;
  bar.hidden = false;

  const write = (id: string, text: string) => {
    const element = $(id);
    if (element) paintText(element, text);
  };
  const show = (element: HTMLElement | null, shown: boolean) => {
    // `hidden` is the reverse of `shown`, so equal values mean the element is in the wrong state;
    // otherwise nothing is written.
    if (element && element.hidden === shown) element.hidden = !shown;
  };
  const sides = { buy: 'Acheter', sell: 'Vendre' } as const;
  const sizeButtons = [...bar.querySelectorAll<HTMLButtonElement>('[data-order-size]')];
  const confirmation = $('zirivez-order-confirmation');
  // The order matters: `fieldOf` takes index 0 for the ladder and 1 for the replay.
  const fields = ['dom-zirivez-quantity', 'replay-order-quantity'].map(id =>
    $(id),
  ) as (HTMLInputElement | null)[];
  const fieldOf = ({ replay }: OrderBarState) => fields[replay ? 1 : 0];
  // `Number('')` would be 0; an empty or missing field gives NaN instead, which fails every
  // comparison below.
  const quantityOf = (state: OrderBarState) => Number(fieldOf(state)?.value || Number.NaN);
  // A page without the confirmation element gives undefined here, which counts as not confirming.
  const isConfirming = () => confirmation?.hidden === false;

  function render(state = read()): void {
    const quantity = quantityOf(state);
    const valid = isQuantity(quantity);
    const active = state.replay || state.connected;
    for (const side of ['buy', 'sell'] as const) {
      const button = $(`android-order-${side}`) as HTMLButtonElement;
      button.disabled = !(state.canSend && valid) || isConfirming();
      paintText(button, valid ? `${sides[side]} ${quantity}` : sides[side]);
    }
    for (const button of sizeButtons) {
      const { orderSize } = button.dataset;
      // The test for minus is negated so that NaN disables it too, as 0 and 1 do. Plus and the
      // numbered sizes stay usable on an empty field, so that a press can fill it.
      button.disabled =
        !active ||
        (orderSize === 'minus' && !(quantity > 1)) ||
        (orderSize === 'plus' && quantity === mostContracts);
      // Null marks the step buttons, which have no pressed state. With 4 in the field only the
      // button "4" is pressed; with 9 none is.
      if (button.ariaPressed !== null)
        paintAttribute(button, 'aria-pressed', String(Number(orderSize) === quantity));
    }
    write('android-order-position', state.position || '—');
    write('android-order-mode', state.mode);
    write('android-order-last', formatPrice(state.price));
    write('android-order-spread', `Bid ${formatPrice(state.bid)} · Ask ${formatPrice(state.ask)}`);
    write('android-order-status', state.message);
    paintAttribute($('android-order-status')!, 'data-tone', state.tone ?? '');
    show($('android-order-status'), Boolean(state.message));

    show($('android-account-scope'), state.replay);
    $('open-zirivez-accounts')?.classList.toggle('android-account-connected', active);
    show(page.querySelector('.android-account-action'), active);
    show(page.querySelector('.android-account-pnl'), active);
    write('android-account-realized', state.realized ?? '—');
    write('android-account-open', state.open ?? '—');
  }

  // Works on the field of the replay or of the ladder, whichever the state names at the moment of
  // the press.
  function changeSize(action: string): void {
    const state = read();
    const field = fieldOf(state);
    if (!field || !(state.replay || state.connected)) return;
    const now = quantityOf(state);
    // Content that is no quantity counts as 1: plus on an empty field gives 2, while plus on 3
    // gives 4.
    const start = isQuantity(now) ? now : 1;
    const quantity =
      action === 'minus' ? Math.max(1, start - 1) : action === 'plus' ? start + 1 : Number(action);
    // Plus at `mostContracts` leaves the safe range and is dropped here, with the field unchanged.
    if (!isQuantity(quantity)) return;
    field.value = String(quantity);
    // A value set by script fires no event. Without this one the bar would keep its old labels,
    // and other listeners to the field would miss the change.
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }

  for (const button of sizeButtons)
    button.addEventListener('click', () => changeSize(button.dataset.orderSize!));
  // Connect a page only once: a second call would add a second listener, and one press would then
  // place two orders.
  for (const side of ['buy', 'sell'] as const)
    $(`android-order-${side}`)!.addEventListener('click', () => {
      // The button may have been drawn from an older state, or before the observer reported a
      // confirmation, so every condition is checked again before sending.
      const state = read();
      const quantity = quantityOf(state);
      if (state.canSend && isQuantity(quantity) && !isConfirming()) place(side, quantity);
      render();
    });
  // The arrow function keeps the event out of `render`, which would take it for the state.
  for (const field of fields) field?.addEventListener('input', () => render());
  if (confirmation)
    new MutationObserver(() => render()).observe(confirmation, { attributeFilter: ['hidden'] });
  return render;
}
