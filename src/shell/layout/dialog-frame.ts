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

/** What stands on the page for the dialogs that wait off it, by the root of their tree. */
const places = new Map<Node, ChildNode>();

/** Keeps a framed dialog, and those that are put beside it, off the page until one of them is first opened. */
export function waitOffPage(dialog: HTMLDialogElement, place: ChildNode): void {
  const wings = dialog.ownerDocument.createDocumentFragment();
  wings.append(dialog);
  places.set(wings, place);
}

/** An element of a dialog that waits off the page, also one that was added since. */
export function findOffPage(id: string): HTMLElement | null {
  for (const wings of places.keys()) {
    const found = (wings as DocumentFragment).getElementById(id);
    if (found) return found;
  }
  return null;
}

/** Brings a dialog that waits off the page to its place. */
function enterPage(dialog: HTMLDialogElement): void {
  const wings = dialog.getRootNode();
  places.get(wings)?.replaceWith(wings);
  places.delete(wings);
}

/** Shows a dialog and leaves the focus where it is, which `show` doesn't. */
export function showQuietly(dialog: HTMLDialogElement): void {
  enterPage(dialog);
  dialog.open = true;
}

function enterFirst(dialog: HTMLDialogElement): void {
  for (const way of ['show', 'showModal'] as const)
    dialog[way] = () => {
      enterPage(dialog);
      if (!dialog.open)
        dialog.toggleAttribute('data-over', Boolean(dialog.ownerDocument.querySelector(':modal')));
      HTMLDialogElement.prototype[way].call(dialog);
    };
}

/** Gives a dialog the manners of all others. */
export function frameDialog(dialog: HTMLDialogElement): void {
  enterFirst(dialog);
  focusTitleFirst(dialog);
  keepFocus(dialog);
}

/** Gives all dialogs of the page the same manners. */
export function frameDialogs(page: Document): void {
  for (const dialog of page.querySelectorAll('dialog')) frameDialog(dialog);
}
