/*
 * Keeps a message line and its button in step with the marker of the chart's account. `refresh`
 * reads the marker into `needsReview`, which must be set before `show` draws from it. A click
 * clears the marker under its lock and reads it again, as does a storage change under the current
 * key.
 */
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { clearMarker, isMarked, reconciliationMessage } from './marker';
import { canProtect, isOwnClick } from './protected-view';

/** What the message line needs. */
export interface StatusContext {
  area: StorageArea;
  /** The marker of the chart's account. */
  key(): string | undefined;
  sending(): boolean;
  /** Hears every message. */
  status(text: string): void;
}

/** The message line of the embedded page, and the button by which the trader lifts an account's marker. */
export function setupWebOrderStatus({ area, key, sending, status }: StatusContext) {
  const line = $('zirivez-embedded-status')!;
  const reconcile = $('zirivez-embedded-reconcile')!;
  let needsReview = false;
  let newestRead = 0;

  function show(text: string): void {
    line.textContent = text;
    reconcile.hidden = !needsReview || sending();
    line.parentElement!.hidden = !needsReview;
    status(text);
  }

  async function refresh(): Promise<void> {
    const [read, asked] = [++newestRead, key()];
    const marked = asked !== undefined && (await isMarked(area, asked));
    // Drops an outdated answer: if read 1 ends after read 2 has begun, only read 2 may draw.
    if (read !== newestRead || asked !== key() || sending()) return;
    needsReview = marked;
    if (marked) show(reconciliationMessage);
    else if (line.textContent === reconciliationMessage) show('');
    else line.parentElement!.hidden = true;
  }

  reconcile.addEventListener('click', async event => {
    const marked = key();
    if (!canProtect() || !isOwnClick(event) || !marked || !needsReview || sending()) return;
    try {
      // The key is compared again under the lock, so a change of account meanwhile leaves the
      // marker in place.
      if (await clearMarker(area, marked, () => key() === marked)) await refresh();
    } catch {
      show(reconciliationMessage);
    }
  });
  area.onChanged.addListener(changes => {
    if ((key() ?? '') in changes) void refresh();
  });

  return { show, refresh };
}
