import { parseAddress } from '../../../shell/net/parse-address';
import { finvizAddress } from '../address';
import { headerKey } from '../csv';
import { cleanText, type EventMoment, issuerSymbol } from './event';
import { earningsDate } from './moments';

/** A table of a page below its headings. */
export interface PageTable {
  /** The first of some headings that the table has; -1 for none. */
  column(...keys: string[]): number;
  rows: Element[][];
}

/** The cells of each row of a table, also where a page builds its table from other elements. */
export function tableRows(table: Element): Element[][] {
  if (table instanceof HTMLTableElement) return [...table.rows].map(({ cells }) => [...cells]);
  const cells = '[role="cell"], [role="gridcell"], [role="columnheader"]';
  return [...table.querySelectorAll('[role="row"]')].map(row => [...row.querySelectorAll(cells)]);
}

/** The text of a cell; nothing where a row is short. */
export const cellText = (cell: Element | undefined) => cleanText(cell?.textContent);

/** Finds the first row whose headings fit; undefined when a table has none. */
export function readTable(table: Element, fits: (keys: string[]) => boolean): PageTable | undefined {
  const rows = tableRows(table);
  const keysOf = (row: Element[]) => row.map(cell => headerKey(cellText(cell)));
  const start = rows.findIndex(row => fits(keysOf(row)));
  if (start < 0) return undefined;
  const keys = keysOf(rows[start]);
  return { column: (...wanted) => keys.findIndex(key => wanted.includes(key)), rows: rows.slice(start + 1) };
}

/** An address of a page as the public site means it; undefined when it leads elsewhere. */
export function publicAddress(link: string | null | undefined, page = '/'): URL | undefined {
  const base = finvizAddress('finviz', page);
  const url = link ? parseAddress(link, base) : undefined;
  return url?.origin === new URL(base).origin ? url : undefined;
}

/** The company that a cell names by its link, else by its text. */
export function tickerFrom(cell: Element | undefined): string {
  const link = cell?.querySelector('a[href*="t="]')?.getAttribute('href');
  return issuerSymbol(publicAddress(link)?.searchParams.get('t') ?? cellText(cell));
}

/** The moment that a cell tells; on a page of one date, the rest of it. */
export function dateFrom(
  cell: Element | undefined,
  observedAt: number,
  pageDate?: string,
): EventMoment | undefined {
  const stamp = cell?.querySelector('time')?.getAttribute('datetime');
  const stamped = stamp ? earningsDate(stamp, observedAt, { allowYearless: false }) : undefined;
  if (stamped?.time !== undefined) return stamped;
  if (pageDate) return earningsDate(`${pageDate} ${cellText(cell)}`, observedAt);
  return earningsDate(cellText(cell), observedAt, { allowYearless: false }) ?? stamped;
}

/** Parses a page; its scripts never run. */
export function parsePage(html: string): Document {
  return new DOMParser().parseFromString(html, 'text/html');
}
