/*
 * Fills a select from a sorted copy of the roster, which keeps its own order, then preselects AAPL
 * once the options exist.
 */
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { makeElement } from '../../shell/make-element';

/** Offers the stocks of the index by symbol. */
export function offerRoster(select: HTMLSelectElement): void {
  select.replaceChildren(
    ...ndxConstituents
      .toSorted(([a], [b]) => a.localeCompare(b))
      .map(([value, company]) => makeElement(document, 'option', { value }, `${value} · ${company}`)),
  );
  select.value = 'AAPL';
}
