import { conditionFamilies, conditionFamily } from './catalog';

type Choices = readonly (readonly [key: string, label: string])[];

/** Fills a select with condition types, grouped by family; with a family, only with its types. */
export function fillConditionOptions(select: HTMLSelectElement, choices: Choices, family = ''): void {
  const selected = select.value;
  const groups = conditionFamilies
    .filter(([id]) => !family || id === family)
    .map(([id, label]) => {
      const group = document.createElement('optgroup');
      group.label = label;
      group.append(
        ...choices.filter(([key]) => conditionFamily(key) === id).map(([key, name]) => new Option(name, key)),
      );
      return group;
    });
  select.replaceChildren(...groups.filter(group => group.children.length));
  if (choices.some(([key]) => key === selected && (!family || conditionFamily(key) === family)))
    select.value = selected;
}

/**
 * Lets a select of families narrow a select of condition types. When that changes the type, the type's own change event
 * tells so.
 */
export function setupConditionFamily(
  family: HTMLSelectElement,
  type: HTMLSelectElement,
  choices: Choices,
  onChange?: () => void,
): void {
  const offered = new Set(choices.map(([key]) => conditionFamily(key)));
  family.replaceChildren(
    new Option('Toutes les familles', ''),
    ...conditionFamilies.filter(([id]) => offered.has(id)).map(([id, label]) => new Option(label, id)),
  );
  fillConditionOptions(type, choices);
  family.addEventListener('change', () => {
    const before = type.value;
    fillConditionOptions(type, choices, family.value);
    if (type.value !== before) type.dispatchEvent(new Event('change', { bubbles: true }));
    onChange?.();
  });
}
