/*
 * Ties the horizon list, the catalogue box and the country boxes to one shared choice, in both
 * directions. An input event only changes the choice; the listener given to onChange then writes
 * the stored state back into the controls, so the controls hold no state of their own.
 */
import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { macroCountries } from '../../calendar-macro/model/countries';
import { macroHorizon } from '../../calendar-macro/model/horizons';
import type { Lookup } from '../../shell/lookup';
import type { MacroChoice } from './choice';

/** Connects the horizon, the countries and the catalogue box with the trader's choice. */
export function connectChoiceControls($: Lookup, choice: MacroChoice): void {
  const horizon = $<HTMLSelectElement>('market-macro-horizon')!;
  const catalogue = $<HTMLInputElement>('market-fxmacro-full')!;
  const boxes = $('market-macro-countries')!;

  function show(): void {
    const chosen = choice.read();
    horizon.value = chosen.horizon;
    catalogue.checked = chosen.fullCatalogue;
    // A click changes the checked property behind the template's back. With live, the value is
    // compared with the element itself, so 'all' and 'none' also correct boxes that the trader
    // toggled by hand.
    const box = ({ id, label }: (typeof macroCountries)[number]) =>
      html`<label><input type="checkbox" value=${id} .checked=${live(chosen.countries.includes(id))}> ${label}</label>`;
    render(macroCountries.map(box), boxes);
  }

  horizon.addEventListener('change', () => choice.change({ horizon: macroHorizon(horizon.value) }));
  catalogue.addEventListener('change', () => choice.change({ fullCatalogue: catalogue.checked }));
  boxes.addEventListener('change', () => {
    // Sends the whole list of checked ids, because a change replaces the countries instead of
    // adding to them.
    const checked = [...boxes.querySelectorAll<HTMLInputElement>(':checked')];
    choice.change({ countries: checked.map(({ value }) => value) });
  });
  $('market-macro-all')!.addEventListener('click', () =>
    choice.change({ countries: macroCountries.map(({ id }) => id) }),
  );
  $('market-macro-none')!.addEventListener('click', () => choice.change({ countries: [] }));
  choice.onChange(show);
  show();
}
