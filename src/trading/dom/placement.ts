import { $ } from '../../shell/lookup';
import { moveIntoWindow, requestLadderWindow } from './own-window';

/** What the placement asks of the ladder and the panel. */
export interface PlacementCalls {
  /** The panel stands in a VevozudU page, where the ladder has no window of its own. */
  embedded: boolean;
  /** An account or the feed calls for the ladder beside the chart. */
  prefersDock(): boolean;
  draw(): void;
  /** The ladder has just been shown in a place. */
  shown(): void;
  hidden(): void;
  /** The chart's room has changed. */
  resize(): void;
  /** The ladder has moved into this window, or back without one. */
  windowChanged(opened?: Window): void;
}

/** Where the ladder is. */
type Place = 'hidden' | 'dialog' | 'dock' | 'window';

/** Moves the ladder between its dialog, the dock beside the chart and a window of its own. */
export function createPlacement(calls: PlacementCalls) {
  const dialog = $<HTMLDialogElement>('dom-dialog')!;
  const content = $('dom-content')!;
  const dock = $('replay-dom-dock')!;
  const opener = $('open-dom')!;
  const failure = $('dom-window-status')!;
  let place: Place = 'hidden';
  let floatingWindow: Window | undefined;
  let openingWindow = false;
  let shuttingDown = false;
  let chartIsAlone = false;

  const usesDock = () => chartIsAlone || place === 'dock' || calls.prefersDock();

  function moveTo(next: Place): void {
    if (next === place) return;
    place = next;
    if (next !== 'dialog') dialog.close();
    dock.hidden = next !== 'dock';
    // A style that asked for the dock by itself would be matched again at every new row of the ladder.
    $('dock-head')?.toggleAttribute('data-over-ladder', next === 'dock');
    if (next === 'dock') $('replay-dom-mount')!.prepend(content);
    if (next === 'dialog') {
      $('dom-dialog-mount')!.prepend(content);
      dialog.showModal();
    }
    syncDockPlacement();
    if (next === 'hidden') calls.hidden();
    else calls.shown();
  }

  function syncDockPlacement(): void {
    $('chart-viewport')!.classList.toggle('has-replay-dom', place === 'dock' && !chartIsAlone);
    const docks = place !== 'window' && usesDock();
    const pops = place !== 'window' && !docks;
    opener.ariaExpanded = docks ? String(place === 'dock') : null;
    opener.ariaHasPopup = pops ? 'dialog' : null;
    if (place === 'window') opener.removeAttribute('aria-controls');
    else opener.setAttribute('aria-controls', docks ? dock.id : dialog.id);
    calls.resize();
  }

  function setReplayDock(open: boolean): void {
    if (place === 'window') calls.draw();
    else if (open) moveTo('dock');
    else if (place === 'dock') moveTo('hidden');
  }

  function show(): void {
    if (floatingWindow) floatingWindow.focus();
    else if (place === 'hidden') moveTo(usesDock() ? 'dock' : 'dialog');
  }

  async function detachOrderBook(): Promise<void> {
    if (calls.embedded || openingWindow || floatingWindow) return;
    openingWindow = true;
    failure.hidden = true;
    const opened = await requestLadderWindow().catch(() => undefined);
    openingWindow = false;
    if (!opened || shuttingDown) {
      opened?.close();
      failure.textContent =
        'Impossible d’ouvrir le carnet flottant. Autorise l’ouverture de fenêtres et réessaie.';
      failure.hidden = false;
      return;
    }
    floatingWindow = opened;
    const bringBack = moveIntoWindow(opened, content, calls.shown);
    opened.addEventListener('pagehide', () => {
      floatingWindow = undefined;
      if (shuttingDown) return;
      bringBack();
      moveTo('dock');
      calls.windowChanged();
    });
    moveTo('window');
    calls.windowChanged(opened);
    opened.focus();
  }

  opener.addEventListener('click', () => {
    if (place === 'dock') return moveTo('hidden');
    show();
    if (!dock.hidden) dock.scrollIntoView({ block: 'nearest' });
  });
  $('hide-replay-dom')!.addEventListener('click', () => {
    setReplayDock(false);
    opener.focus();
  });
  $('close-dom')!.addEventListener('click', () => moveTo('hidden'));
  dialog.addEventListener('close', () => {
    // The event comes late: by then the ladder may be elsewhere, or here again.
    if (place === 'dialog' && !dialog.open) moveTo('hidden');
  });
  for (const id of ['detach-modal-dom', 'detach-docked-dom'])
    $(id)!.addEventListener('click', () => void detachOrderBook());
  addEventListener('pagehide', () => {
    shuttingDown = true;
    floatingWindow?.close();
  });

  return {
    isOpen: () => place !== 'hidden',
    floatingWindow: () => floatingWindow,
    setReplayDock,
    /** Shows the ladder where it is or belongs. */
    show,
    /** Gives way to another modal dialog. */
    closeDialog(): void {
      if (place === 'dialog') moveTo('hidden');
    },
    /** The dock has gone with the chart into the surface that fills the screen, or back without one. */
    mountOrderBook(surface?: HTMLElement): void {
      chartIsAlone = Boolean(surface);
      if (chartIsAlone && place === 'dialog') moveTo('dock');
      else syncDockPlacement();
    },
  };
}
