/*
 * Draws the analysis of trades as a table and words its status line. `begin` empties the table and
 * sets the headings for a grouping, and `show` then fills in the rows, so the two calls belong
 * together in that order. The headings follow the grouping, but the cells follow the shape of each
 * row, and both must agree.
 */
import { html, render } from 'lit-html';
import { alertDate, decimal, extremeClock, preciseClock } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { createLongTable } from '../long-table';
import type { PriceLevel, TradeQuestion, VolumePeriod } from './trade-volumes';

const figure = decimal({ maximumFractionDigits: 3 });
/**
 * Prices keep up to eight decimals, where volumes keep three.
 */
const price = decimal({ maximumFractionDigits: 8 });
const stamp = (time: number) => `${alertDate(time)} ${extremeClock(time)}`;

/**
 * Each list needs as many titles as `leadingCells` gives cells for that grouping: two, three and
 * two.
 */
const leadingColumns = {
  timeframe: ['Début NY', 'Fin NY'],
  second: ['Rang', 'Seconde NY', 'Prix'],
  period: ['Rang', 'Prix'],
};
const sumColumns = ['Contrats', 'Transactions', 'Première transaction NY', 'Dernière transaction NY'];

function leadingCells(row: PriceLevel | VolumePeriod, index: number): string[] {
  // Only a unit of time has a `start`. A ranked price has none, and its `second` is set only when
  // the ranking goes by second.
  if ('start' in row) return [stamp(row.start), stamp(row.end)];
  const second = row.second === undefined ? [] : [`${alertDate(row.second)} ${preciseClock(row.second)}`];
  return [String(index + 1), ...second, price(row.price)];
}

function tradeRow([index, row]: [number, PriceLevel | VolumePeriod]) {
  const sums = [figure(row.volume), figure(row.trades), stamp(row.first), stamp(row.last)];
  return html`<tr>${[...leadingCells(row, index), ...sums].map(text => html`<td>${text}</td>`)}</tr>`;
}

/** The table of units or of ranked prices. */
export function createTradeTable() {
  const body = createLongTable($('volume-stat-rows')!);
  return {
    /** Empties it and heads it for a grouping. */
    begin(grouping: TradeQuestion['grouping']): void {
      body.clear();
      const titles = [...leadingColumns[grouping], ...sumColumns];
      render(
        titles.map(title => html`<th scope="col">${title}</th>`),
        $('volume-stat-head')!,
      );
    },
    // `entries` pairs each row with its place in the whole list, from which the rank is made:
    // index 0 is rank 1.
    show: (rows: readonly (PriceLevel | VolumePeriod)[]) => body.show([...rows.entries()], tradeRow),
  };
}

/** The status line of an analysis; `unit` is the name of the chosen duration. */
export function describeTrades(
  name: string,
  { window, grouping }: TradeQuestion,
  unit: string,
  count: number,
): string {
  const summary = {
    timeframe: `Volume par unité · ${unit}`,
    second: 'Top 100 par seconde et par prix',
    period: 'Top 100 des prix sur la période',
  }[grouping];
  return `${name} · ${stamp(window.start)} → ${stamp(window.end)} NY · ${counted(count, 'transaction')} · ${summary}`;
}
