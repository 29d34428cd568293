/** The names of the scenarios, in the order in which they are shown. */
export const recognitionLabels = {
  continuation: 'Continuation',
  correction: 'Correction',
  reversal: 'Retournement',
  neutral: 'Neutre / indéterminé',
} as const;

/** The scenarios that lead somewhere. */
export const directionalKeys = ['continuation', 'correction', 'reversal'] as const;

/** Fewest analogs of which frequencies are told. */
export const fewestAnalogs = 30;

/** Fewest analogs of a scenario that give it a target. */
export const fewestTargetCases = 5;

/** Marks frequencies that were weighted with the journal's bias. */
export const reweightingMethod = 'bounded-directional-reweighting';

const labels: Partial<Record<string, string>> = recognitionLabels;
const signs: Partial<Record<string, number>> = { continuation: 1, correction: -1, reversal: -1 };
const tags: Partial<Record<string, string>> = {
  continuation: 'Cont.',
  correction: 'Corr.',
  reversal: 'Ret.',
  neutral: 'Neutre',
  other: 'Autres',
};

/** Where the price goes in a scenario, in a trend of this direction. */
export function scenarioDirection(key: string, reference: number | undefined): -1 | 0 | 1 {
  const side = (signs[key] ?? 0) * (reference ?? 0);
  return side === 1 || side === -1 ? side : 0;
}

/** The name of a scenario with the way that it goes. */
export function directionalScenarioLabel(key: string, direction: number): string {
  const label = labels[key] ?? key;
  if (!direction || !signs[key]) return label;
  const [rising, falling] = key === 'reversal' ? ['haussier', 'baissier'] : ['haussière', 'baissière'];
  return `${label} ${direction > 0 ? rising : falling}`;
}

/** A text with the arrow of a direction, if there is one. */
export const withArrow = (text: string, direction: number): string =>
  direction ? `${text} ${direction > 0 ? '↑' : '↓'}` : text;

/** The short name of a scenario's target on the price axis. */
export function recognitionTargetTag(key: string, direction: number): string | undefined {
  const tag = tags[key];
  return tag && withArrow(tag, direction);
}

/** Whether a value can be a share of cases. */
export const isShare = (value: number | undefined): value is number =>
  value !== undefined && value >= 0 && value <= 1;

/** Whether shares cover all cases. */
export function areSharesComplete(shares: readonly (number | undefined)[]): boolean {
  return shares.every(isShare) && Math.abs(shares.reduce((sum, share) => sum + share, 0) - 1) <= 1e-5;
}

/** Whether a forecast of the chart recognition comes before the journal's own projection. */
export function isPrimaryRecognition(forecast?: {
  illustrative?: boolean;
  sampleSize?: number;
  direction?: number;
  jointContext?: { method?: string };
}): boolean {
  const { illustrative, sampleSize = 0, direction = 0, jointContext } = forecast ?? {};
  const isCounted = !illustrative && sampleSize >= fewestAnalogs && Math.abs(direction) === 1;
  return isCounted && jointContext?.method === reweightingMethod;
}
