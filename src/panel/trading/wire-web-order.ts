import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The protected confirmation of the panel that is embedded in a VevozudU page. */
export interface WebOrder {
  readonly unbuilt?: true;
}

/** Connects the confirmation of the embedded page. */
export function wireWebOrder(_panel: Panel, _trading: () => Trading): WebOrder {
  return {};
}
