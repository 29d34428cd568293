/*
 * Lets the trader enter the day's MLL either as an account threshold or as the margin still left.
 * Opening fixes the account and the trading session, and saving or removing is refused once either
 * has changed. A margin needs a recent account value to be turned into a threshold, so the caller
 * must keep calling the returned function to refresh that value and the save button.
 */
import { globexBounds, sessionClock } from '../../market-time/time/clock';
import { replayBalanceUSD } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import type { ZirivezAccount } from '../types';
import type { BrokerView } from '../zirivez/types';
import { zirivezLiveTotals, zirivezOpenPnl } from './live-totals';
import { enteredThreshold } from './mll';
import type { Readings } from './readings';

/** The dialog in which the trader types the day's MLL. Gives what redraws its live account value. */
export function setupMllDialog(readings: Readings, view: () => BrokerView | undefined): () => void {
  const dialog = $<HTMLDialogElement>('zirivez-mll-dialog')!;
  const type = $<HTMLSelectElement>('zirivez-mll-input-type')!;
  const field = $<HTMLInputElement>('zirivez-mll-value')!;
  const message = $('zirivez-mll-message')!;
  // Set at each opening and not cleared on closing; ownView compares it with the current view and
  // session.
  let opened: { account: ZirivezAccount; session: number } | undefined;

  const isDistance = () => type.value === 'distance';

  /** The view, while it is that of the dialog's account and trading day. */
  function ownView(): BrokerView | undefined {
    const shown = view();
    // A session that turns over while the dialog is open makes the entry void, even on the same
    // account.
    if (!shown || opened?.session !== globexBounds(Date.now()).start) return undefined;
    return shown.account.id === opened.account.id && shown.account.name === opened.account.name
      ? shown
      : undefined;
  }

  function mllLiveAccountValue(): number | undefined {
    const own = ownView();
    // Uses freshEquity, which is absent when the balance, inventory or price is old, or during a
    // stale view.
    return zirivezLiveTotals(own, zirivezOpenPnl(own)).freshEquity;
  }

  function renderMllAccountValue(): void {
    if (!dialog.open) return;
    const value = isDistance() ? mllLiveAccountValue() : undefined;
    $('zirivez-mll-equity')!.textContent =
      value === undefined ? 'En attente d’une valeur du compte récente' : replayBalanceUSD(value);
    // A threshold can be saved without a live value; a margin cannot.
    $<HTMLButtonElement>('zirivez-mll-save')!.disabled = isDistance() && value === undefined;
  }

  function showMllInputType(): void {
    $('zirivez-mll-value-label')!.textContent = isDistance()
      ? 'Marge restante (USD)'
      : 'Seuil du compte (USD)';
    $('zirivez-mll-equity-field')!.hidden = !isDistance();
    message.textContent = '';
    renderMllAccountValue();
  }

  function open(): void {
    const account = view()?.account;
    if (!account) return;
    const session = globexBounds(Date.now()).start;
    opened = { account, session };
    $('zirivez-mll-account')!.textContent =
      `Compte · ${account.name} · Séance du ${sessionClock(session).date} à 18 h NY`;
    type.value = 'threshold';
    field.value = String(readings.currentZirivezRisk(account)?.enteredMll ?? '');
    // The dialog must be open before the next call, because renderMllAccountValue does nothing
    // while it is closed. That call is also needed because setting type.value from code fires no
    // change event.
    dialog.showModal();
    showMllInputType();
    field.focus();
  }

  /** Gives the reason when nothing was stored. */
  async function store(remove: boolean): Promise<string | undefined> {
    // Checked again at saving, as the account or session may have changed since the dialog opened.
    const own = ownView();
    if (!own || !opened) return 'Le compte ou la séance a changé. Rouvre le réglage.';
    const { id, name = '' } = own.account;
    // The value is read anew here, so a margin is reckoned from the account as it stands at
    // saving, not from the figure last drawn.
    const money = { accountValue: mllLiveAccountValue(), balance: own.stats?.balance ?? own.account.balance };
    const entered = remove
      ? undefined
      : enteredThreshold(isDistance() ? 'distance' : 'threshold', field.value, money);
    if (entered && 'error' in entered) return entered.error;
    try {
      // On removal entered is undefined, and undefined is what gets passed on in place of an
      // entry.
      await readings.saveEnteredMll(id, entered && { name, session: opened.session, value: entered.value });
      return undefined;
    } catch {
      return 'Impossible d’enregistrer le MLL.';
    }
  }

  async function updateEnteredMll(remove: boolean): Promise<void> {
    const error = await store(remove);
    message.textContent = error ?? '';
    // On an error the dialog stays open, with the typed value kept for another try.
    if (!error) dialog.close();
  }

  $('zirivez-enter-mll')!.addEventListener('click', open);
  type.addEventListener('change', showMllInputType);
  $('zirivez-mll-form')!.addEventListener('submit', event => {
    event.preventDefault();
    void updateEnteredMll(false);
  });
  $('zirivez-mll-remove')!.addEventListener('click', () => updateEnteredMll(true));
  // Handed out rather than run on a timer here; it costs nothing while the dialog is closed.
  return renderMllAccountValue;
}
