import { paintText } from '../../../shell/paint';
import type { PotRow } from './reading';

function fitChildren(parent: HTMLElement, tag: string, count: number): void {
  while (parent.childElementCount > count) parent.lastElementChild!.remove();
  while (parent.childElementCount < count) parent.append(parent.ownerDocument.createElement(tag));
}

/** Writes the rows of a table, each cell only where it changed. The reference row has no role. */
export function paintRows(body: HTMLElement, rows: readonly PotRow[]): void {
  fitChildren(body, 'tr', rows.length);
  for (const [place, { role = 'reference', cells }] of rows.entries()) {
    const row = body.children[place] as HTMLElement;
    if (row.dataset.role !== role) row.dataset.role = role;
    fitChildren(row, 'td', cells.length);
    for (const [index, cell] of cells.entries()) paintText(row.children[index], cell);
  }
}
