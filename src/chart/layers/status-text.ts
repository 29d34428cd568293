import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';

/** Writes a line of text under the chart; without a text the line hides. */
export function writeStatus(id: string, text: string): void {
  const line = $(id);
  if (!line) return;
  line.hidden = !text;
  paintText(line, text);
}
