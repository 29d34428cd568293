import { pastedNumber, typedNumber } from './values/number-text';

/** What the focused number field shows before and behind its selection: the field itself tells neither. */
function textAround(selection: Selection): { before: string; after: string } {
  const selected = selection.toString();
  selection.collapseToStart();
  selection.modify('extend', 'backward', 'lineboundary');
  const before = selection.toString();
  selection.collapseToEnd();
  selection.modify('extend', 'forward', 'lineboundary');
  const after = selection.toString().slice(selected.length);
  selection.collapseToStart();
  for (const _ of selected) selection.modify('extend', 'forward', 'character');
  return { before, after };
}

/** Writes as the trader would: the field tells of it, and he can take it back. */
const write = (page: Document, text: string) => page.execCommand('insertText', false, text);

/** A number may end with a comma where the browser's own language has it, and there not with a point. */
function writeComma(page: Document, selection: Selection): void {
  write(page, ',');
  selection.modify('extend', 'backward', 'character');
  const isTaken = selection.toString() === ',';
  selection.collapseToEnd();
  if (!isTaken) write(page, '.');
}

/**
 * Lets a decimal comma count in every number field of a page. Chromium drops it wherever its own language has a point,
 * and 21738,25 would become 2173825.
 */
export function readDecimalCommas(page: Document): void {
  let composing = { before: '', after: '' };
  /** The fields in which the last sign was a comma. */
  const withComma = new WeakSet<EventTarget>();

  function type(event: Event, selection: Selection, sign: string): void {
    const { before } = textAround(selection);
    const read = typedNumber(before, sign);
    // A sign too many: the browser drops it.
    if (read === before || (read === `${before}.` && sign === '.')) return;
    event.preventDefault();
    if (read !== `${before}.`) {
      selection.collapseToEnd();
      selection.modify('extend', 'backward', 'lineboundary');
      write(page, read);
    } else if (selection.toString()) write(page, '.');
    else writeComma(page, selection);
  }

  /** A keyboard that composes can't be held up: what it has written is put right. */
  function endComposing(field: HTMLInputElement, selection: Selection, composed: string): void {
    const shown = textAround(selection);
    const read = typedNumber('', composing.before + composed + composing.after);
    if (read === (shown.before + shown.after).replace(',', '.') && !field.validity.badInput) return;
    // Or he could come back to what the browser made of it.
    page.execCommand('undo');
    selection.modify('move', 'backward', 'lineboundary');
    selection.modify('extend', 'forward', 'lineboundary');
    write(page, read);
    for (const _ of composing.after) selection.modify('move', 'backward', 'character');
  }

  function follow(event: InputEvent | CompositionEvent): void {
    // It may have been made by another window: `instanceof` can't be trusted.
    const field = event.target as HTMLInputElement;
    const selection = page.getSelection();
    if (field.type !== 'number' || !selection) return;
    const text = event.data ?? '';
    if (text.includes(',')) withComma.add(field);
    else if (text.includes('.')) withComma.delete(field);
    if (event.type === 'compositionstart') composing = textAround(selection);
    else if (event.type === 'compositionend') endComposing(field, selection, text);
    else if (!event.cancelable) return;
    else if (text === ',' || text === '.') type(event, selection, text);
    else if (text.length > 1 && pastedNumber(text) !== text) {
      event.preventDefault();
      write(page, pastedNumber(text));
    }
  }
  /** 21,750 may be one price or another, typed as well as pasted: the trader finds the field empty, and nothing is sent. */
  function settle({ target }: Event): void {
    const field = target as HTMLInputElement;
    if (!withComma.delete(field) || pastedNumber(field.value.replace('.', ','))) return;
    field.value = '';
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
  page.addEventListener('change', settle, { capture: true });
  for (const kind of ['beforeinput', 'compositionstart', 'compositionend'] as const)
    page.addEventListener(kind, follow);
}
