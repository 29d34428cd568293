/** Finds an element of a statistics dialog by the end of its id. Only the caller knows its kind. */
export type Parts = <Kind extends HTMLElement = HTMLElement>(name: string) => Kind;

/** The elements of either statistics dialog, in whichever window it stands. */
export function partsOf(dialog: HTMLDialogElement): Parts {
  const prefix = dialog.id.replace(/dialog$/, '');
  return <Kind extends HTMLElement>(name: string) => dialog.querySelector<Kind>(`#${prefix}${name}`)!;
}
