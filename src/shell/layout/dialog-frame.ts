/** Lets a dialog begin at its title, unless it names a first field: Enter then presses nothing by chance. */
export function focusTitleFirst(dialog: HTMLDialogElement): void {
  const title = dialog.querySelector<HTMLElement>('h2');
  if (!title || dialog.querySelector('[autofocus]')) return;
  title.tabIndex = -1;
  title.autofocus = true;
}

/** A control that is disabled or hidden while it has the focus drops it: the dialog's title takes it over. */
function keepFocus(dialog: HTMLDialogElement): void {
  const page = () => dialog.ownerDocument;
  dialog.addEventListener('focusout', ({ relatedTarget }) => {
    if (relatedTarget) return;
    setTimeout(() => {
      if (!dialog.open || page().activeElement !== page().body) return;
      const title = dialog.querySelector<HTMLElement>('h2');
      if (!title || !dialog.matches(':modal')) return;
      title.tabIndex = -1;
      title.focus({ preventScroll: true });
    });
  });
}

/** Gives a dialog the manners of all others. */
export function frameDialog(dialog: HTMLDialogElement): void {
  focusTitleFirst(dialog);
  keepFocus(dialog);
}

/** Gives all dialogs of the page the same manners. */
export function frameDialogs(page: Document): void {
  for (const dialog of page.querySelectorAll('dialog')) frameDialog(dialog);
}
