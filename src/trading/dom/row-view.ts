import { decimal, missing, number, whole } from '../../shell/formats';
import { makeElement } from '../../shell/make-element';
import { color, paint, paintAttribute, paintText } from '../../shell/paint';
import type { Side } from '../sides';
import type { DomRow, LadderContext, OwnOrder } from './types';

const signedDollars = decimal({ style: 'currency', currency: 'USD', signDisplay: 'exceptZero' });

const nativeTitle = 'Volume affiché dans le profil VevozudU. La période du profil est définie dans VevozudU.';
const estimateTitle =
  'Volume estimé par prix à partir des bougies historiques, plus les transactions reçues.';

/** The gross dollars of the position when it is closed at a price; nothing while flat. */
export type PnlAt = (price: number) => number | undefined;

/** What all rows of one redraw share. */
export interface RowScene {
  context?: Pick<LadderContext, 'canPlace' | 'unavailable' | 'sellMark'>;
  pnlAt: PnlAt;
  lockedTick?: number;
  byVolume: boolean;
  nativeVolume: boolean;
  /** The volume and the size that fill a cell's whole width. */
  largestVolume: number;
  largestSize: number;
}

/** Runs `write` only when the value differs from the last: comparing is cheaper than reading the page. */
function onChange<Value>(write: (value: Value) => void, initial?: Value): (value: Value) => void {
  let shown = initial;
  return value => {
    if (value === shown) return;
    shown = value;
    write(value);
  };
}

const cell = (className: string, ...content: (Node | string)[]) =>
  makeElement(document, 'td', { className }, ...content);

const share = (value: number | undefined, largest: number) => Math.round((100 * (value ?? 0)) / largest);

const bar = (element: HTMLElement) =>
  onChange<number>(part => element.style.setProperty('--bar', `${part}%`), 0);

function orderCell(side: Side, priceText: string) {
  const name = `${side === 'buy' ? 'Achat' : 'Vente'} Limit à ${priceText}`;
  const button = makeElement(document, 'button', { type: 'button', ariaLabel: name });
  button.dataset.domLimit = side;
  const element = cell(`dom-replay-col dom-${side}`, button);
  const text = onChange<string>(value => paintText(button, value));
  const label = onChange<string>(value => paintAttribute(button, 'aria-label', value), name);
  const title = onChange<string>(value => paintAttribute(button, 'title', value));
  const enable = onChange<boolean>(can => button.toggleAttribute('disabled', !can), true);
  let cancels = new Map<string, HTMLButtonElement>();

  function drawCancels(orders: OwnOrder[]): void {
    const before = cancels;
    cancels = new Map();
    for (const { id, canCancel, external } of orders) {
      const key = String(id);
      const cancel =
        before.get(key) ??
        element.appendChild(
          makeElement(document, 'button', { type: 'button', ariaLabel: `Annuler l’ordre #${id}` }, '×'),
        );
      paintAttribute(cancel, 'data-order', key);
      paintAttribute(cancel, 'data-dom-cancel', external ? 'external' : '');
      cancel.toggleAttribute('disabled', !canCancel);
      cancels.set(key, cancel);
    }
    for (const [key, cancel] of before) if (!cancels.has(key)) cancel.remove();
    element.classList.toggle('dom-own', cancels.size > 0);
  }

  return {
    element,
    draw(row: DomRow, context: RowScene['context']): void {
      const empty = (side === 'sell' && context?.sellMark) || '+';
      const working = context && row[side] ? whole(row[side]) : '';
      text(working || (context ? empty : ''));
      label(working ? `${working} · ${name}` : name);
      title(context?.unavailable ?? 'Clic gauche · Limit | Clic droit · Stop Market');
      enable(Boolean(context?.canPlace));
      if (cancels.size || row.ownOrders.length)
        drawCancels(row.ownOrders.filter(order => order.side === side));
    },
    drawFrozen(canPlace: boolean, orders: readonly OwnOrder[]): void {
      enable(canPlace);
      for (const [key, cancel] of cancels)
        cancel.toggleAttribute('disabled', !orders.find(({ id }) => String(id) === key)?.canCancel);
    },
  };
}

