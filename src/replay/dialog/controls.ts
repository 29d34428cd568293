import { $ } from '../../shell/lookup';

/** Shows or hides a control together with its label. */
export function showField(control: HTMLElement, shown: boolean): void {
  (control.closest('label') ?? control).hidden = !shown;
}

/** Writes a line that takes no room while it is empty. */
export function showLine(id: string, text: string): void {
  const line = $(id)!;
  line.textContent = text;
  line.hidden = !text;
}

/** Disables some choices of a list; when the chosen one is among them, `fallback` takes its place. */
export function limitChoices(
  list: HTMLSelectElement,
  isRefused: (value: string) => boolean,
  fallback: string,
): void {
  for (const option of list.options) option.disabled = isRefused(option.value);
  if (isRefused(list.value)) list.value = fallback;
}
