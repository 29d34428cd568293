declare module '../panel' {
  interface Panel {
    replay?: Replay;
  }
}

/** What the replay gives to the other features of a window. */
export interface Replay {
  /** Moves the replay one bar of this unit back (-1) or forward (1). */
  moveReplayByBar(direction: -1 | 1, unitKey: string): void;
}
