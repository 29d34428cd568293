/** A window as far as it gives display frames. */
export type FrameSource = Pick<Window, 'requestAnimationFrame' | 'cancelAnimationFrame'>;

/**
 * A longer wait between two frames is no time that the trader has watched: the page was covered, or the device slept.
 */
const longestGap = 2000;

/** Asks for one display frame at a time and tells how many ms have been shown since the last. */
export function createFrameClock(source: () => FrameSource, onFrame: (elapsed: number) => void) {
  let pending: { from: FrameSource; id: number } | undefined;
  let previousFrame: number | undefined;

  function animate(time: number): void {
    const gap = time - (previousFrame ?? time);
    pending = undefined;
    previousFrame = time;
    onFrame(gap > longestGap ? 0 : gap);
  }

  function request(): void {
    if (pending) return;
    const from = source();
    pending = { from, id: from.requestAnimationFrame(animate) };
  }

  /** The next frame counts from itself. */
  function stop(): void {
    pending?.from.cancelAnimationFrame(pending.id);
    pending = previousFrame = undefined;
  }

  return {
    request,
    stop,
    /** Moves a pending request to the window that gives the frames now. */
    followWindow(): void {
      if (!pending || pending.from === source()) return;
      stop();
      request();
    },
  };
}
