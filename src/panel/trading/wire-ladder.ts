import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The depth ladder with its tape and tickets. */
export interface Ladder {
  drawLadder(): void;
  recenterLadder(): void;
  isLadderOpen(): boolean;
  /** Moves the docked ladder into the surface that fills the screen, or back without one. */
  mountOrderBook(surface?: HTMLElement): void;
}

/** Connects the ladder to the panel. */
export function wireLadder(_panel: Panel, _trading: () => Trading): Ladder {
  return { drawLadder() {}, recenterLadder() {}, isLadderOpen: () => false, mountOrderBook() {} };
}
