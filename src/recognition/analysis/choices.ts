/** The trader's choices, as the selects hold them. */
export type AnalysisChoices = Record<'group' | 'limit' | 'confidence' | 'rolling' | 'measure', string>;

/** Key of the choices in the local area. */
export const choicesKey = 'marketModelAnalysisV1';

/** The choices of a newcomer. */
export const defaultChoices: AnalysisChoices = {
  group: '',
  limit: '250',
  confidence: '95',
  rolling: '20',
  measure: 'rmse',
};

const allowed = {
  limit: ['100', '250', '500', 'all'],
  confidence: ['80', '90', '95'],
  rolling: ['10', '20', '50'],
  measure: ['rmse', 'mse'],
};

/** The stored choices that are still offered. */
export function restoredChoices(stored: unknown): Partial<AnalysisChoices> {
  const saved = (stored ?? {}) as Record<string, unknown>;
  const offered = Object.entries(allowed).filter(([name, values]) => values.includes(String(saved[name])));
  return {
    ...(typeof saved.group === 'string' && { group: saved.group }),
    ...Object.fromEntries(offered.map(([name]) => [name, String(saved[name])])),
  };
}
