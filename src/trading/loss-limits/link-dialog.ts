/*
 * Links the chart's account to a dashboard address that the trader pastes, or removes that link.
 * Opening fixes the account that the dialog works on; link and unlink then run through one shared
 * step that shows an error or closes the dialog. Just the dashboard id taken from the address is
 * stored, and the address is built again from it when the dialog reopens.
 */
import { host } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { askFor } from '../../shell/net/permission';
import type { ZirivezAccount } from '../types';
import { dashboardAccountId, dashboardAddress, dashboardPermission } from './dashboard';
import type { Readings } from './readings';

/** The dialog that links the chart's account to its dashboard. */
export function setupLinkDialog(readings: Readings, account: () => ZirivezAccount | undefined): void {
  const dialog = $<HTMLDialogElement>('zirivez-dashboard-link-dialog')!;
  const field = $<HTMLInputElement>('zirivez-dashboard-link-url')!;
  const message = $('zirivez-dashboard-link-message')!;
  // The account as it was at opening, since the chart may switch to another one while the dialog
  // is up.
  let dashboardLinkAccount: ZirivezAccount | undefined;

  function open(): void {
    dashboardLinkAccount = account();
    if (!dashboardLinkAccount) return;
    $('zirivez-dashboard-link-account')!.textContent =
      `Compte dans Quorvantelis · ${dashboardLinkAccount.name}`;
    const linked = readings.dashboardId(dashboardLinkAccount);
    field.value = linked ? dashboardAddress(linked) : '';
    message.textContent = '';
    dialog.showModal();
  }

  async function link({ id, name = '' }: ZirivezAccount): Promise<string | undefined> {
    // Without this check, a link pasted for the account now on the chart would be stored under the
    // earlier one.
    if (account()?.id !== id) return 'Le compte a changé. Rouvre le réglage.';
    const dashboardId = dashboardAccountId(field.value);
    if (!dashboardId) return 'Colle le lien du tableau de bord Zirivez contenant accountId.';
    // Asked after the address has been accepted, so a wrong link brings up no permission request.
    if (!(await askFor(dashboardPermission(), 'refused')))
      return 'L’autorisation de lire le tableau de bord est nécessaire.';
    await readings.saveLink(id, { name, dashboardId });
    return undefined;
  }

  async function unlink({ id }: ZirivezAccount): Promise<undefined> {
    await readings.saveLink(id, undefined);
  }

  /** Closes the dialog, unless the change gives a reason or fails. */
  async function apply(change: typeof link): Promise<void> {
    if (!dashboardLinkAccount) return;
    // A rejected save becomes a message like any other, and the dialog stays open with the field
    // untouched.
    const error = await change(dashboardLinkAccount).catch(
      () => 'Impossible d’enregistrer le lien du tableau de bord.',
    );
    message.textContent = error ?? '';
    if (!error) dialog.close();
  }

  // Reading the dashboard goes through its open tabs, so a host without tabs has no use for a
  // link.
  $('zirivez-link-dashboard')!.hidden = !host().tabs;
  $('zirivez-link-dashboard')!.addEventListener('click', open);
  $('zirivez-dashboard-link-form')!.addEventListener('submit', event => {
    event.preventDefault();
    void apply(link);
  });
  $('zirivez-dashboard-unlink')!.addEventListener('click', () => apply(unlink));
}
