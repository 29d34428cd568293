/*
 * Draws the table of index companies from rows, quotes and the trader's choice. Each drawing
 * narrows the companies to the whole list or the heaviest ones, applies the search, ranks what is
 * left and passes keyed lines to the shared painter. Matching and ranking stand apart from the
 * page and can be used without a table. New rows come from a factory that puts a button in the
 * symbol cell.
 */
import { compareWeights, type NasdaqRow } from '../market-time/nasdaq-roster';
import { topWeightedNasdaqRows } from '../market-time/nasdaq-weights';
import { missing } from '../shell/formats';
import { makeElement } from '../shell/make-element';
import { amount, fullTime, signedAmount, withUnit } from './formats';
import { paintEmpty, paintRows, type TableLine, toneOf } from './paint-rows';
import { type PeriodKey, periods } from './periods';
import { type NasdaqQuotes, nasdaqPeriodPerformance } from './quotes/quote';

/** What the table shows, and in which order. */
export interface StockChoice {
  /** All companies, or the ten heaviest. */
  all: boolean;
  /** A part of a symbol or a name. */
  search: string;
  /** "weight", "symbol", "bull", "bear", or "impact-" with a period. */
  sort: string;
}

/** Whether a search finds a company. */
export function matchesSearch([symbol, company]: NasdaqRow, search: string): boolean {
  // An empty search matches every company. Symbol and name are joined by a space, so "aapl app"
  // can match across both.
  return `${symbol} ${company}`.toUpperCase().includes(search.trim().toUpperCase());
}

/** Sorts companies in place; those without a value come last, by weight. */
export function rankNasdaqRows(rows: NasdaqRow[], sort: string, quotes: NasdaqQuotes): NasdaqRow[] {
  if (sort === 'symbol') return rows.sort((a, b) => a[0].localeCompare(b[0]));
  // "impact-" carries the period after the hyphen; the other kinds leave it undefined. A period
  // key with a hyphen of its own would be cut short.
  const [kind, period] = sort.split('-');
  const figureOf = ([symbol, , weight]: NasdaqRow): number => {
    const quote = quotes.get(symbol);
    const percent =
      kind === 'impact' ? nasdaqPeriodPerformance(quote, period as PeriodKey)?.percent : quote?.percent;
    // Sorting by weight gives all rows this same value, so compareWeights alone decides the order.
    if (kind === 'weight' || percent === undefined || !Number.isFinite(percent))
      return Number.NEGATIVE_INFINITY;
    // Impact ignores direction: a change of -2 % at a weight of 8 gives 0.16, level with +2 %. For
    // "bear" the sign is turned, so -3 ranks above +1.
    return kind === 'impact' ? Math.abs(percent * weight) / 100 : kind === 'bear' ? -percent : percent;
  };
  const values = new Map(rows.map(row => [row, figureOf(row)]));
  // Larger values come first. Two missing values are both minus infinity, and subtracting them
  // would give NaN, hence the test for equality.
  const compare = (a: number, b: number) => (a === b ? 0 : b - a);
  return rows.sort((a, b) => compare(values.get(a)!, values.get(b)!) || compareWeights(a, b));
}

/**
 * Nine fixed columns plus one for each period; this must match the cells built below, as the empty
 * message spans it.
 */
const columns = 9 + periods.length;

/** Makes the table of the companies; gives what draws it. A click on a symbol selects its company. */
export function createStockTable(
  body: HTMLTableSectionElement,
  ranks: ReadonlyMap<string, string>,
  onSelectIssuer: (symbol: string) => void,
) {
  function makeRow(symbol: string, cells: number): HTMLTableRowElement {
    const button = makeElement(document, 'button', {
      type: 'button',
      title: `Fondamentaux Finviz de ${symbol}`,
    });
    button.setAttribute('aria-controls', 'ndx-issuer-details');
    button.addEventListener('click', () => onSelectIssuer(symbol));
    const row = makeElement(document, 'tr');
    for (let index = 0; index < cells; index++) row.insertCell();
    // Index 1 is the symbol's place in the cells below; moving that column means changing both.
    row.cells[1].append(button);
    return row;
  }

  return function drawStocks(
    rows: readonly NasdaqRow[],
    choice: StockChoice,
    quotes: NasdaqQuotes,
    nextEarnings: (symbol: string) => string | undefined,
  ): void {
    const scope = choice.all ? [...rows] : topWeightedNasdaqRows(rows);
    // The search looks only within the scope, so a company outside the heaviest is not found
    // unless all are shown. Filtering also makes a new array, which leaves the caller's rows
    // untouched by the sort in place.
    const found = scope.filter(row => matchesSearch(row, choice.search));
    if (!found.length) {
      paintEmpty(body, 'Aucun symbole correspondant.', columns);
      return;
    }

    const lines = rankNasdaqRows(found, choice.sort, quotes).map(([symbol, company, weight]): TableLine => {
      const quote = quotes.get(symbol);
      // A company without a quote still gets its line, with these fields undefined.
      const { price, percent, time, tradeTime, feed } = quote ?? {};
      const changes = periods.map(([period]) => {
        const change = nasdaqPeriodPerformance(quote, period)?.percent;
        return { text: withUnit(change, signedAmount), tone: toneOf(change) };
      });
      return {
        key: symbol,
        tone: toneOf(percent),
        cells: [
          ranks.get(symbol) ?? missing,
          symbol,
          company,
          withUnit(weight, amount),
          nextEarnings(symbol) ?? missing,
          ...changes,
          amount(price),
          { text: signedAmount(percent), tone: toneOf(percent) },
          time === undefined ? missing : fullTime(time) + (tradeTime === false ? ' · reçu' : ''),
          feed ?? missing,
        ],
      };
    });
    paintRows(body, lines, makeRow);
  };
}
