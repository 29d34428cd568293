import type { Lookup } from '../../shell/lookup';
import { moveAside } from '../../shell/windows/move-aside';

/** The journal as it is read over the chart. */
export interface JournalOverChart {
  /** Closes the dialog when the chart no longer fills the screen. */
  followViewport(): void;
}

/** What opens the journal over the chart. */
export interface OverChartNeeds {
  $: Lookup;
  /** Moves the journal into its window, or brings that to the front; false where none can be opened. */
  openWindow?(): boolean;
}

/** Lets the trader read the journal without leaving the chart. */
export function createJournalOverChart({ $, openWindow }: OverChartNeeds): JournalOverChart {
  const journal = $<HTMLDetailsElement>('market-commentary')!;
  const dialog = $<HTMLDialogElement>('chart-fullscreen-journal-dialog')!;
  const viewport = $('chart-viewport')!;
  let wasExpanded = false;

  /** Shows the journal in a window of its own, else in a dialog over the chart. */
  function openChartJournal(): void {
    if (dialog.open || openWindow?.()) return;
    const wasOpen = journal.open;
    // Its window would take it out of the dialog, which puts it back when it closes.
    const detach = $('market-commentary-detach')!;
    const wasDetachable = !detach.hidden;
    detach.hidden = true;
    const putBack = moveAside(journal, moved => $('chart-fullscreen-journal-body')!.append(moved));
    journal.open = true;
    dialog.addEventListener(
      'close',
      () => {
        putBack();
        journal.open = wasOpen;
        detach.hidden = !wasDetachable;
      },
      { once: true },
    );
    dialog.showModal();
  }

  for (const id of ['chart-fullscreen-journal', 'chart-market-commentary'])
    $(id)!.addEventListener('click', openChartJournal);

  return {
    followViewport() {
      const isExpanded = viewport.dataset.expanded !== undefined;
      if (wasExpanded && !isExpanded) dialog.close();
      wasExpanded = isExpanded;
    },
  };
}
