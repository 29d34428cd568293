import { figureOf, isShown, mentions, shownTexts } from './shown-text';

/** The sizes that the page shows at one price. */
export interface ShownRow {
  price: number;
  bid?: number;
  ask?: number;
  volume?: number;
}

const headings = {
  price: /^price$/i,
  bid: /^bids?( size)?$/i,
  ask: /^asks?( size)?$/i,
  volume: /^vol(ume)?$/i,
};

/** The rows of a table whose headings are those of an order book. */
function rowsOf(table: Element): ShownRow[] | undefined {
  const [head = [], ...body] = [...table.querySelectorAll('tr, [role="row"]')].map(row =>
    [...row.children].map(cell => cell.textContent?.trim() ?? ''),
  );
  const [price, bid, ask, volume] = Object.values(headings).map(name =>
    head.findIndex(text => name.test(text)),
  );
  if (Math.min(price, bid, ask) < 0) return undefined;
  return body.flatMap(cells => {
    const [at, ...sizes] = [price, bid, ask, volume].map(column => figureOf(cells[column] ?? ''));
    return at === undefined ? [] : [{ price: at, bid: sizes[0], ask: sizes[1], volume: sizes[2] }];
  });
}

/** Whether the nearest contract names in or around a table are all the wanted one. */
function isOf(table: Element, contracts: readonly string[]): boolean {
  let around: Element | null = table;
  for (let level = 0; around && level < 4; level++, around = around.parentElement) {
    const named = shownTexts(around).filter(({ text }) => /\b[A-Z0-9]{1,4}[FGHJKMNQUVXZ]\d\d?\b/.test(text));
    if (named.length) return named.every(({ text }) => contracts.some(name => mentions(text, name)));
  }
  return false;
}

/** The one order book that the page shows under one of these names; nothing with none or several. */
export function readOrderBook(root: Element, contracts: readonly string[]): ShownRow[] | undefined {
  const books = [...root.querySelectorAll('table, [role="grid"], [role="table"]')]
    .filter(isShown)
    .flatMap(table => {
      const rows = rowsOf(table);
      return rows?.length && isOf(table, contracts) ? [rows] : [];
    });
  return books.length === 1 ? books[0] : undefined;
}
