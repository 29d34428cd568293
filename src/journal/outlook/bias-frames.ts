import { defaultBiasWeights } from '../analysis/bias-weights';
import type { BiasWeights } from '../types';

/** The units that count in a horizon, in the order of its weights. */
export function commentaryBiasFrames(
  horizon: string,
  { horizons }: Pick<BiasWeights, 'horizons'> = defaultBiasWeights,
): readonly string[] {
  const weights = horizons[horizon] ?? {};
  return Object.keys(weights).filter(key => weights[key] > 0);
}
