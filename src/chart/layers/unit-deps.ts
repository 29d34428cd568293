import { studyPulse } from '../series/viewed-time';
import type { ChartInput } from '../types';

/**
 * What a study of closed candles depends on, for `input.memo`: the candles on screen and the series of all units that
 * show one of the overlays. The pulse lets in the candles that have ended since.
 */
export function unitDeps(input: ChartInput, kinds: readonly string[]): unknown[] {
  const { bars, unitKey, source, series, overlays } = input;
  const deps: unknown[] = [studyPulse(input), unitKey, bars.length, bars[0]?.time, bars.at(-1)?.time];
  for (const [key, chosen] of Object.entries(overlays)) {
    if (!kinds.some(kind => chosen.includes(kind))) continue;
    const { closed, chartArchive, revision } = (key === unitKey ? source : series.get(key)) ?? {};
    deps.push(key, chosen.join(), closed, closed?.length, chartArchive, revision);
  }
  return deps;
}
