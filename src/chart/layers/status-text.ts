import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';

/** A line of text under the chart: worked out while a layer plans, written when the drawing is done. */
export interface StatusText {
  say(text: string): void;
  write(): void;
}

/** The status line with an id. It hides without a text, and so when something else stands in the chart's place. */
export function createStatus(id: string): StatusText {
  let text = '';
  return {
    say: value => void (text = value),
    write() {
      const line = $(id);
      if (line) {
        line.hidden = !text;
        paintText(line, text);
      }
      // Without a new plan the next drawing has nothing to say.
      text = '';
    },
  };
}
