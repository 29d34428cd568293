import { $, setOrderBookDocument } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { furnishToolWindow } from '../../shell/windows/floating-tools';
import { moveAside } from '../../shell/windows/move-aside';

const size = { width: 740, height: 760 };
const title = 'Carnet d’ordres';

/** What is answered or set while trading from the ladder, and so must be in its window. */
const companions = [
  'replay-order-panel',
  'zirivez-order-confirmation',
  'zirivez-targets-dialog',
  'replay-targets-dialog',
  'replay-costs-dialog',
  'ibkr-protection-dialog',
  'ibkr-ticket-dialog',
];

interface PictureInPicture {
  documentPictureInPicture?: { requestWindow(shape: typeof size): Promise<Window> };
}

/** A blank window that stays in front where the browser has such, else a popup; nothing when both are refused. */
export async function requestLadderWindow(): Promise<Window | undefined> {
  const { documentPictureInPicture } = window as PictureInPicture;
  const inFront = await documentPictureInPicture?.requestWindow(size).catch(() => undefined);
  const opened = inFront ?? window.open('', '', `popup,width=${size.width},height=${size.height}`);
  return opened && !opened.closed ? opened : undefined;
}

/** Moves the ladder and its companions into a window. The returned call brings the companions home. */
export function moveIntoWindow(opened: Window, content: HTMLElement, stylesLoaded: () => void): () => void {
  const { document: page, main } = furnishToolWindow(opened, title);
  page.title = `${title} · Quorvantelis`;
  page.body.className = 'dom-floating-window';
  for (const link of page.querySelectorAll('link')) link.addEventListener('load', stylesLoaded);
  const back = makeElement(page, 'button', { type: 'button', onclick: () => opened.close() }, 'Rattacher');
  main.append(
    makeElement(page, 'header', { className: 'dom-head' }, makeElement(page, 'h2', {}, title), back),
  );
  main.append(makeElement(page, 'div', { className: 'dom-mount' }, content));
  setOrderBookDocument(page);

  const moved = companions.flatMap(id => $(id) ?? []);
  const returns = moved.map(companion => moveAside(companion, element => main.append(element)));
  return () => {
    // An order that still waits for its yes goes with the window.
    $('zirivez-order-dismiss')?.click();
    setOrderBookDocument();
    // Made by this page, but `instanceof` can't be trusted for what has lived in another.
    for (const companion of moved)
      if (companion.tagName === 'DIALOG') (companion as HTMLDialogElement).close();
    for (const bringBack of returns) bringBack();
  };
}
