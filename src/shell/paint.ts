type Value = number | null | undefined;

/** Writes an element's text and classes, each only where it changed: a pass without news writes nothing. */
export function paint(node: Element, text: string, classes = ''): void {
  paintText(node, text);
  if (node.className !== classes) node.className = classes;
}

/** Writes an element's text only when it changed. */
export function paintText(node: Element, text: string): void {
  if (node.textContent === text) return;
  // A new text in the old node costs a fraction of a new node.
  const { firstChild, lastChild } = node;
  if (firstChild instanceof Text && firstChild === lastChild) firstChild.data = text;
  else node.textContent = text;
}

/** Writes an attribute only when it changed. */
export function paintAttribute(node: Element, name: string, value: string): void {
  if (node.getAttribute(name) !== value) node.setAttribute(name, value);
}

/** Hides or shows an element, only where that changes something. */
export function paintHidden(node: HTMLElement, hidden: boolean): void {
  if (node.hidden !== hidden) node.hidden = hidden;
}

/** Disables or enables a control, only where that changes something. */
export function paintDisabled(control: { disabled: boolean }, disabled: boolean): void {
  if (control.disabled !== disabled) control.disabled = disabled;
}

/** The text class of a value above or below zero. */
export function color(value: Value): '' | 'positive' | 'negative' {
  return value! > 0 ? 'positive' : value! < 0 ? 'negative' : '';
}

/** The background class of a value above or below zero. */
export function background(value: Value): '' | 'bg-positive' | 'bg-negative' {
  return value! > 0 ? 'bg-positive' : value! < 0 ? 'bg-negative' : '';
}
