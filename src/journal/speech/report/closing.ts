/*
 * Settles the last sentence of the report. A decision is told only while the quoted price has come
 * to neither its stop nor its target; in any other case the text says to wait. Both answers go
 * through one local helper, so the picture sums up the same words that are spoken.
 */
import { visualCue } from '../../analysis/visual-cues';
import type { VoicePart } from '../../arguments/types';
import { spokenPrice } from '../../formats';
import type { VisualCue } from '../../types';
import { breachedLevel, reachedTarget } from '../spoken-setup';
import { snapshotQuote } from '../state';
import type { VoiceSnapshot } from '../types';
import { reportRow, sideWord } from './subject';
import { isImmediate } from './trade-call';

/** The last word of the report: the trade to take, or to wait. */
export function finalDecision(snapshot: VoiceSnapshot): VoicePart {
  const { pass, sessionOnly } = snapshot;
  const decision = sessionOnly ? undefined : pass.grades?.decision;
  const price = snapshotQuote(snapshot)?.price;
  // Without a decision this is undefined, which leads to waiting just as false does.
  const isOpen = decision && !breachedLevel(decision, price) && !reachedTarget(decision, price);
  // Overlays are spread last and can replace the summary. A session-only snapshot names no unit,
  // as its market data no longer holds.
  const part = (name: string, text: string, overlays: VisualCue = {}): VoicePart => ({
    text,
    visual: visualCue(sessionOnly ? undefined : reportRow(pass), `Décision finale · ${name}`, {
      summary: [text],
      ...overlays,
    }),
  });
  if (!isOpen) return part('Attendre', 'Décision finale. Attendre.');
  const { side, entry, target, stop, levels } = decision;
  const name = sideWord(side === 'buy' ? 1 : -1);
  // An immediate trade has no fixed entry price, so its entry is announced as indicative.
  const order = isImmediate(decision) ? 'au marché, entrée indicative à' : 'avec un ordre limite à';
  return part(
    name,
    `Décision finale. Prendre un ${name} ${order} ${spokenPrice(entry)}. Objectif TP à ${spokenPrice(target)}. Stop SL à ${spokenPrice(stop)}.`,
    { decision, protectionLevels: levels, fitLevels: true },
  );
}