function depthCell(className: string) {
  const element = cell(className, missing);
  const width = bar(element);
  const size = onChange<number | undefined>(value =>
    paint(element, whole(value), value! > 0 ? `${className} dom-depth-active` : className),
  );
  return {
    element,
    draw(value: number | undefined, largest: number): void {
      size(value);
      width(share(value, largest));
    },
  };
}

function volumeCell() {
  const figure = document.createTextNode(missing);
  const element = cell('dom-volume', figure);
  const width = bar(element);
  const text = onChange<string>(value => void (figure.data = value), missing);
  const title = onChange<string>(value => paintAttribute(element, 'title', value), '');
  const rank = onChange<number>(place => {
    element.querySelector('small')?.remove();
    if (place)
      element.prepend(makeElement(document, 'small', { ariaLabel: `Rang ${place}` }, `#${whole(place)}`));
  }, 0);
  return {
    element,
    draw({ volume, estimatedVolume }: DomRow, scene: RowScene, index: number): void {
      text(estimatedVolume ? `≈ ${whole(volume)}` : whole(volume));
      title(scene.nativeVolume ? nativeTitle : estimatedVolume ? estimateTitle : '');
      width(share(volume, scene.largestVolume));
      rank(scene.byVolume ? index + 1 : 0);
    },
  };
}

function levelCell(priceText: string) {
  const element = cell('dom-levels');
  const list = onChange<string>(title => {
    if (!title) return element.replaceChildren();
    const button =
      element.firstElementChild ?? element.appendChild(makeElement(document, 'button', { type: 'button' }));
    const count = title.split('\n').length;
    const shown = count > 1 ? `${count} niv.` : title;
    paintText(button, shown);
    paintAttribute(button, 'aria-label', `${shown} · Afficher les niveaux à ${priceText}`);
    button.setAttribute('title', title);
    paintAttribute(button, 'data-dom-levels', String(count));
  }, '');
  return { element, draw: (labels: string[]) => list(labels.length ? labels.join('\n') : '') };
}

/** Makes the table row of a price. It never stands for another one, so a click on it can't land elsewhere. */
export function createRowView({ tick, price }: DomRow) {
  const priceText = number(price);
  const [buy, sell] = [orderCell('buy', priceText), orderCell('sell', priceText)];
  const [bid, ask] = [depthCell('dom-bid'), depthCell('dom-ask')];
  const pnlCell = cell('dom-pnl', missing);
  const volume = volumeCell();
  const levels = levelCell(priceText);
  const element = makeElement(
    document,
    'tr',
    {},
    buy.element,
    bid.element,
    cell('dom-price', priceText),
    ask.element,
    sell.element,
    pnlCell,
    volume.element,
    levels.element,
  );
  element.dataset.price = String(price);

  const pnl = onChange<number | undefined>(amount =>
    paint(pnlCell, signedDollars(amount), `dom-pnl ${color(amount)}`),
  );
  const last = onChange<boolean>(isLast => {
    element.classList.toggle('dom-last-price', isLast);
    element.ariaCurrent = isLast ? 'true' : null;
  }, false);
  const locked = onChange<boolean>(is => element.classList.toggle('dom-locked-price', is), false);
  const gap = onChange<boolean>(is => element.classList.toggle('dom-gap', is), false);

  return {
    tick,
    element,
    /** `afterGap`: prices are left out between this row and the one above. */
    draw(row: DomRow, scene: RowScene, index: number, afterGap: boolean): void {
      last(row.last);
      locked(tick === scene.lockedTick);
      gap(afterGap);
      buy.draw(row, scene.context);
      sell.draw(row, scene.context);
      bid.draw(row.bidDepth, scene.largestSize);
      ask.draw(row.askDepth, scene.largestSize);
      pnl(scene.pnlAt(price));
      volume.draw(row, scene, index);
      levels.draw(row.labels);
    },
    /** What a frozen row still follows: the last price, the P&L and what may be clicked. */
    drawFrozen(isLast: boolean, pnlAt: PnlAt, canPlace: boolean, orders: readonly OwnOrder[]): void {
      last(isLast);
      pnl(pnlAt(price));
      buy.drawFrozen(canPlace, orders);
      sell.drawFrozen(canPlace, orders);
    },
  };
}

/** The row of one price. */
export type RowView = ReturnType<typeof createRowView>;
