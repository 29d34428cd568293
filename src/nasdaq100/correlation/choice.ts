import { comparisonPresets } from './comparison-contracts';

/** How many contracts can be compared at once. */
export const mostCompared = 5;

/** What the trader compares; a change makes a new record. */
export interface CorrelationChoice {
  readonly enabled: boolean;
  /** Labels in the order in which they were chosen. */
  readonly selected: readonly string[];
}

/** The choice as it is stored; since version 2 the micro contracts stand first. */
export const choiceRecord = (choice: CorrelationChoice) => ({ ...choice, microsVersion: 2 });

/** Makes sense of whatever is stored. */
export function storedChoice(stored: unknown): CorrelationChoice {
  const { enabled, selected, microsVersion } = (stored ?? {}) as Record<string, unknown>;
  const labels = Array.isArray(selected)
    ? selected.filter((label): label is string => typeof label === 'string')
    : undefined;
  const isOld = !(Number(microsVersion) >= 2);
  return {
    enabled: enabled === true,
    selected: labels
      ? [...new Set(isOld ? [...comparisonPresets, ...labels] : labels)].slice(0, mostCompared)
      : comparisonPresets,
  };
}

/** The choice with one contract more or less; a sixth one isn't taken. */
export function withLabel({ enabled, selected }: CorrelationChoice, label: string, on: boolean) {
  const others = selected.filter(each => each !== label);
  return { enabled, selected: on ? [...others, label].slice(0, mostCompared) : others };
}

const colors = ['#628fff', '#54e2ed', '#ffae62', '#c39bff', '#a5e373'];

/** The colour of each chosen contract: the usual ones keep theirs, whatever else is chosen. */
export function colorBySelection(selected: readonly string[]): ReadonlyMap<string, string> {
  const own = (label: string) => colors[comparisonPresets.indexOf(label)];
  const taken = selected.map(own);
  const free = colors.filter(color => !taken.includes(color));
  return new Map(selected.map((label, index) => [label, taken[index] ?? free.shift()!]));
}
