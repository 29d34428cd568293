let orderBookDocument: Document | undefined;
const toolDocuments = new Set<Document>();
let reserve: ((id: string) => HTMLElement | null) | undefined;

/**
 * The element with this id, also when it was moved into a floating window. The main page's own element wins.
 * Only the caller knows the element's kind.
 */
export function $<Kind extends HTMLElement = HTMLElement>(id: string): Kind | null {
  let found = document.getElementById(id) ?? orderBookDocument?.getElementById(id);
  for (const tool of toolDocuments) found ??= tool.getElementById(id);
  found ??= reserve?.(id);
  return (found as Kind | null | undefined) ?? null;
}

/** The element lookup as factories take it. */
export type Lookup = typeof $;

/** Names what builds an element that no page has yet, or forgets it. */
export function setElementReserve(build?: (id: string) => HTMLElement | null): void {
  reserve = build;
}

/** Registers the floating order book window's document, or forgets it. */
export function setOrderBookDocument(page?: Document | null): void {
  orderBookDocument = page ?? undefined;
}

/** Adds or removes the document of a floating tool window. */
export function setToolDocument(page: Document, open: boolean): void {
  if (open) toolDocuments.add(page);
  else toolDocuments.delete(page);
}

/** Where a dialog is seen at once: the floating order book while it has the focus, else the main page. */
export function focusedDocument(): Document {
  return orderBookDocument?.hasFocus() ? orderBookDocument : document;
}
