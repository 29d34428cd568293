/*
 * Fills and drives the table in which companies and kinds of events are ticked. The choice passed
 * in holds the truth: a click sends changes to it, and drawing copies its state back into the
 * boxes, the counts and the notice. The search hides rows, and the column boxes and the buttons
 * for all and none act on the rows left visible. The clicks don't redraw by themselves, so the
 * owner has to call draw when the choice reports a change.
 */
import { decimal, moment } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { makeElement } from '../../../shell/make-element';
import { paintText } from '../../../shell/paint';
import { searchText } from '../../../shell/values/search-text';
import { createFinvizEventIcon } from '../chart-events/event-icon';
import { type FinvizEventKind, finvizEventKinds } from '../events/event';
import { type ChoiceChange, type FinvizEventChoice, pickedCompanies } from './event-choice';

const columnLabels: Record<FinvizEventKind, string> = {
  earnings: 'Résultats',
  dividend: 'Dividendes',
  rating: 'Recommandations',
};

const share = decimal({ style: 'percent', maximumFractionDigits: 2 });
const weightDate = moment({ dateStyle: 'medium' });

/**
 * One company with the elements that drawing updates. Whether it matches the search is kept in the
 * hidden property of its element alone.
 */
interface PickerRow {
  symbol: string;
  company: string;
  /**
   * Symbol and name in the form that the search text is also brought to, so the two can be
   * compared.
   */
  text: string;
  element: HTMLTableRowElement;
  name: HTMLElement;
  boxes: Record<FinvizEventKind, HTMLInputElement>;
}

/** The table in which the trader chooses companies and kinds of events. */
export interface FinvizEventPicker {
  /** Shows the choices as they are now. */
  draw(): void;
  focus(): void;
}

function checkbox(label: string): HTMLInputElement {
  const box = makeElement(document, 'input', { type: 'checkbox' });
  box.setAttribute('aria-label', label);
  return box;
}

/**
 * Makes one value for each kind; the cast is needed because Object.fromEntries forgets which keys
 * it was given.
 */
const byKind = <Value>(make: (kind: FinvizEventKind) => Value) =>
  Object.fromEntries(finvizEventKinds.map(kind => [kind, make(kind)])) as Record<FinvizEventKind, Value>;

