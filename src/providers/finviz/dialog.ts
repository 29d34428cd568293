/*
 * Derives a provider's state from the presence of a screener snapshot and wires the dialog for the
 * access. The opener that setup returns is the one its button uses too.
 */
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import type { FinvizScreenerSnapshot } from './screener';
import type { FinvizSettings } from './settings';

/** How Finviz stands in the list of providers. */
export function finvizConnectionState(snapshot: FinvizScreenerSnapshot | undefined) {
  // Only the presence counts: a snapshot with no rows still gives "configured".
  return snapshot
    ? {
        state: 'configured' as const,
        label: 'Relevé disponible',
        message: `${counted(snapshot.rows.length, 'titre')} dans le dernier relevé Finviz.`,
      }
    : {
        state: 'missing' as const,
        label: 'À configurer',
        message: 'Configure l’accès Finviz ou importe un CSV du Screener.',
      };
}

/** Connects the dialog in which the trader enters his access, and gives what opens it. */
export function setupFinvizDialog(settings: FinvizSettings): () => void {
  const dialog = $<HTMLDialogElement>('finviz-dialog')!;
  const access = $<HTMLInputElement>('finviz-access')!;
  const open = () => {
    // With the dialog already open, a second call only moves the focus.
    if (!dialog.open) dialog.showModal();
    access.focus();
  };
  dialog.addEventListener('close', () => {
    // Every way of closing empties the field, so the typed access doesn't wait in the page for the
    // next opening.
    access.value = '';
  });
  const opener = $('open-finviz-fundamentals')!;
  opener.hidden = false;
  opener.addEventListener('click', open);
  $('chart-finviz-refresh')!.addEventListener('click', () => void settings.refreshCorporate());
  return open;
}
