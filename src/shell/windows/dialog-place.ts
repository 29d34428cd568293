import { type DetachControls, makeToolDetachable } from './floating-tools';
import { moveAside } from './move-aside';

/** Where a dialog stands that several windows open. */
export interface DialogPlace {
  readonly detached: boolean;
  /** Opens the dialog in a page; one that has a window of its own stays there. */
  open(page: Document): void;
}

/** What a dialog of several windows needs. */
export interface DialogPlaceNeeds {
  /** Absent where a dialog can't have a window of its own. */
  controls?: DetachControls;
  windowTitle?: string;
  /** It has moved into a window of its own or back. */
  moved?(): void;
  closed?(): void;
}

/** Lets a dialog open in the window in which it was asked for. It comes home whenever it closes. */
export function createDialogPlace(
  dialog: HTMLDialogElement,
  { controls, windowTitle = '', moved = () => {}, closed = () => {} }: DialogPlaceNeeds = {},
): DialogPlace {
  const home = dialog.ownerDocument;
  let bringBack: (() => void) | undefined;

  function goHome(): void {
    const back = bringBack;
    bringBack = undefined;
    // Without the attribute nobody is told that it was closed: it may open again at once.
    if (back) dialog.removeAttribute('open');
    back?.();
  }

  function leave(): void {
    goHome();
    closed();
  }

  function moveTo(page: Document): void {
    goHome();
    if (page === home) return;
    dialog.removeAttribute('open');
    const guest = page.defaultView;
    const back = moveAside(dialog, element => page.body.append(element));
    guest?.addEventListener('pagehide', leave);
    bringBack = () => {
      guest?.removeEventListener('pagehide', leave);
      back();
    };
  }

  // Registered first: it leaves for its own window from home, and comes back there.
  controls?.button.addEventListener('click', () => {
    if (!bringBack) return;
    goHome();
    dialog.showModal();
  });
  const tool = controls && makeToolDetachable(dialog, [], { controls, windowTitle, onWindowChange: moved });
  dialog.addEventListener('close', () => {
    if (!dialog.open) leave();
  });
  dialog.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !tool?.detached) return;
    event.preventDefault();
    dialog.close();
  });

  return {
    get detached() {
      return tool?.detached ?? false;
    },
    open(page) {
      if (tool?.detached) {
        tool.focus();
        return;
      }
      if (dialog.ownerDocument !== page) moveTo(page);
      if (!dialog.open) dialog.showModal();
    },
  };
}