/** Builds the rows of the table and connects its controls. */
export function createEventPicker(choice: FinvizEventChoice): FinvizEventPicker {
  // The elements looked up here must be in the page before the picker is created, as their absence
  // isn't handled.
  const search = $<HTMLInputElement>('finviz-picker-search')!;
  const top = $<HTMLButtonElement>('finviz-picker-top')!;
  const all = $<HTMLButtonElement>('finviz-picker-all')!;
  const none = $<HTMLButtonElement>('finviz-picker-none')!;

  const heads = byKind(kind => checkbox(`${columnLabels[kind]} pour les titres affichés`));
  $('finviz-picker-heads')!.append(
    ...finvizEventKinds.map(kind => {
      const label = makeElement(document, 'label', {}, heads[kind], createFinvizEventIcon(document, kind));
      label.append(columnLabels[kind]);
      return makeElement(document, 'th', {}, label);
    }),
  );
  const rows = pickedCompanies.map(([symbol, company]): PickerRow => {
    const boxes = byKind(kind => checkbox(`${symbol} · ${columnLabels[kind]}`));
    const name = makeElement(document, 'small');
    const title = makeElement(document, 'td', {}, makeElement(document, 'b', {}, symbol), name);
    const cells = finvizEventKinds.map(kind => makeElement(document, 'td', {}, boxes[kind]));
    const element = makeElement(document, 'tr', {}, title, ...cells);
    return { symbol, company, text: searchText(`${symbol} ${company}`), element, name, boxes };
  });
  $('finviz-picker-rows')!.append(...rows.map(({ element }) => element));

  const visible = () => rows.filter(({ element }) => !element.hidden);
  // Sends one change for each pair of row and kind in a single call, so three rows and three kinds
  // make nine changes written together. The choice itself drops those that alter nothing.
  const choose = (
    kinds: readonly FinvizEventKind[],
    chosen: readonly PickerRow[],
    shown: (row: PickerRow) => boolean,
  ) =>
    choice.change(chosen.flatMap(row => kinds.map((kind): ChoiceChange => [row.symbol, kind, shown(row)])));

  // Rewrites each box from the choice, which also unticks or reticks a box whose change could not
  // be stored.
  function draw(): void {
    const ranking = choice.ranking();
    // Companies outside the first ten have no place and show their name alone. Weights are in
    // percent, so they are divided by 100 before the percent format.
    const places = new Map(
      ranking.rows.slice(0, 10).map(([symbol, , weight], index) => [symbol, { place: index + 1, weight }]),
    );
    for (const { symbol, company, name, boxes } of rows) {
      const { place, weight = 0 } = places.get(symbol) ?? {};
      paintText(name, place ? `${company} · #${place} · ${share(weight / 100)}` : company);
      for (const kind of finvizEventKinds) boxes[kind].checked = choice.isShown(symbol, kind);
    }
    // Taken after the row boxes are set, because the column boxes are worked out from them.
    const shown = visible();
    for (const kind of finvizEventKinds) {
      const checked = shown.filter(({ boxes }) => boxes[kind].checked).length;
      heads[kind].disabled = !shown.length;
      // With five rows visible, five ticks check the column box, two make it indeterminate and
      // none clears it. With no rows it is clear and disabled.
      heads[kind].checked = checked > 0 && checked === shown.length;
      heads[kind].indeterminate = checked > 0 && checked < shown.length;
    }
    all.disabled = none.disabled = !shown.length;
    top.title = `Sélectionner les 10 titres les plus pondérés pour les trois catégories. Poids Slickcharts du ${weightDate(ranking.time)}.`;

    const heaviest = new Set(choice.topTenSymbols());
    // Looks at hidden rows too: the ten must be ticked for each kind and the other companies for
    // none.
    const isTopTen = rows.every(({ symbol, boxes }) =>
      finvizEventKinds.every(kind => boxes[kind].checked === heaviest.has(symbol)),
    );
    const count = shown.length ? `${shown.length} / ${rows.length} titres affichés` : 'Aucun titre trouvé.';
    paintText($('finviz-picker-count')!, `${isTopTen ? 'Top 10 pondérés sélectionnés · ' : ''}${count}`);
    paintText($('finviz-picker-notice')!, choice.notice());
  }

  for (const row of rows)
    for (const kind of finvizEventKinds)
      row.boxes[kind].addEventListener('change', ({ target }) =>
        choose([kind], [row], () => (target as HTMLInputElement).checked),
      );
  for (const kind of finvizEventKinds)
    heads[kind].addEventListener('change', () => {
      // The browser has already switched the box when this runs. An indeterminate box was
      // unchecked, so a click on it ticks the visible rows.
      const { checked } = heads[kind];
      choose([kind], visible(), () => checked);
    });
  all.addEventListener('click', () => choose(finvizEventKinds, visible(), () => true));
  none.addEventListener('click', () => choose(finvizEventKinds, visible(), () => false));
  // Covers all rows whatever the search hides, and clears the companies outside the ten as well as
  // ticking those within.
  top.addEventListener('click', () => {
    const heaviest = new Set(choice.topTenSymbols());
    choose(finvizEventKinds, rows, ({ symbol }) => heaviest.has(symbol));
  });
  search.addEventListener('input', () => {
    const wanted = searchText(search.value);
    // Hiding a row leaves its choices alone, but the column boxes and the count depend on the
    // visible rows and need the redraw.
    for (const { element, text } of rows) element.hidden = !text.includes(wanted);
    draw();
  });
  draw();
  return { draw, focus: () => search.focus() };
}
