/** One unit offered by a select. */
export interface TimeframeChoice {
  key: string;
  label: string;
  /** What the select holds when the unit is chosen; its key without one. */
  value?: string;
  rolling?: boolean;
  /** Title of the group in which it stands, when not the one of its kind. */
  group?: string;
}

function groupOf({ key, rolling, group }: TimeframeChoice): string {
  if (group) return group;
  if (key.includes('tick') || key.includes('100t')) return 'Ticks';
  if (rolling || key.startsWith('last-')) return 'Périodes continues';
  if (/^\d+s$/.test(key)) return 'Secondes';
  if (/^\d+m$/.test(key)) return 'Minutes';
  if (/^\d+h$/.test(key)) return 'Heures';
  return 'Jours, semaines et mois';
}

/**
 * Fills a select with units, grouped by kind. `emptyLabel` adds a first choice of no unit. What was selected stays so
 * while it is still offered.
 */
export function fillTimeframeOptions(
  select: HTMLSelectElement,
  choices: readonly TimeframeChoice[],
  emptyLabel?: string,
): void {
  const selected = select.value;
  const groups = new Map<string, HTMLOptGroupElement>();
  for (const choice of choices) {
    const title = groupOf(choice);
    let group = groups.get(title);
    if (!group) {
      group = document.createElement('optgroup');
      group.label = title;
      groups.set(title, group);
    }
    group.append(new Option(choice.label, choice.value ?? choice.key));
  }
  select.replaceChildren(
    ...(emptyLabel === undefined ? [] : [new Option(emptyLabel, '')]),
    ...groups.values(),
  );
  if ([...select.options].some(({ value }) => value === selected)) select.value = selected;
}
