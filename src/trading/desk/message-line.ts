import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { ActionResult } from '../action-result';

/** What a line says about the last operation. */
export interface Message {
  text: string;
  tone?: 'warn';
}

/** A result in words: everything but an acceptance is a warning. */
export function resultMessage({ outcome, text, timing }: ActionResult): Message {
  if (outcome !== 'accepted') return { text, tone: 'warn' };
  return { text: timing ? `${text} · ${timing}` : text };
}

/** Writes a message line. */
export function paintMessage(line: HTMLElement | null, { text, tone }: Message, hidden = !text): void {
  if (!line) return;
  paintText(line, text);
  paintAttribute(line, 'data-tone', tone ?? '');
  paintHidden(line, hidden);
}
