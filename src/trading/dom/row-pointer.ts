import type { Side } from '../sides';
import type { PriceOrderType } from './types';

/** What the trader does on the rows. */
export interface RowCalls {
  place(side: Side, type: PriceOrderType, price: number, event: Event): void;
  cancel(orderId: string, event: Event): void;
  toggleLevels(price: number): void;
  /** The pointer has come over the trading columns. */
  aimed(): void;
  /** The rows may change again. */
  released(): void;
}

/** From the buy column to the sell column: the pointer crosses the sizes and the price on its way between them. */
const tradingCells = '.dom-order-entry :is(.dom-buy, .dom-bid, .dom-price, .dom-ask, .dom-sell)';

/** How long in ms the rows hold still for a pointer that doesn't move. */
const restingTime = 2500;

/** Turns the pointer's events on the rows into orders, and knows when the rows must hold still. */
export function createRowPointer(body: HTMLElement, calls: RowCalls) {
  let pressingLimit = false;
  let aiming = false;
  let rest: ReturnType<typeof setTimeout> | undefined;

  const buttonOf = (event: Event) => (event.target as Element).closest('button');
  const priceOf = (button: HTMLElement) => Number(button.closest('tr')!.dataset.price);
  const isOrderButton = (event: Event) => Boolean(buttonOf(event)?.matches('[data-dom-limit], [data-order]'));

  function aim(isOver: boolean): void {
    clearTimeout(rest);
    // A pointer that was left there must not keep the ladder from the market.
    if (isOver) rest = setTimeout(() => aim(false), restingTime);
    if (isOver === aiming) return;
    aiming = isOver;
    if (aiming) calls.aimed();
    else calls.released();
  }

  function release(): void {
    if (!pressingLimit) return;
    // The click comes after the release, and must still find its button.
    setTimeout(() => {
      pressingLimit = false;
      calls.released();
    });
  }

  // Only a pointer that moves aims: the confirmation's bar leaves one over the rows that has just sent an order.
  body.addEventListener('pointermove', event => {
    if (event.pointerType !== 'touch') aim(Boolean((event.target as Element).closest(tradingCells)));
  });
  body.addEventListener('pointerleave', () => aim(false));
  body.addEventListener('pointerdown', event => {
    pressingLimit = isOrderButton(event);
  });
  body.addEventListener('mousedown', event => {
    // With the focus on the button, a later Space or Enter would place the order again.
    if (isOrderButton(event)) event.preventDefault();
  });
  body.addEventListener('click', event => {
    const button = buttonOf(event);
    if (!button || button.disabled) return;
    const { domLimit, order } = button.dataset;
    if (domLimit) calls.place(domLimit as Side, 'limit', priceOf(button), event);
    else if (order) calls.cancel(order, event);
    else calls.toggleLevels(priceOf(button));
  });
  body.addEventListener('contextmenu', event => {
    if (!isOrderButton(event)) return;
    event.preventDefault();
    const button = buttonOf(event)!;
    // A long press of a finger raises this event too.
    const isRightClick = event.pointerType === 'mouse' && event.button === 2;
    if (isRightClick && button.dataset.domLimit && !button.disabled)
      calls.place(button.dataset.domLimit as Side, 'stop-market', priceOf(button), event);
  });

  return {
    /** An order button is held down. */
    isPressing: () => pressingLimit,
    /** The pointer moves, or has just moved, over the columns from which orders are placed. */
    isAiming: () => aiming,
    /** Ends a press at each release in this window, and when it loses the focus. */
    follow(view: Window): void {
      view.document.addEventListener('pointerup', release, true);
      view.document.addEventListener('pointercancel', release, true);
      view.addEventListener('blur', release);
    },
    /** The rows have gone elsewhere, away from the pointer. */
    forget(): void {
      pressingLimit = aiming = false;
    },
  };
}
