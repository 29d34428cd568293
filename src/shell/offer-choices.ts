/** The text of a choice and its value. */
export type OfferedChoice = readonly [text: string, value: string];

/** Gives a list its choices; the chosen one stays while it is offered. An open list closes only when they have changed. */
export function offerChoices(list: HTMLSelectElement, choices: readonly OfferedChoice[]): void {
  const { value: chosen, options } = list;
  const isKept = ([text, value]: OfferedChoice, at: number) =>
    options[at].value === value && options[at].textContent === text;
  if (options.length === choices.length && choices.every(isKept)) return;
  list.replaceChildren(...choices.map(([text, value]) => new Option(text, value, false, value === chosen)));
}
