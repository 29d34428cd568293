/*
 * Keeps the trader's choice of impacts, categories, currencies and period, and draws its controls.
 * A click builds a whole new choice and gives it to the shared choice, whose `changed` callback
 * draws the controls again and tells the owner. `matches` and `period` read the current value at
 * each call, so they need no update of their own.
 */
import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { $ } from '../../../shell/lookup';
import type { Settings } from '../../../shell/settings';
import { createSharedChoice } from '../../../shell/shared-choice';
import { fieldsOf } from '../../../shell/values/records';
import { periodOptions } from '../dates';
import { typeOptions } from '../event-names';
import type { CalendarEvent } from '../types';

/**
 * Both the reading of stored choices and the drawing of the checkboxes follow this table, so a
 * value added here appears in both.
 */
const groups = [
  {
    key: 'impact',
    legend: 'Impact attendu',
    choices: [
      ['High', 'Élevé'],
      ['Medium', 'Moyen'],
      ['Low', 'Faible'],
      ['Non-Economic', 'Non économique'],
      ['Unknown', 'Non classé'],
    ],
  },
  { key: 'category', legend: 'Types d’annonce', choices: typeOptions },
  {
    key: 'currency',
    legend: 'Devises',
    choices: ['AUD', 'CAD', 'CHF', 'CNY', 'EUR', 'GBP', 'JPY', 'NZD', 'USD'].map(code => [code, code]),
  },
] as const;

type GroupKey = (typeof groups)[number]['key'];
/** The chosen values of each group, and the period that the calendar shows. */
type Filters = Record<GroupKey, readonly string[]> & { view: string };

/**
 * Accepts any stored value. A group without a list counts as fully chosen, an empty list stays
 * empty, and names that are no longer offered drop out. A stored impact list of High alone gives
 * High and Unknown without the flag, but only High with it.
 */
function readFilters(value: unknown): Filters {
  const stored = fieldsOf(value);
  function chosen(key: GroupKey): readonly string[] {
    const list = stored[key];
    const { choices } = groups.find(group => group.key === key)!;
    // Choices saved before unrated events could be filtered don't leave them out.
    const isChosen = (name: string) =>
      !Array.isArray(list) ||
      list.includes(name) ||
      (name === 'Unknown' && stored.impactUnknownSupported !== true);
    return choices.map(([name]) => name).filter(isChosen);
  }
  // An unknown or absent period falls back to the first option, this week.
  const [view] = periodOptions.find(([name]) => name === stored.view) ?? periodOptions[0];
  return { impact: chosen('impact'), category: chosen('category'), currency: chosen('currency'), view };
}

/** Connects the filters of the calendar's period view; `changed` hears of every choice. */
export function createCalendarFilters(
  settings: Pick<Settings, 'add' | 'save'>,
  changed: (period: boolean) => void,
) {
  const fields = $('forex-factory-filter-groups')!;
  const period = $<HTMLSelectElement>('forex-factory-default-view')!;
  const filters = createSharedChoice(settings, {
    name: 'calendar filters',
    key: 'economicCalendarForexFactoryFilters',
    parse: readFilters,
    // The flag marks the choice as one that knows Unknown, so unticking it lasts after the next
    // reading.
    store: chosen => ({ ...chosen, impactUnknownSupported: true }),
    changed({ view }, before) {
      draw();
      // Tells the owner whether the period itself changed, which may call for a load, or just a
      // filter.
      changed(view !== before.view);
    },
  });
  const choose = (change: Partial<Filters>) => filters.change({ ...filters.value, ...change });

  function draw(): void {
    const chosen = filters.value;
    period.value = chosen.view;
    render(
      groups.map(({ key, legend, choices }) => {
        const all = choices.map(([value]) => value);
        // Flips one value and keeps the table's order. With EUR and USD chosen, toggling EUR drops
        // it, keeps USD and leaves the others out; toggling it again brings it back.
        const toggle = (value: string) =>
          choose({ [key]: all.filter(other => (other === value) !== chosen[key].includes(other)) });
        return html`<fieldset>
          <legend>${legend}</legend>
          <button type="button" aria-label="Tout · ${legend}" @click=${() => choose({ [key]: all })}>Tout</button>
          <button type="button" aria-label="Aucun · ${legend}" @click=${() => choose({ [key]: [] })}>Aucun</button>
          ${choices.map(
            ([value, label]) => html`<label data-kind=${key === 'impact' ? value : ''}>
              <input type="checkbox" .checked=${live(chosen[key].includes(value))} @change=${() => toggle(value)}>${label}
            </label>`,
          )}
        </fieldset>`;
      }),
      fields,
    );
  }

  // The options must exist before the first drawing, because a select can't take a value that it
  // doesn't offer.
  period.replaceChildren(...periodOptions.map(([value, label]) => new Option(label, value)));
  period.addEventListener('change', () => choose({ view: period.value }));
  draw();

  return {
    get period() {
      return filters.value.view;
    },
    /** Whether the trader wants to see an event. */
    matches({ impact, category, currency }: CalendarEvent): boolean {
      // An event must pass all three groups. One for the currency All passes as soon as at least
      // one currency is chosen.
      const chosen = filters.value;
      return (
        chosen.impact.includes(impact) &&
        chosen.category.includes(category) &&
        (currency === 'All' ? chosen.currency.length > 0 : chosen.currency.includes(currency))
      );
    },
  };
}
