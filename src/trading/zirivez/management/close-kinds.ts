/**
 * Who asks for a close: the trader, on a close control or in any other way (by dragging a protection across the market,
 * for the whole contract or for a group); his strategy; or a level that this page watches.
 */
export type CloseKind = 'hand' | 'trader' | 'strategy' | 'local-level';

/** How a close goes about it. */
export interface CloseManner {
  /** How many cancellations leave together. */
  batch: number;
  /** The ms before each further read while cancelled orders still show. */
  delays: readonly number[];
  /** The same for what the lists still show once the close was accepted; without any, the reads of the view tell. */
  confirms?: readonly number[];
  /** The position may have grown since it was last seen. */
  mayGrow: boolean;
  /** The trader asks himself: his second request goes past whatever held up the first. */
  byTrader: boolean;
}

/** An exit that gives up on its cancellations leaves the position without its stops until its next attempt. */
const automaticDelays = [100, 200, 400, 800];

/** The manner of each kind of close. */
export const closeManners: Readonly<Record<CloseKind, CloseManner>> = {
  hand: { batch: 6, delays: [100, 200], mayGrow: false, byTrader: true },
  trader: { batch: 1, delays: automaticDelays, confirms: [], mayGrow: false, byTrader: true },
  // What still shows disarms it, and the lists may be late.
  strategy: {
    batch: 1,
    delays: automaticDelays,
    confirms: [200, 400, 800, 1600],
    mayGrow: true,
    byTrader: false,
  },
  'local-level': { batch: 1, delays: automaticDelays, confirms: [], mayGrow: true, byTrader: false },
};
