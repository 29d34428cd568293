import type { ReplayData } from '../../replay/data/types';
import type { ReplayObserver, ReplayState, SavedReplay } from '../../replay/types';

declare module '../panel' {
  interface Panel {
    replay?: Replay;
  }
}

/** What the replay gives to the other features of a window. */
export interface Replay {
  /** The replay on screen. */
  state(): ReplayState | undefined;
  observe(observer: ReplayObserver): void;

  /** Asks the trader when a live position would go unwatched; what he has agreed to is not asked twice. */
  mayStart(): Promise<boolean>;
  /** Shows loaded data at their start, paused, in this unit. */
  play(data: ReplayData, frameKey: string): void;
  pause(): void;
  /** Hears when the panel goes back to the live market, also when no replay was shown. */
  onLeave(listener: () => void): void;
  /** Moves the replay one bar of this unit back (-1) or forward (1). */
  moveReplayByBar(direction: -1 | 1, unitKey: string): void;
  /** The ladder has moved into its own window, or back: its frames drive the clock. */
  syncAnimationWindow(): void;

  status(): { data: ReplayData; clock: number; playing: boolean; limit: number } | undefined;
  /** The chart's unit. */
  getFrame(): string;
  /** What `switchTo` needs to go on with the shown instrument later. */
  getReplayState(): SavedReplay | undefined;
  /** Why the instrument can't be changed now. */
  canSwitchInstrument(): string | undefined;
  /** Shows another instrument at the same clock. */
  switchTo(data: ReplayData, previousState?: SavedReplay): void;
}
