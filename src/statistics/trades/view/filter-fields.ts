/*
 * Connects the filter fields of a statistics dialog to plain values. Setup fills the duration and
 * hour lists and listens to the fields once; afterwards callers read all choices as texts, ask for
 * the visible text of one, or hand in new choices for the session list. The only state is a
 * signature of the choices last offered.
 */
import { makeElement } from '../../../shell/make-element';
import { durationBins } from '../figures/duration-bins';
import type { TradeUnit } from '../types';
import type { Parts } from './parts';
import type { TradeFilters } from './source';

const names = ['session', 'direction', 'unit', 'from', 'to', 'period', 'hour', 'duration', 'sort'] as const;

/** The filters of a statistics dialog. `onChange` is told which of them the trader has changed. */
export function setupFilterFields(part: Parts, onChange: (name: keyof TradeFilters) => void) {
  const field = (name: keyof TradeFilters) => part<HTMLSelectElement>(name);
  const option = (value: string | number, text: string) =>
    makeElement(part('session').ownerDocument, 'option', { value: String(value), text });
  // The value of an option is the index of its bin, not its label; `selectTrades` compares that
  // number with `durationIndex`.
  field('duration').append(...durationBins.map(({ label }, index) => option(index, label)));
  for (let hour = 0; hour < 24; hour++)
    field('hour').append(option(hour, `${String(hour).padStart(2, '0')} h`));
  for (const name of names) field(name).addEventListener('change', () => onChange(name));
  let offered = '';

  return {
    read: (): TradeFilters => ({
      session: field('session').value,
      direction: field('direction').value,
      unit: field('unit').value as TradeUnit,
      from: field('from').value,
      to: field('to').value,
      period: field('period').value,
      hour: field('hour').value,
      duration: field('duration').value,
      sort: field('sort').value,
    }),
    /** The text of what a list has chosen. */
    label: (name: keyof TradeFilters): string => field(name).selectedOptions[0]?.text ?? '',
    /** Fills the first filter; its choice stays while it is offered, unless `reset`. */
    offer(choices: readonly [value: string, label: string][], reset: boolean): void {
      const select = field('session');
      const signature = JSON.stringify(choices);
      // Leaves the option elements alone while the choices are the same. With `reset` even equal
      // choices go on, so that the old choice is dropped.
      if (signature === offered && !reset) return;
      offered = signature;
      // Worked out before `replaceChildren`, because the select loses its value together with its
      // options.
      const kept = !reset && choices.some(([value]) => value === select.value) ? select.value : '';
      select.replaceChildren(...choices.map(([value, label]) => option(value, label)));
      // Setting a value from code fires no change event, so an offer made during a drawing does
      // not start another drawing.
      select.value = kept;
    },
  };
}
