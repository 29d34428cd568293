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

/** Gives a list other choices, as label and value; the chosen one stays while it is offered. */
export function offer(list: HTMLSelectElement, choices: readonly (readonly [string, string])[]): void {
  const { value, options } = list;
  const isKept = ([label, key]: readonly [string, string], at: number) =>
    options[at].value === key && options[at].text === label;
  if (options.length === choices.length && choices.every(isKept)) return;
  list.replaceChildren(...choices.map(([label, key]) => new Option(label, key, false, key === value)));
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
