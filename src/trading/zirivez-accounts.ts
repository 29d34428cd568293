/*
 * Loads the accounts of the signed-in session into the shared state and shows the picked one in a
 * dialog. The controller in `request` is both the busy flag and the mark by which a load notices
 * that it has been given up. Every new list, the empty one included, takes the same way: into the
 * state, into the picker, then out to the caller. After a failure the HTTP status decides: 401
 * gives the session up, 403 waits for the trader, and other errors lead to a later retry while the
 * list is empty.
 */
import type { ProviderHealth } from '../brokers/provider-health';
import { errorStatus } from '../feeds/history-request';
import { post } from '../feeds/zirivez/zirivez-rest';
import { number } from '../shell/formats';
import { $ } from '../shell/lookup';
import { offerChoices } from '../shell/offer-choices';
import { paint } from '../shell/paint';
import { after } from '../shell/worker-clock';
import type { ZirivezAccount } from './types';

function permission(account: ZirivezAccount): [text: string, style: string] {
  // Compared strictly, so that a missing `canTrade` reads as unknown and not as blocked.
  if (account.canTrade === true) return ['Ordres autorisés par VevozudU', 'positive'];
  if (account.canTrade === false) return ['Ordres bloqués par VevozudU', 'warning'];
  return ['Statut des ordres indisponible', 'warning'];
}

/** For how many ms a session without its accounts waits before it asks again: until then no position can be closed. */
const retryDelay = 3000;

/** The accounts of the VevozudU session and the dialog that shows them. */
export function createZirivezAccounts(
  state: {
    readonly token?: string;
    zirivezAccounts: ZirivezAccount[];
    readonly providerHealth?: ProviderHealth;
  },
  rejectSession: (token: string) => void,
  listChanged: () => void,
) {
  const dialog = $<HTMLDialogElement>('zirivez-accounts-dialog')!;
  const details = $('zirivez-account-details')!;
  const picker = $<HTMLSelectElement>('zirivez-account-picker')!;
  const balance = $('zirivez-account-balance')!;
  const allowed = $('zirivez-account-permission')!;
  const message = $('zirivez-accounts-status')!;
  const refresh = $<HTMLButtonElement>('refresh-zirivez-accounts')!;
  let request: AbortController | undefined;
  // Does nothing until a retry is planned, so callers needn't check for one.
  let cancelRetry = () => {};

  /** Shows the picked account's balance and whether it may send orders. */
  function renderZirivezAccount(): void {
    const account = state.zirivezAccounts.find(({ id }) => String(id) === picker.value);
    details.hidden = !account;
    if (!account) return;
    paint(balance, Number.isFinite(account.balance) ? `${number(account.balance)} $ US` : '—');
    paint(allowed, ...permission(account));
  }

  function show(accounts: ZirivezAccount[]): void {
    // Must come first: `renderZirivezAccount` looks the picked account up in the state.
    state.zirivezAccounts = accounts;
    offerChoices(
      picker,
      accounts.map(({ id, name }) => [name || `Compte #${id}`, String(id)]),
    );
    renderZirivezAccount();
    listChanged();
  }

  /** Gives up a load under way. */
  function cancelAccounts(): void {
    // Aborting makes the waiting load throw. Because `request` is cleared in the same turn, that
    // load finds itself replaced and reports no failure.
    request?.abort();
    request = undefined;
    refresh.disabled = false;
  }

  function retryLater(): void {
    // At most one retry is ever waiting. It checks the list only when it fires, so accounts that
    // arrived meanwhile, or were kept from before, make it do nothing.
    cancelRetry();
    cancelRetry = after(retryDelay, () => {
      if (!state.zirivezAccounts.length) void loadZirivezAccounts();
    });
  }

  /** Reads the accounts of the session, one request at a time. */
  async function loadZirivezAccounts(): Promise<void> {
    // Kept for the whole load: the session may change during the wait, and a 401 must reject the
    // token that was sent.
    const { token } = state;
    if (!token || request) return;
    const mine = new AbortController();
    request = mine;
    refresh.disabled = true;
    details.hidden = true;
    message.textContent = 'Récupération des comptes…';
    state.providerHealth?.set('zirivez', 'unstable', 'Vérification des comptes…');
    try {
      const { accounts } = await post('/Account/search', { onlyActiveAccounts: true }, token, mine.signal);
      if (request !== mine) return;
      if (!Array.isArray(accounts)) throw new Error('Liste de comptes invalide.');
      // Null entries and ids that aren't safe integers drop out. An account without `isVisible`
      // stays; only an explicit false hides it.
      const usable = (accounts as (ZirivezAccount | null)[]).filter(
        (account): account is ZirivezAccount =>
          Number.isSafeInteger(account?.id) && account?.isVisible !== false,
      );
      // An empty list is a valid answer, not a failure: it shows advice and an unstable health,
      // but plans no retry.
      message.textContent = usable.length
        ? ''
        : 'Aucun compte actif visible. Vérifie le lien d’accès dans les réglages API de VevozudU.';
      show(usable);
      const health = usable.length ? 'stable' : 'unstable';
      state.providerHealth?.set('zirivez', health, `${usable.length} compte(s) reçu(s) de VevozudU.`);
    } catch (error) {
      if (request !== mine) return;
      state.providerHealth?.failed('zirivez', error);
      const status = errorStatus(error);
      message.textContent =
        status === 403
          ? 'Accès aux comptes refusé. Vérifie le lien d’accès dans les réglages API de VevozudU.'
          : 'Impossible de récupérer les comptes. Réessaie avec Actualiser.';
      if (status === 401) rejectSession(token);
      else if (status !== 403) retryLater();
    } finally {
      // Only the current load may clean up. One that was given up would otherwise abort its
      // successor and enable the button too early.
      if (request === mine) cancelAccounts();
    }
  }

  refresh.addEventListener('click', loadZirivezAccounts);
  picker.addEventListener('change', renderZirivezAccount);
  dialog.addEventListener('close', () => {
    // The event comes late: the dialog may be open again, with a load of its own.
    if (dialog.open) return;
    // Has to be asked before `cancelAccounts` clears `request`. Closing the dialog in the middle
    // of a load would otherwise leave a session without accounts and without a further try.
    if (request) retryLater();
    cancelAccounts();
  });

  return {
    loadZirivezAccounts,
    cancelAccounts,
    openAccounts(): void {
      if (dialog.open) return;
      const shown = $<HTMLSelectElement>('zirivez-chart-account')?.value;
      if (state.zirivezAccounts.some(({ id }) => String(id) === shown)) picker.value = shown!;
      dialog.showModal();
      void loadZirivezAccounts();
    },
    /** Forgets the accounts of a session that has ended. */
    clearAccounts(): void {
      // The load is cancelled before the dialog closes, so the late close event finds no request
      // and plans no retry for the ended session.
      cancelRetry();
      cancelAccounts();
      show([]);
      message.textContent = '';
      dialog.close();
    },
  };
}

/** The accounts of a window's session. */
export type ZirivezAccounts = ReturnType<typeof createZirivezAccounts>;
