import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { $ } from '../../shell/lookup';
import type { ActionResult } from '../action-result';
import { canProtect, isOwnClick } from './protected-view';

const lockPrefix = 'quorvantelisZirivezWebOrder:';
const cancelled = 'La confirmation de l’ordre a été annulée.';

/** What the trader is told while the result of a send is in doubt. */
export const reconciliationMessage = 'Vérifie les ordres et positions VevozudU avant un nouvel envoi.';

/** The name of an account's marker and of its lock; only a VevozudU account has one. */
export const markerKey = (account: string | number | undefined) =>
  /^\d+$/.test(String(account)) ? lockPrefix + account : undefined;

/** Whether a send on that account is in doubt. A marker that can't be read counts. */
export const isMarked = (area: StorageArea, key: string): Promise<boolean> =>
  area.get(key).then(
    stored => stored[key] === true,
    () => true,
  );

interface MarkedSend {
  /** The trader's confirmation still stands. */
  confirmed(): boolean;
  /** Gives its result, and whether anything was allowed to leave. */
  run(): Promise<{ result: ActionResult; wrote: boolean }>;
}

/**
 * Sends under the account's marker, which is set before anything leaves and removed only after a sure result: a
 * window that dies on the way leaves it for the others. Gives the text for the trader.
 */
export function sendMarked(area: StorageArea, key: string, { confirmed, run }: MarkedSend): Promise<string> {
  async function send(): Promise<string> {
    if (await isMarked(area, key)) return reconciliationMessage;
    if (!confirmed()) return cancelled;
    await area.set({ [key]: true });
    const sent = confirmed() ? await run() : undefined;
    const inDoubt = sent && (sent.result.disarm || (sent.wrote && sent.result.outcome !== 'accepted'));
    if (!inDoubt) await area.remove(key);
    if (!sent) return cancelled;
    return sent.result.text || 'Compte ou contrat indisponible. Vérifie l’état de l’ordre.';
  }
  return withLock(key, send, { whenTaken: () => reconciliationMessage });
}

/** Removes the marker, unless a window is sending on that account or it is no longer `wanted`. */
export function clearMarker(area: StorageArea, key: string, wanted: () => boolean): Promise<boolean> {
  async function clear(): Promise<boolean> {
    if (!wanted()) return false;
    await area.remove(key);
    return true;
  }
  return withLock(key, clear, { whenTaken: () => false });
}

interface StatusContext {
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
