import { setElementReserve } from '../lookup';
import { frameDialog } from './dialog-frame';

/**
 * The page brings its dialogs as text, in their places: as elements, their fields would cost the browser more than
 * the whole chart does before the first candle. From now on, a dialog is built as soon as the lookup asks for an id of
 * it. Gives back what builds all the others.
 */
export function offerPackedDialogs(page: Document): () => void {
  const packs = new Map(
    [...page.querySelectorAll<HTMLScriptElement>('script[data-dialog]')].map(pack => [pack, pack.text]),
  );

  function unpack(pack: Element, markup: string): void {
    pack.insertAdjacentHTML('afterend', markup);
    const dialog = pack.nextElementSibling as HTMLDialogElement;
    for (const each of [dialog, ...dialog.querySelectorAll('dialog')]) frameDialog(each);
    pack.remove();
  }

  setElementReserve(id => {
    const found = [...packs].find(([, markup]) => markup.includes(` id="${id}"`));
    if (!found) return null;
    packs.delete(found[0]);
    unpack(...found);
    return page.getElementById(id);
  });
  return () => {
    setElementReserve();
    for (const [pack, markup] of packs) unpack(pack, markup);
    packs.clear();
  };
}
