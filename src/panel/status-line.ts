import type { StatusTone } from '../shell/status-tone';

/** How long a warning stays before the panel pass may write its own text over it. */
const warningHold = 6000;

/** The status line of the page: what a feature says at once, and what each pass says about the feed. */
export interface StatusLine {
  /** A message of a feature: it always shows. */
  say(message: string, tone?: StatusTone): void;
  /** The state of the feed, as the pass sees it: it lets a fresh warning be read first. `urgent` doesn't wait. */
  report(message: string, tone?: StatusTone, urgent?: boolean): void;
}

/** Writes to the element that shows the status. */
export function createStatusLine(line: HTMLElement, now: () => number = () => performance.now()): StatusLine {
  let heldUntil = 0;
  const write = (message: string, tone: StatusTone) => {
    if (line.textContent !== message) {
      line.textContent = message;
      // The line may be too short for it.
      line.title = message;
    }
    if (line.dataset.tone !== tone) line.dataset.tone = tone;
  };
  return {
    say(message, tone = '') {
      heldUntil = tone === 'warn' ? now() + warningHold : 0;
      write(message, tone);
    },
    report(message, tone = '', urgent = false) {
      if (urgent || now() >= heldUntil) write(message, tone);
    },
  };
}
