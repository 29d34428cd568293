import { $ } from '../shell/lookup';

/** Gathers the buttons of the account providers in one dialog behind the button "Comptes". */
export function setupAccountsMenu(): void {
  const opener = $('open-accounts-menu')!;
  const dialog = $<HTMLDialogElement>('accounts-menu-dialog')!;
  const group = $('accounts-menu-buttons')!;
  const vevozudu = $('open-zirivez-accounts');
  const leave = $('disconnect');
  // On the phone these two stay where they are.
  if (vevozudu) group.prepend(vevozudu);
  if (leave) dialog.append(leave);
  opener.hidden = false;
  opener.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    group.querySelector<HTMLButtonElement>('button:not([hidden], :disabled)')?.focus();
  });
  // Before the button opens its own dialog: two at once would lie on top of each other.
  group.addEventListener(
    'click',
    ({ target }) => {
      if ((target as Element).closest('[aria-controls]')) dialog.close();
    },
    { capture: true },
  );
}
