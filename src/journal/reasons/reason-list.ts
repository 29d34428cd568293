/*
 * Keeps the three columns of reasons and their counters in step with the view it is given, reusing
 * elements by reason id. Setup finds the columns and adds the counters; the returned function then
 * removes what is gone, fills each column in order through `drawItem` and updates the counts.
 * Views are compared by reference, so a caller shows a change by passing a new array or set, not
 * by altering the old one.
 */
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { audioNumber } from '../formats';
import type { JournalTradeReason } from './types';

/** The reasons as the panel shows them. */
export interface ReasonListView {
  reasons: readonly JournalTradeReason[];
  selected: ReadonlySet<string>;
  /** A reason without a picture can be ticked too: its text is then written on the chart. */
  captions: boolean;
  detached: boolean;
}

interface ReasonItem {
  node: HTMLElement;
  label: HTMLElement;
  weight: HTMLElement;
  /**
   * Decides between a button and a plain block, so a change of it needs a new element.
   */
  selectable: boolean;
}

/**
 * The position in this list also links each direction to its column in `lists` and its counter in
 * `chips`.
 */
const categories = [
  { direction: 1, name: 'haussiers' },
  { direction: -1, name: 'baissiers' },
  { direction: 0, name: 'neutres' },
] as const;

const drawingHint = 'Cocher pour afficher, décocher pour retirer ce repère.';
const captionHint = 'Cocher pour afficher cet argument sur le graphique, décocher pour le retirer.';

/**
 * Draws the reasons in their three columns. An item stays the same element while its reason lives, so that reading and
 * focus are never disturbed.
 */
export function createReasonList(
  panel: HTMLElement,
  toggle: (id: string) => void,
): (view: ReasonListView) => void {
  const lists = categories.map(({ direction }) => {
    const category = panel.querySelector(`.chart-trade-reasons-category[data-direction="${direction}"]`)!;
    return {
      items: category.querySelector<HTMLElement>('.chart-trade-reasons-list')!,
      empty: category.querySelector<HTMLElement>('.chart-trade-reasons-empty')!,
    };
  });
  // Taken once at setup. Elements made from it later can still enter a panel in another window,
  // because inserting a node adopts it into that document.
  const page = panel.ownerDocument;
  const chips = categories.map(({ direction }) => {
    const chip = makeElement(page, 'span');
    chip.dataset.direction = String(direction);
    return chip;
  });
  panel.querySelector('.chart-trade-reasons-counts')!.append(...chips);
  const items = new Map<string, ReasonItem>();
  let shown: ReasonListView | undefined;

  function makeItem(id: string, selectable: boolean): ReasonItem {
    const label = makeElement(page, 'span', { className: 'chart-trade-reason-label' });
    const weight = makeElement(page, 'span', { className: 'chart-trade-reason-weight' });
    const node = selectable
      ? makeElement(page, 'button', { type: 'button', className: 'chart-trade-reason' }, label, weight)
      : makeElement(page, 'div', { className: 'chart-trade-reason chart-trade-reason-text' }, label, weight);
    if (selectable) node.addEventListener('click', () => toggle(id));
    return { node, label, weight, selectable };
  }

  function drawItem(
    reason: JournalTradeReason,
    { selected, captions, detached }: ReasonListView,
  ): HTMLElement {
    const { id, label, description, contribution, visual } = reason;
    const selectable = captions || visual !== undefined;
    let item = items.get(id);
    // An unknown id has no item, so undefined differs from both booleans and this one test covers
    // new reasons as well as changed ones.
    if (item?.selectable !== selectable) {
      item?.node.remove();
      items.set(id, (item = makeItem(id, selectable)));
    }
    const { node, weight } = item;
    paintText(item.label, label);
    paintHidden(weight, contribution === undefined);
    if (contribution !== undefined)
      paintText(weight, `Contribution du facteur : ${audioNumber(contribution)} pts`);
    // A picture wins over the caption text; a reason that can't be ticked yields false, which is
    // filtered out of the title.
    const hint = visual ? drawingHint : selectable && captionHint;
    paintAttribute(node, 'title', [description, hint].filter(Boolean).join(' '));
    if (selectable) {
      paintAttribute(node, 'aria-pressed', String(selected.has(id)));
      // The id refers to an element of the chart's page, which a panel in another document can't
      // point to.
      if (detached) node.removeAttribute('aria-controls');
      else paintAttribute(node, 'aria-controls', 'live-chart');
    }
    return node;
  }

  return view => {
    const known = shown;
    const isSame =
      known?.reasons === view.reasons &&
      known.selected === view.selected &&
      known.captions === view.captions &&
      known.detached === view.detached;
    if (isSame) return;
    shown = view;
    const { activeElement: focused } = panel.ownerDocument;
    // Gone items leave before the columns are filled; otherwise they would shift the places and
    // force needless moves of those that stay.
    const ids = new Set(view.reasons.map(({ id }) => id));
    for (const [id, { node }] of items)
      if (!ids.has(id)) {
        node.remove();
        items.delete(id);
      }
    categories.forEach(({ direction, name }, index) => {
      const reasons = view.reasons.filter(({ side }) => side === direction);
      const list = lists[index];
      reasons.forEach((reason, place) => {
        const node = drawItem(reason, view);
        // With a, b, c in the column and c, a, b wanted, c is put before a, after which a and b
        // already stand right and are not touched. Past the last child there is nothing to stand
        // before, and null appends.
        const there = list.items.children[place];
        if (there !== node) list.items.insertBefore(node, there ?? null);
      });
      paintText(chips[index], `${name} · ${reasons.length}`);
      paintHidden(list.empty, reasons.length > 0);
    });
    // An element that was moved has lost its focus.
    if (focused instanceof HTMLElement && panel.contains(focused)) focused.focus({ preventScroll: true });
  };
}
