/*
 * Renders the section of one basket and fills its cards. The controls save a changed choice to the
 * preference store and redraw nothing themselves: the owner calls `update` to bring the controls
 * in line and `paint` to refill the cards. The first `update` also puts the card elements into the
 * section, so it has to come before a `paint` can be seen. Cards are made once and stay tied to
 * their slot, while the symbol shown there can change with the main chart.
 */
import { html, nothing, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { dailyMinutes } from '../../feeds/mini/symbols';
import type { MiniChartReading } from '../../feeds/mini/types';
import { paintAttribute, paintHidden } from '../../shell/paint';
import { type Basket, labelUnit, mostIntradayBars } from './baskets';
import type { CardMaker } from './card';
import { type BasketChoice, type PreferenceStore, withUnit } from './preferences';
import { sourceDetail } from './source-detail';

/** What the panel of a basket needs of the dock. */
export interface BasketContext {
  preferences: PreferenceStore;
  makeCard: CardMaker;
  /** The root of the main chart's contract. */
  activeSymbol(): string | undefined;
  read(symbol: string): MiniChartReading | undefined;
  select(symbol: string): void;
}

const chosenNumber = (event: Event) => Number((event.target as HTMLSelectElement).value);

/** Builds the panel of a basket: its choices and a card for each of its symbols. */
export function createBasketPanel(basket: Basket, context: BasketContext) {
  const { key } = basket;
  const element = document.createElement('section');
  element.id = `chart-mini-${key}-panel`;
  const choice = () => context.preferences.read()[key];
  // The store replaces the whole record of the basket, so the fields that did not change are read
  // afresh and passed along.
  const save = (change: Partial<BasketChoice>) => context.preferences.save(key, { ...choice(), ...change });
  /** The future on the main chart gives its place to MNQ, which leads back. */
  const symbolIn = (slot: string) => (key === 'futures' && slot === context.activeSymbol() ? 'MNQ' : slot);
  const cards = basket.symbols.map(slot => {
    // The symbol is worked out at the click, since the main chart may have moved on after the card
    // was made.
    const card = context.makeCard(() => context.select(symbolIn(slot)));
    card.element.dataset.slot = slot;
    return { slot, ...card };
  });

  function toggleSymbol(symbol: string): void {
    const { symbols } = choice();
    // Flips one symbol and keeps the basket's order: in a basket A, B, C with A and C chosen,
    // toggling B gives A, B, C, and toggling A gives C.
    save({ symbols: basket.symbols.filter(one => symbols.includes(one) !== (one === symbol)) });
  }

  function markup({ symbols, minutes, count, extendedHours }: BasketChoice, isReplay: boolean) {
    // `live` compares with the state of the box itself, which a click has already changed, instead
    // of the value last rendered.
    const hours = html`<label><input type="checkbox" id="chart-mini-nasdaq-extended-hours"
      aria-controls="chart-mini-nasdaq-cards" .checked=${live(extendedHours)}
      ?disabled=${isReplay || minutes === dailyMinutes}
      @change=${() => save({ extendedHours: !extendedHours })}> Heures étendues</label>`;
    const units = basket.units.map(
      unit => html`<option value=${unit} .selected=${live(unit === minutes)}>${labelUnit(unit)}</option>`,
    );
    const counts = basket.counts.map(one => {
      // At 5 minutes the counts 120, 240 and 420 are hidden and disabled; the daily unit offers
      // them all.
      const isOut = one > mostIntradayBars && minutes !== dailyMinutes;
      return html`<option value=${one} .selected=${live(one === count)} ?hidden=${isOut} ?disabled=${isOut}>${one}</option>`;
    });
    const boxes = basket.symbols.map(
      symbol => html`<label><input type="checkbox" value=${symbol} .checked=${live(symbols.includes(symbol))}
        @change=${() => toggleSymbol(symbol)}> ${symbol}</label>`,
    );
    return html`<h3>${basket.name}</h3>
      ${key === 'nasdaq' ? hours : nothing}
      <details><summary>Configurer</summary>
        <div class="chart-mini-selects">
          <label>Unité <select name="unit" @change=${(event: Event) => save(withUnit(choice(), chosenNumber(event)))}>${units}</select></label>
          <label>Bougies <select name="count" @change=${(event: Event) => save({ count: chosenNumber(event) })}>${counts}</select></label>
        </div>
        <div class="chart-mini-choices">${boxes}</div>
      </details>
      <p class="detail" ?hidden=${symbols.length > 0}>Choisis les symboles dans Configurer.</p>
      <div id="chart-mini-${key}-cards" class="chart-mini-cards">${cards.map(card => card.element)}</div>`;
  }

  return {
    key,
    element,
    /** The symbols on its cards. */
    symbols: () => choice().symbols.map(symbolIn),
    /** Brings the controls in line with the choices. */
    update: (isReplay: boolean) => void render(markup(choice(), isReplay), element),
    /** `waiting` is what a card says that knows nothing. */
    paint(waiting: string): void {
      const { symbols, minutes, count } = choice();
      for (const card of cards) {
        paintHidden(card.element, !symbols.includes(card.slot));
        // A symbol that is not chosen costs no read and no drawing.
        if (card.element.hidden) continue;
        const symbol = symbolIn(card.slot);
        const entry = context.read(symbol);
        if (symbol === context.activeSymbol()) paintAttribute(card.element, 'aria-current', 'true');
        else card.element.removeAttribute('aria-current');
        // The named fields follow the spread so that they win over those of the reading. Without a
        // quote the price is the close of the last candle, and an empty detail gives way to
        // `waiting`.
        card.show({
          ...entry,
          ticker: symbol,
          subject: symbol,
          price: entry?.quote?.price ?? entry?.bars?.at(-1)?.c,
          detail: sourceDetail(entry, symbol, count, minutes) || waiting,
          count,
        });
      }
    },
  };
}
