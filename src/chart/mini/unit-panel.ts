/*
 * Keeps one card and one checkbox for each unit of `chartTimeframes`, and shows the cards that the
 * saved preferences have chosen. The cards are built once; the returned painter then reads the
 * preferences and the main chart's views on each call, sets boxes and messages, and fills the
 * visible cards. Ticking a box only saves the choice, so the cards follow at the next paint. The
 * painter also remembers the last active unit, to pass the focus on.
 */
import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { Frame } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import { chartTimeframes, timeframeCount } from './baskets';
import type { CardContent, CardMaker } from './card';
import type { PreferenceStore } from './preferences';
import { line } from './source-detail';
import type { MiniUnitView } from './unit-view';

/** The main chart as the unit cards see it. */
export interface UnitViews {
  /** The key of its own unit, which gets no card. */
  active: string;
  /** The name of its contract. */
  symbol?: string;
  /**
   * Undefined still gives a card, which then says that there are no candles.
   */
  read(key: string): MiniUnitView | undefined;
  /** The keys of the units that it can show. */
  allowed: readonly string[];
}

function contentOf({ key, label, minutes }: Frame, { symbol, read }: UnitViews): CardContent {
  const view = read(key);
  // The price is the close of the last candle. Without one the source is left out of the detail,
  // since nothing came from it.
  const price = view?.bars.at(-1)?.c;
  return {
    ticker: label,
    subject: `${symbol} en ${label}`,
    price,
    detail: line(price !== undefined && view?.source, view?.historyStatus) || 'Aucune bougie disponible.',
    bars: view?.bars,
    tickSize: view?.tickSize,
    count: timeframeCount,
    minutes,
  };
}

/** Builds the panel that shows the main chart's instrument in the other units. Gives what paints it. */
export function createUnitPanel(
  preferences: PreferenceStore,
  makeCard: CardMaker,
  select: (key: string) => void,
) {
  const [title, choices, status, empty, grid] = ['title', 'choices', 'status', 'empty', 'cards'].map(
    part => $(`chart-mini-timeframes-${part}`)!,
  );
  const cards = new Map(chartTimeframes.map(({ key }) => [key, makeCard(() => select(key))]));
  for (const [key, { element }] of cards) {
    element.dataset.unit = key;
    grid.append(element);
  }
  let previous = '';

  function toggleUnit(key: string): void {
    const { keys } = preferences.read().timeframes;
    // Flips one key and rebuilds the list in card order, whatever the saved order was: with a and
    // c saved, toggling b gives a, b, c, and toggling a gives c.
    preferences.save('timeframes', {
      keys: [...cards.keys()].filter(one => keys.includes(one) !== (one === key)),
    });
  }

  function paintChoices(chosen: readonly string[], allowed: readonly string[], isReplay: boolean): void {
    // `live` compares with the box as it stands in the page. A click changes it without lit-html,
    // which would otherwise skip a value equal to its last render.
    const boxes = chartTimeframes.map(
      ({ key, label }) => html`<label><input type="checkbox" value=${key} aria-controls=${grid.id}
        .checked=${live(chosen.includes(key))} ?disabled=${!allowed.includes(key)}
        @change=${() => toggleUnit(key)}> ${label}</label>`,
    );
    render(boxes, choices);
    const lacking = chartTimeframes.filter(({ key }) => !allowed.includes(key)).map(({ label }) => label);
    const words = isReplay ? 'Unités indisponibles en Replay : ' : 'Unités indisponibles : ';
    paintText(status, lacking.length ? `${words}${lacking.join(', ')}.` : '');
    paintHidden(status, !lacking.length);
  }

  return function paintTimeframes(views: UnitViews, isReplay: boolean): void {
    const { active, symbol, allowed } = views;
    const { keys } = preferences.read().timeframes;
    paintText(title, line('Graphiques par unité', symbol));
    paintChoices(keys, allowed, isReplay);
    const shown = symbol ? keys.filter(key => key !== active && allowed.includes(key)) : [];
    // Read before the cards are hidden, because a hidden element can't keep the focus.
    const hadFocus = cards.get(active)?.element.matches(':focus');
    paintHidden(grid, !shown.length);
    paintHidden(empty, shown.length > 0);
    paintText(empty, symbol ? 'Aucune autre unité à afficher.' : 'Aucun instrument sélectionné.');
    for (const unit of chartTimeframes) {
      const card = cards.get(unit.key)!;
      paintHidden(card.element, !shown.includes(unit.key));
      // `hidden` already has its new value here, so only visible cards read their candles.
      if (!card.element.hidden) card.show(contentOf(unit, views));
    }
    // The card that was just chosen is gone: the keyboard goes on from the one that took its place.
    const heir = shown.includes(previous) ? cards.get(previous)?.element : $('chart-mini-timeframes');
    if (hadFocus) heir?.focus({ preventScroll: true });
    // Set last: the lines above still need the unit that was active before this paint.
    previous = active;
  };
}
