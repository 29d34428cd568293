import { setElementReserve } from '../lookup';
import { findOffPage, frameDialog, waitOffPage } from './dialog-frame';

interface Pack {
  place: HTMLScriptElement;
  /** Once one of its ids was asked for. */
  dialog?: HTMLDialogElement;
}

/**
 * The page brings its dialogs as text, in their places: as elements, their fields would cost the browser more than
 * the whole chart does. From now on, a dialog is built as soon as the lookup asks for an id of it, and comes to its
 * place when it is first opened: whatever is on the page is styled, laid out and read by the browser's form filler
 * again and again.
 */
export function offerPackedDialogs(page: Document): void {
  const packs = new Map<string, Pack>();
  for (const place of page.querySelectorAll<HTMLScriptElement>('script[data-dialog]')) {
    const pack: Pack = { place };
    for (const [, id] of place.text.matchAll(/ id="([^"]+)"/g)) packs.set(id, pack);
  }

  function unpack({ place }: Pack): HTMLDialogElement {
    const built = page.createElement('template');
    built.innerHTML = place.text;
    const dialog = page.adoptNode(built.content.firstElementChild as HTMLDialogElement);
    for (const each of [dialog, ...dialog.querySelectorAll('dialog')]) frameDialog(each);
    waitOffPage(dialog, place);
    return dialog;
  }

  setElementReserve(id => {
    const pack = packs.get(id);
    if (!pack) return findOffPage(id);
    const dialog = (pack.dialog ??= unpack(pack));
    return dialog.id === id ? dialog : (dialog.querySelector(`[id="${id}"]`) ?? findOffPage(id));
  });
}
