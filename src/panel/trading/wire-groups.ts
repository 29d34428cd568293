import type { Panel } from '../panel';
import type { Trading } from './trading';

/** Orders for all linked accounts at once. */
export interface Groups {
  readonly unbuilt?: true;
}

/** Connects the grouped orders to the panel. */
export function wireGroups(_panel: Panel, _trading: () => Trading): Groups {
  return {};
}
