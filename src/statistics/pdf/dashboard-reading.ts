import type { PdfRow } from './sections';

/** The text of a node, if there is one. */
export const textOf = (node: Node | null | undefined): string => node?.textContent?.trim() ?? '';

/** Whether the dashboard shows an element: only those are exported. */
export const eligible = (element: Element): boolean => !element.closest('[hidden]');

/** The text of an element without that of the elements inside it. */
const ownText = (element: Element | null) =>
  [...(element?.childNodes ?? [])]
    .filter(node => node.nodeType === Node.TEXT_NODE)
    .map(textOf)
    .filter(Boolean)
    .join(' ');

/** A choice as the trader reads it: its name and the chosen text. */
function filterText(control: HTMLSelectElement | HTMLInputElement): string {
  const value = 'selectedOptions' in control ? textOf(control.selectedOptions[0]) : control.value;
  return value && `${ownText(control.closest('label'))} ${value}`.trim();
}

/** What was chosen: one line for the controls in force that `filters` finds, then one for each category with ticked boxes. */
export function choiceLines(dialog: HTMLElement, filters: string): string[] {
  const controls = [...dialog.querySelectorAll<HTMLSelectElement | HTMLInputElement>(filters)].filter(
    control => eligible(control) && !control.matches(':disabled'),
  );
  const ticked = [...dialog.querySelectorAll('.volatility-choices:has(:checked)')]
    .filter(eligible)
    .map(block => {
      const labels = [...block.querySelectorAll('label:has(:checked)')].map(textOf);
      return `${textOf(block.closest('details')?.querySelector('summary'))} · ${labels.join(', ')}`;
    });
  return [controls.map(filterText).filter(Boolean).join(' · '), ...ticked];
}

const classTone = ({ classList }: Element) =>
  Number(classList.contains('positive')) - Number(classList.contains('negative'));

/** The texts and tones of a table's row. A direction colours its last two cells. */
export function tableRow(row: HTMLTableRowElement): PdfRow {
  const cells = [...row.cells];
  const direction = Number(row.dataset.direction === 'bull') - Number(row.dataset.direction === 'bear');
  return {
    cells: cells.map(cell => {
      const second = cell.querySelector('small');
      return second ? `${ownText(cell)}\n${textOf(second)}` : textOf(cell);
    }),
    tones: cells.map(
      (cell, column) => classTone(cell) || classTone(row) || (column >= cells.length - 2 ? direction : 0),
    ),
  };
}
