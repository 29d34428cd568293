import type { VisualCue } from '../types';

/** Adds the reasons that the trader chose to what the chart shows anyway. */
export function mergeJournalReasonFocus(
  base: VisualCue | undefined,
  selected: VisualCue | undefined,
): VisualCue | undefined {
  if (!selected?.layers?.length) return base;
  const { title, unit, summary = [], layers } = selected;
  return {
    ...base,
    title,
    unit,
    manual: true,
    fitLevels: true,
    summary: [...summary, ...(base?.summary ?? [])],
    layers: [...(base?.layers ?? []), ...layers],
  };
}
