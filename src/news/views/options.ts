/** The value and the label of a choice. */
export type Choice = readonly [value: string, label: string];

const filled = new WeakMap<HTMLSelectElement, string>();

const optionsOf = (choices: readonly Choice[]) => choices.map(([value, label]) => new Option(label, value));

/** Gives a list its choices, and a group of further ones. While they are unchanged, an open list stays open. */
export function fillChoices(
  select: HTMLSelectElement,
  choices: readonly Choice[],
  group?: { label: string; choices: readonly Choice[] },
): void {
  const text = JSON.stringify([choices, group]);
  if (filled.get(select) === text) return;
  filled.set(select, text);
  const { value } = select;
  select.replaceChildren(...optionsOf(choices));
  if (group?.choices.length) {
    const box = Object.assign(select.ownerDocument.createElement('optgroup'), { label: group.label });
    box.append(...optionsOf(group.choices));
    select.append(box);
  }
  select.value = value;
}
