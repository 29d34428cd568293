/** Opens the tab or the menu that holds this element. */
export function reveal(element: Element): void {
  element.dispatchEvent(new Event('reveal', { bubbles: true }));
}

/** Gives a control the focus, or the title of the closed menu in which it stands. */
export function focusControl(control: HTMLElement): void {
  const menu = control.closest('.menu:not([open])');
  const title = menu?.querySelector('summary') ?? control;
  const folded = title.closest('#chart-tools')?.previousElementSibling as HTMLElement | undefined;
  (title.checkVisibility() ? title : (folded ?? title)).focus({ preventScroll: true });
}
