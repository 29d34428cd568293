/*
 * Lets the trader pick an order at a chart price in two steps: a pane of order types, then a pane
 * of quantities with a price field where the type needs one. `open` fills the first, `select` the
 * second, and `choose` builds the order, closes the menu and hands the order on. `selected` links
 * these steps; while it is empty, there is nothing to choose or preview. `onPreviewChange` carries
 * no order: its receiver asks `preview` for it.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { number } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import type { ChartOrder, MenuOffer, OrderChoice, OrderPreview } from '../types';
import { coveredEdges } from './covered-edges';
import { chartOrderChoices, choiceName, choicePrice } from './order-choices';
import { optionPanePlace, typePanePlace } from './pane-places';

const quantities = [1, 2, 3, 4, 5, 10, 15];

/** What the menu needs. */
export interface MenuContext {
  canvas: HTMLCanvasElement;
  onChoose(order: ChartOrder): void;
  onPreviewChange(): void;
}

const atPrice = (price: number | undefined) => (price === undefined ? '' : ` @ ${number(price)}`);
const sizeOf = (pane: HTMLElement) => ({ width: pane.offsetWidth, height: pane.offsetHeight });
const fieldOf = (input: HTMLElement) => input.closest('label')!;

/** Connects the menu of order types at a price of the chart: that of live orders, too, despite the name. */
export function setupReplayContextMenu({ canvas, onChoose, onPreviewChange }: MenuContext) {
  const [menu, types, options, sizes, status] = ['menu', 'types', 'options', 'quantities', 'status'].map(
    name => $(`replay-context-${name}`)!,
  );
  const priceInput = $<HTMLInputElement>('replay-context-order-price')!;
  const limitInput = $<HTMLInputElement>('replay-context-limit')!;
  const oco = $<HTMLInputElement>('chart-order-oco')!;
  let selected:
    | { choice: OrderChoice; typesPrice: boolean; previews: boolean; previewed?: number }
    | undefined;
  /** The finger that called the menu still rests on the screen, and would choose what has come under it. */
  let isCalling = false;

  // Depends on the height that `cover` sets, so panes are placed after it has run.
  const sight = () => ({ width: canvas.clientWidth, height: menu.clientHeight });
  const moveTo = (pane: HTMLElement, { left, top }: { left: number; top: number }) =>
    Object.assign(pane.style, { left: `${left}px`, top: `${top}px` });

  /** A canvas may be higher than the box in which it scrolls: the menu covers what is in sight. Gives the layout's scale. */
  function cover(): number {
    const top = canvas.parentElement!.scrollTop;
    // The height of the last opening is cleared first, or it would be measured again below.
    Object.assign(menu.style, { top: `${top}px`, height: '' });
    // Layout pixels per screen pixel. With a width of 800 drawn as 400 the scale is 2, and an edge
    // covered by 10 on screen takes 20 off the layout's height.
    const scale = menu.clientWidth / menu.getBoundingClientRect().width;
    const { above, below } = coveredEdges(menu);
    const height = menu.clientHeight - (above + below) * scale;
    Object.assign(menu.style, { top: `${top + above * scale}px`, height: `${Math.max(0, height)}px` });
    return scale;
  }

  function close(): void {
    // Any press outside the menu ends up here, so a closed menu must not ask for a new preview
    // each time.
    if (menu.hidden) return;
    menu.hidden = true;
    selected = undefined;
    onPreviewChange();
  }

  function typed(input: HTMLInputElement, refusal: string): number | undefined {
    // An empty number field reads as NaN. The caller then stops, and the menu stays open with the
    // refusal shown and the field in focus.
    if (Number.isFinite(input.valueAsNumber)) return input.valueAsNumber;
    status.textContent = refusal;
    input.focus();
    return undefined;
  }

  function choose(quantity: number): void {
    if (!selected) return;
    // A copy, so that typed prices don't get into the choice that the buttons still show.
    const order: ChartOrder = { ...selected.choice, quantity };
    if (order.type === 'stop-limit') {
      order.limit = typed(limitInput, 'Saisis le prix limite.');
      if (order.limit === undefined) return;
    } else if (selected.typesPrice) {
      const price = typed(priceInput, 'Saisis un prix valide.');
      if (price === undefined) return;
      order[order.type === 'limit' ? 'limit' : 'stop'] = price;
    }
    // The box may still be ticked from an offer that had it; hidden, it doesn't count.
    if (oco.checked && !fieldOf(oco).hidden) order.requireOco = true;
    close();
    onChoose(order);
  }

  function quantityButton(quantity: number, choice: OrderChoice, price: number | undefined): TemplateResult {
    const preview = () => {
      if (!selected?.previews) return;
      selected.previewed = quantity;
      onPreviewChange();
    };
    return html`<button type="button" data-side=${choice.side} @click=${() => choose(quantity)}
      @pointerenter=${preview} @focus=${preview}>${choiceName(choice)} ${quantity}${atPrice(price)}</button>`;
  }

  function select(choice: OrderChoice, button: HTMLElement, { family }: MenuOffer): void {
    // Hovering and then clicking a button selects it twice. The second time must not reset a price
    // that was typed in between.
    if (selected?.choice === choice) return;
    const { type } = choice;
    // A stop-limit keeps its trigger at the chosen price and has a limit field of its own.
    const typesPrice = family !== 'replay' && (type === 'limit' || type === 'stop-market');
    selected = { choice, typesPrice, previews: family === 'zirivez' };
    for (const other of types.querySelectorAll('[aria-expanded]'))
      other.setAttribute('aria-expanded', String(other === button));
    status.textContent = '';
    // Unhidden before it is measured for `moveTo`: a hidden pane has no width or height.
    options.hidden = false;
    fieldOf(limitInput).hidden = type !== 'stop-limit';
    limitInput.value = String(choice.limit ?? '');
    fieldOf(priceInput).hidden = !typesPrice;
    priceInput.previousElementSibling!.textContent =
      type === 'limit' ? 'Prix limite' : 'Prix de déclenchement';
    priceInput.value = String(choicePrice(choice) ?? '');
    // Left off the buttons when it can be typed, since their text wouldn't follow the field.
    const price = typesPrice ? undefined : choicePrice(choice);
    const buttons = quantities.map(quantity => quantityButton(quantity, choice, price));
    render(keyed(choice, buttons), sizes);
    // From the scrolled pane into the menu's coordinates: a pane at 40, scrolled by 120, with a
    // button at 300 gives 220.
    const buttonTop = types.offsetTop + button.offsetTop - types.scrollTop;
    const beside = { left: types.offsetLeft, width: types.offsetWidth };
    moveTo(options, optionPanePlace(beside, buttonTop, sizeOf(options), sight()));
    onPreviewChange();
  }

  function choiceButton(choice: OrderChoice, offer: MenuOffer): TemplateResult {
    const show = ({ currentTarget }: Event) => select(choice, currentTarget as HTMLElement, offer);
    const press = (event: PointerEvent) => {
      show(event);
      // The keyboard would cover the chart before the trader has chosen a number.
      if (event.pointerType === 'touch') return;
      options
        .querySelector<HTMLElement>('label:not([hidden]) [type=number], button')
        ?.focus({ preventScroll: true });
    };
    // A finger also fires `pointerenter` as it lands, and would select before its click.
    const hover = (event: PointerEvent) => event.pointerType === 'mouse' && show(event);
    return html`<button type="button" data-side=${choice.side} aria-expanded="false" @click=${press}
      @pointerenter=${hover}>${choiceName(choice)}${atPrice(choicePrice(choice))}</button>`;
  }

  function open(event: MouseEvent, price: number, offer: MenuOffer): void {
    selected = undefined;
    isCalling = true;
    options.hidden = true;
    fieldOf(oco).hidden = !offer.oco;
    fieldOf($('chart-order-visual-bracket')!).hidden = !offer.visualBracket;
    const extras = offer.extras?.map(({ label, disabled, run }) => {
      const press = () => {
        close();
        run();
      };
      return html`<button type="button" aria-haspopup="dialog" ?disabled=${disabled} @click=${press}>${label}${atPrice(price)}</button>`;
    });
    const choices = chartOrderChoices(price, offer.last, offer.family);
    // New buttons each time: nothing of the last opening stays marked.
    render(keyed(event, [extras, choices.map(choice => choiceButton(choice, offer))]), types);

    menu.hidden = false;
    // The menu must be visible by now: hidden, it measures 0 by 0 and has no usable scale.
    const scale = cover();
    const box = menu.getBoundingClientRect();
    // The pointer comes in screen pixels, while the panes are placed in layout pixels from the
    // menu's corner.
    const [x, y] = [(event.clientX - box.left) * scale, (event.clientY - box.top) * scale];
    moveTo(types, typePanePlace(x, y, sizeOf(types), sight()));
    types.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true });
  }

  priceInput.addEventListener('input', onPreviewChange);
  menu.addEventListener('contextmenu', event => event.preventDefault());
  // A new press inside the menu shows that the calling finger has been lifted, so its click
  // counts.
  menu.addEventListener('pointerdown', () => {
    isCalling = false;
  });
  // Runs in the capture phase, ahead of the buttons' own handlers, to hold back the click of the
  // calling finger.
  menu.addEventListener(
    'click',
    event => {
      // The keyboard presses without a pointer.
      if (!isCalling || !event.detail) return;
      event.preventDefault();
      event.stopPropagation();
    },
    true,
  );
  // Captured at the document, so a press closes the menu even where its target stops the event.
  document.addEventListener('pointerdown', event => !menu.contains(event.target as Node) && close(), true);

  return {
    open,
    close,
    isOpen: () => !menu.hidden,
    /** The order under the pointer. */
    preview(): OrderPreview | undefined {
      // Choosing another type makes a new `selected` without a quantity, so the preview is gone
      // until a quantity button is pointed at or focused.
      if (!selected?.previewed) return undefined;
      // A stop-limit is previewed at its trigger, not at its limit. While the typed field is
      // empty, the price is NaN.
      const { choice, typesPrice, previewed } = selected;
      const price = typesPrice ? priceInput.valueAsNumber : (choice.stop ?? choice.limit);
      return { side: choice.side, quantity: previewed, price };
    },
  };
}
