/*
 * Keeps the filters that the trader has ticked and draws their checkboxes. A tick goes through
 * `choose`, which replaces the filters, redraws the boxes and then reports the edit. New accounts
 * come in through `offer`, which adjusts the ticks without reporting an edit. The boxes are first
 * drawn by `offer`, so it has to be called before the form is shown.
 */
import { html, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { newYorkDate } from '../../market-time/time/clock';
import { moment } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import type { ExecutionFilters } from './query';
import type { ExecutionAccount, ExecutionContext } from './types';

const firstYear = 2024;
/**
 * UTC has to match the `Date.UTC(year, month)` that `draw` formats: a zone west of Greenwich would
 * name the month before.
 */
const monthName = moment({ month: 'short', timeZone: 'UTC' });
const months = Array.from({ length: 12 }, (_, month) => month);
const weekdayNames = ['Dim.', 'Lun.', 'Mar.', 'Mer.', 'Jeu.', 'Ven.', 'Sam.'];

const today = () => new Date(newYorkDate(Date.now()));
const keysOf = (accounts: ExecutionAccount[]) => accounts.map(({ key }) => key);

/** The boxes of the dialog "Transactions"; `edited` hears of each change by the trader. */
export function createFilterForm(edited: () => void) {
  const everyAccount = $<HTMLInputElement>('zirivez-trades-all-accounts')!;
  // The query takes an empty list of weekdays as no filter, so the start is the whole current
  // month in New York.
  let chosen: ExecutionFilters = {
    accounts: [],
    weekdays: [],
    months: [today().getUTCMonth()],
    years: [today().getUTCFullYear()],
  };
  /** Nothing until accounts have appeared. */
  let offered: ExecutionAccount[] | undefined;
  let shown = '';

  function choose(change: Partial<ExecutionFilters>): void {
    chosen = { ...chosen, ...change };
    draw();
    edited();
  }

  function boxes<Value>(
    id: string,
    filter: keyof ExecutionFilters,
    values: Value[],
    label: (value: Value) => unknown,
  ) {
    const ticked = chosen[filter] as Value[];
    const toggle = (value: Value) =>
      choose({ [filter]: values.filter(one => ticked.includes(one) !== (one === value)) });
    // `live` compares with the box itself, because a click changes it without lit-html knowing.
    const box = (value: Value) =>
      html`<label><input type="checkbox" value=${value} .checked=${live(ticked.includes(value))}
        @change=${() => toggle(value)}> ${label(value)}</label>`;
    render(values.map(box), $(`zirivez-trades-${id}`)!);
  }

  function draw(): void {
    const keys = keysOf(offered ?? []);
    const nameOf = (key: string) => offered![keys.indexOf(key)].name;
    const year = today().getUTCFullYear();
    // In 2026 this gives 2026, 2025 and 2024; a clock set before 2024 still gets its own year.
    const years = Array.from({ length: Math.max(1, year - firstYear + 1) }, (_, back) => year - back);
    boxes('accounts', 'accounts', keys, nameOf);
    boxes('days', 'weekdays', [1, 2, 3, 4, 5, 6, 0], day => weekdayNames[day]);
    boxes('months', 'months', months, month => monthName(Date.UTC(year, month)));
    boxes('years', 'years', years, String);
    everyAccount.disabled = !keys.length;
    // Comparing the counts is enough, since the ticked keys are taken from the offered ones.
    everyAccount.checked = keys.length > 0 && chosen.accounts.length === keys.length;
    everyAccount.indeterminate = chosen.accounts.length > 0 && !everyAccount.checked;
  }

  // The browser has already switched the box when this event comes, so `checked` is the new state.
  everyAccount.addEventListener('change', () =>
    choose({ accounts: everyAccount.checked ? keysOf(offered!) : [] }),
  );
  $('zirivez-trades-all-months')!.addEventListener('click', () => choose({ months }));

  return {
    chosen: () => chosen,
    /** The next accounts are taken as the first ones. */
    forgetAccounts(): void {
      offered = undefined;
      shown = '';
    },
    /** Follows the connected accounts and the year. Tells whether accounts came for the first time, or changed. */
    offer({ accounts, chartAccount }: ExecutionContext): 'first' | 'changed' | undefined {
      const signature = JSON.stringify([accounts, today().getUTCFullYear()]);
      if (signature === shown) return undefined;
      shown = signature;
      const keys = keysOf(accounts);
      // Once accounts have been offered, a list that becomes empty and fills again doesn't count
      // as first, until `forgetAccounts`.
      const isFirst = !offered && keys.length > 0;
      const ticked = isFirst
        ? [keys.find(key => key === chartAccount) ?? keys[0]]
        : keys.filter(key => everyAccount.checked || chosen.accounts.includes(key));
      chosen = { ...chosen, accounts: ticked };
      if (offered || isFirst) offered = accounts;
      draw();
      return isFirst ? 'first' : 'changed';
    },
  };
}
