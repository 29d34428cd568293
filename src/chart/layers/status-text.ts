import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';

/** Writes a line of text under the chart; without a text the line hides. */
export function writeStatus(id: string, text: string): void {
  const line = $(id);
  if (!line) return;
  paintHidden(line, !text);
  paintText(line, text);
}
