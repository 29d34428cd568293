import { paintAttribute, paintHidden, paintText } from '../shell/paint';

/** A line of the journal; one without a text isn't shown. */
export interface JournalLine {
  text: string;
  title?: string;
  tone?: string;
}

/** Writes a line; an empty one is hidden. */
export function paintLine(element: HTMLElement, { text, title = '', tone }: JournalLine): void {
  paintText(element, text);
  paintAttribute(element, 'title', title);
  if (tone !== undefined) paintAttribute(element, 'data-text-tone', tone);
  paintHidden(element, !text);
}
