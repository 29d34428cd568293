const told = new WeakMap<EventTarget, File>();

/**
 * Lets every file field of a page take the same file again, with its new content: the browser calls that a cancel, and
 * would tell nobody. A file window that was closed without a choice leaves the very same record in the field.
 */
export function followFileFields(page: Document): void {
  const follow = (event: Event) => {
    const field = event.target;
    if (!(field instanceof HTMLInputElement && field.files?.length)) return;
    const [file] = field.files;
    const isNew = told.get(field) !== file;
    told.set(field, file);
    if (event.type === 'cancel' && isNew) field.dispatchEvent(new Event('change', { bubbles: true }));
  };
  for (const type of ['change', 'cancel']) page.addEventListener(type, follow, { capture: true });
}
