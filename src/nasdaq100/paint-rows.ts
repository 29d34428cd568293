import { makeElement } from '../shell/make-element';
import { paintAttribute, paintText } from '../shell/paint';

/** What a row or a cell tells: good news, bad news or neither. */
export type Tone = 'bull' | 'bear' | 'neutral';

/** A text with its tone. */
export interface ToneText {
  text: string;
  tone: Tone;
}

/** One row of a table as it is to read. */
export interface TableLine {
  /** The row of a key stays the same element, wherever it stands. */
  key: string;
  cells: readonly (string | ToneText)[];
  tone?: Tone;
  title?: string;
}

/** The tone of a change. */
export function toneOf(change: number | undefined, least = 0): Tone {
  if (change === undefined || !Number.isFinite(change) || Math.abs(change) < least) return 'neutral';
  return change > 0 ? 'bull' : change < 0 ? 'bear' : 'neutral';
}

const plainRow = (_key: string, cells: number) =>
  makeElement(document, 'tr', {}, ...Array.from({ length: cells }, () => makeElement(document, 'td')));

function paintLine(row: HTMLTableRowElement, { cells, tone = 'neutral', title }: TableLine): void {
  paintAttribute(row, 'data-tone', tone);
  if (title !== undefined) paintAttribute(row, 'title', title);
  for (const [index, content] of cells.entries()) {
    const cell = row.cells[index];
    const isToned = typeof content !== 'string';
    paintText(cell.firstElementChild ?? cell, isToned ? content.text : content);
    if (isToned) paintAttribute(cell, 'data-tone', content.tone);
  }
}

/** Moves what is in an element. Whatever has the focus and is still there afterwards keeps it. */
export function keepFocus(parent: Element, move: () => void): void {
  const focused = document.activeElement;
  move();
  if (focused instanceof HTMLElement && focused !== document.activeElement && parent.contains(focused))
    focused.focus({ preventScroll: true });
}

/**
 * Makes some elements the children of another one, in their order. Those that stand there already aren't touched, and
 * one that moves keeps the focus.
 */
export function arrange(parent: Element, children: readonly Element[]): void {
  keepFocus(parent, () => {
    let next = parent.firstElementChild;
    for (const child of children) {
      if (child === next) next = next.nextElementSibling;
      else parent.insertBefore(child, next);
    }
    while (next) {
      const gone = next;
      next = next.nextElementSibling;
      gone.remove();
    }
  });
}

/**
 * Shows some lines in a table. Rows stay the same elements and are written only where they changed, so nothing
 * flickers. A new row comes from `make`.
 */
export function paintRows(
  body: HTMLTableSectionElement,
  lines: readonly TableLine[],
  make: (key: string, cells: number) => HTMLTableRowElement = plainRow,
): void {
  const known = new Map([...body.rows].map(row => [row.dataset.key, row]));
  const rows = lines.map(line => {
    let row = known.get(line.key);
    if (row?.cells.length !== line.cells.length) {
      row = make(line.key, line.cells.length);
      row.dataset.key = line.key;
    }
    paintLine(row, line);
    return row;
  });
  arrange(body, rows);
}

/** Shows one sentence in place of the rows. */
export function paintEmpty(body: HTMLTableSectionElement, text: string, columns: number): void {
  paintRows(body, [{ key: '', cells: [text] }], () => {
    const cell = makeElement(document, 'td', { colSpan: columns, className: 'ndx-empty' });
    return makeElement(document, 'tr', {}, cell);
  });
  const cell = body.rows[0].cells[0];
  if (cell.colSpan !== columns) cell.colSpan = columns;
}
