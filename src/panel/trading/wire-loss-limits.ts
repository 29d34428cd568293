import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The loss limits that VevozudU itself sets. */
export interface LossLimits {
  readonly unbuilt?: true;
}

/** Connects the readings of VevozudU's loss limits to the panel. */
export function wireLossLimits(_panel: Panel, _trading: () => Trading): LossLimits {
  return {};
}
