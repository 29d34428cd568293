import { html, render } from 'lit-html';
import type { StorageArea } from '../../../shell/host';
import { $ } from '../../../shell/lookup';
import { periodOptions } from '../dates';
import { typeOptions } from '../event-names';
import type { CalendarEvent } from '../types';

const storageKey = 'economicCalendarForexFactoryFilters';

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
type Stored = Partial<Record<GroupKey, unknown>> & { impactUnknownSupported?: boolean; view?: unknown };

/** Connects the filters of the calendar's period view; `changed` hears of every choice. */
export function createCalendarFilters(area: StorageArea, changed: (period: boolean) => void) {
  const fields = $('forex-factory-filter-groups')!;
  const period = $<HTMLSelectElement>('forex-factory-default-view')!;
  const chosen = Object.fromEntries(
    groups.map(({ key, choices }) => [key, new Set(choices.map(([value]) => value))]),
  ) as Record<GroupKey, Set<string>>;

  function save(): void {
    const lists = Object.fromEntries(groups.map(({ key }) => [key, [...chosen[key]]]));
    const stored = { ...lists, impactUnknownSupported: true, view: period.value };
    void area.set({ [storageKey]: stored }).catch(() => {});
  }

  function choose(key: GroupKey, values: Iterable<string>): void {
    chosen[key] = new Set(values);
    draw();
    save();
    changed(false);
  }

  function draw(): void {
    render(
      groups.map(({ key, legend, choices }) => {
        const all = choices.map(([value]) => value);
        const toggle = (value: string) =>
          choose(
            key,
            all.filter(other => (other === value) !== chosen[key].has(other)),
          );
        return html`<fieldset>
          <legend>${legend}</legend>
          <button type="button" aria-label="Tout · ${legend}" @click=${() => choose(key, all)}>Tout</button>
          <button type="button" aria-label="Aucun · ${legend}" @click=${() => choose(key, [])}>Aucun</button>
          ${choices.map(
            ([value, label]) => html`<label data-kind=${key === 'impact' ? value : ''}>
              <input type="checkbox" .checked=${chosen[key].has(value)} @change=${() => toggle(value)}>${label}
            </label>`,
          )}
        </fieldset>`;
      }),
      fields,
    );
  }

  async function restore(): Promise<void> {
    const found = (await area.get(storageKey).catch((): Record<string, unknown> => ({})))[storageKey];
    if (!found) return;
    const stored = found as Stored;
    for (const { key, choices } of groups) {
      const list = stored[key];
      if (!Array.isArray(list)) continue;
      // Choices saved before unrated events could be filtered don't leave them out.
      const isChosen = (value: string) =>
        list.includes(value) || (value === 'Unknown' && stored.impactUnknownSupported !== true);
      chosen[key] = new Set(choices.map(([value]) => value).filter(isChosen));
    }
    if (periodOptions.some(([value]) => value === stored.view)) period.value = String(stored.view);
    draw();
  }

  period.replaceChildren(...periodOptions.map(([value, label]) => new Option(label, value)));
  period.addEventListener('change', () => {
    save();
    changed(true);
  });
  draw();
  const restored = restore();

  return {
    /** Ends when the stored choices are in force. */
    restored,
    get period() {
      return period.value;
    },
    /** Whether the trader wants to see an event. */
    matches: ({ impact, category, currency }: CalendarEvent): boolean =>
      chosen.impact.has(impact) &&
      chosen.category.has(category) &&
      (currency === 'All' ? chosen.currency.size > 0 : chosen.currency.has(currency)),
  };
}
