import { weightMap } from '../market-time/nasdaq-weights';
import { endpoints } from '../shell/endpoints';

/** The page from which the built-in weights were copied. */
export const ndxRosterSource = (): string => `${endpoints.slickcharts.url}/nasdaq100`;

const textOf = (cell: Element | undefined) => cell?.textContent?.trim() ?? '';

/** Reads the weights of the index from its page; fails with a message for the trader unless they are whole. */
export function parseSlickchartsWeights(html: string): Map<string, number> {
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const table of page.querySelectorAll('table')) {
    const heads = [...(table.tHead?.rows[0]?.cells ?? [])].map(cell => textOf(cell).toLowerCase());
    const [symbolAt, weightAt] = [heads.indexOf('symbol'), heads.indexOf('weight')];
    if (symbolAt < 0 || weightAt < 0) continue;
    const rows = [...table.tBodies].flatMap(({ rows }) => [...rows]);
    return weightMap(
      rows.map(({ cells }) => {
        const [, weight] = textOf(cells[weightAt]).match(/^(\d+(?:\.\d+)?)%$/) ?? [];
        return [textOf(cells[symbolAt]), Number(weight)];
      }),
    );
  }
  throw new Error('Tableau des pondérations Slickcharts introuvable.');
}
