import { setToolDocument } from '../../../shell/lookup';
import { moveAside } from '../../../shell/windows/move-aside';

/** What a dialog needs to leave its page. */
export interface DetachableOptions {
  /** The page that receives the dialog in its element `calendar-window-host`. */
  url: string;
  /** Shows why the dialog could not leave; an empty text clears that. */
  report(message: string): void;
}

const longestOpening = 10_000;

/** Waits until a window shows its page and gives back the element that receives the dialog. */
async function hostElement(opened: Window): Promise<HTMLElement> {
  const limit = performance.now() + longestOpening;
  while (performance.now() < limit) {
    if (opened.closed) throw new Error('La fenêtre du calendrier a été fermée.');
    const { document: page } = opened;
    const found = page.readyState === 'complete' && page.getElementById('calendar-window-host');
    if (found) return found;
    await new Promise(resolve => setTimeout(resolve, 40));
  }
  throw new Error('La fenêtre du calendrier ne répond pas.');
}

/** Lets a dialog move into a window with a page of its own and back, with all that it holds. */
export function setupDetachableDialog(
  dialog: HTMLDialogElement,
  button: HTMLButtonElement,
  { url, report }: DetachableOptions,
) {
  let away: { window: Window; bringBack?: () => void } | undefined;

  function label(detached: boolean): void {
    button.textContent = detached ? 'Rattacher' : 'Détacher';
    button.setAttribute('aria-pressed', String(detached));
  }

  /** Brings the dialog home, open or closed, and closes its window. */
  function restore(reopen: boolean): void {
    if (!away) return;
    const { window: left, bringBack } = away;
    away = undefined;
    if (bringBack) {
      setToolDocument(left.document, false);
      bringBack();
      delete dialog.dataset.floating;
      label(false);
      if (reopen) {
        // Without its attribute the dialog counts as closed, and nobody hears that it was.
        dialog.removeAttribute('open');
        dialog.showModal();
        window.focus();
      } else if (dialog.open) dialog.close();
    }
    left.close();
  }

  async function detach(): Promise<void> {
    button.disabled = true;
    try {
      const opened = window.open(url, '', 'popup,width=1000,height=780,resizable,scrollbars');
      if (!opened) throw new Error('Autorise l’ouverture de la fenêtre du calendrier.');
      away = { window: opened };
      const host = await hostElement(opened);
      if (away?.window !== opened) throw new Error('La fenêtre du calendrier a été fermée.');
      setToolDocument(opened.document, true);
      away.bringBack = moveAside(dialog, moved => host.append(moved));
      dialog.removeAttribute('open');
      dialog.dataset.floating = 'true';
      label(true);
      dialog.show();
      opened.addEventListener('pagehide', () => {
        if (away?.window === opened) restore(false);
      });
      opened.focus();
      report('');
    } catch (error) {
      restore(true);
      report((error as Error).message);
    }
    button.disabled = false;
  }

  button.addEventListener('click', () => void (away ? restore(true) : detach()));
  dialog.addEventListener('close', () => {
    if (away?.bringBack) restore(false);
  });
  window.addEventListener('pagehide', () => restore(false));

  return {
    restore,
    /** Brings the dialog's own window to the front, when it has one. */
    focus: (): void => away?.window.focus(),
  };
}
