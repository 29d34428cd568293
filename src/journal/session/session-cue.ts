/*
 * Builds the cue for the journal session at a given time: its text, its title and the bands on the
 * chart. The main span and its overlays go through the same conversion and differ in colour.
 */
import type { SessionFocus } from '../types';
import { currentJournalSession } from './clock';
import type { JournalSessionContext, JournalSessionSpan, SessionCue } from './types';

const mainColor = '#85d6ff';
const overlayColor = '#ffd27b';

function focusOf(
  { label, from, to, start, end, asOf }: JournalSessionContext | JournalSessionSpan,
  color: string,
): SessionFocus | undefined {
  // A span without both ends can't be drawn as a band.
  if (start === undefined || end === undefined) return undefined;
  return { label: `${label} · ${from}–${to} NY`, start, end, asOf, color };
}

/** The time slice of the journal that is active now, with its band on the chart. */
export function sessionCue(now: number): SessionCue | undefined {
  const context = currentJournalSession(now);
  if (!context) return undefined;
  const { isTrading, label, overlays, text, signature } = context;
  const names = [label, ...overlays.map(overlay => overlay.label)].join(' + ');
  const focus = isTrading ? focusOf(context, mainColor) : undefined;
  // Outside trading the text remains, but there is no band. Overlays are drawn within the main
  // focus, so they vanish with it, and one without both ends is dropped by the flattening.
  return {
    signature,
    text,
    context,
    visual: {
      title: isTrading ? `Session · ${names}` : label,
      unit: 'Sessions · New York',
      summary: [text],
      sessionFocus: focus && {
        ...focus,
        overlays: overlays.flatMap(overlay => focusOf(overlay, overlayColor) ?? []),
      },
    },
  };
}
