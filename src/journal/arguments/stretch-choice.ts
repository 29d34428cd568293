/*
 * Builds one chart choice from the stretch reading of a row: a text line, a marked candle with up
 * to two price lines and a spoken sentence. Too few samples give a progress count instead, and a
 * row without a reading or a state gives nothing. The longer unit adds its bias to the words, not
 * to the picture.
 */
import { chartChoice, visualCue } from '../analysis/visual-cues';
import { ratioFormat, signed } from '../formats';
import { stretchSample } from '../readings/stretch';
import type { ChartChoice, CueLine, JournalRow } from '../types';
import { spokenFrame } from '../units';

const stateNames = {
  confirmed: 'Survente confirmée',
  exit: 'Sortie de survente',
  active: 'Survente en cours',
  extreme: 'Écart baissier extrême',
} as const;

/** How far below its average a unit has run, with the bias of the next longer unit where that one falls, too. */
export function stretchChoice(row: JournalRow | undefined, higher?: JournalRow): ChartChoice | undefined {
  if (!row?.stretch) return undefined;
  const { samples, state, score, points, threshold, rsi, sma, thresholdPrice, bar } = row.stretch;
  // Tested before the state, so a short history shows its progress even when no state is set.
  if (samples < stretchSample)
    return chartChoice('stretch', `Survente SMA 20 · historique ${samples}/${stretchSample}`);
  if (!state) return undefined;
  const label = stateNames[state];
  const strength = `RSI ${ratioFormat(rsi)}`;
  // Empty unless the longer unit points down; both the text and the speech skip an empty one.
  const context = higher?.direction === -1 ? `biais ${higher.label} baissier` : '';
  const parts = [
    label,
    `${signed(points)} pts vs SMA 20`,
    `${signed(score)} ATR`,
    `seuil ${signed(threshold)} ATR`,
    strength,
  ];
  if (context) parts.push(context);
  const lines: CueLine[] = [];
  if (sma !== undefined) lines.push({ price: sma, label: 'SMA 20', color: '#ffd776' });
  if (thresholdPrice !== undefined)
    lines.push({ price: thresholdPrice, label: 'Seuil de survente (P5)', color: '#ff9eab' });
  const title = `${label} · ${signed(score)} ATR · ${strength}`;
  const visual = visualCue(row, title, { candle: bar, lines });
  return {
    ...chartChoice('stretch', parts.join(' · '), visual, state === 'exit' ? 0 : -1),
    speech: `${label} sur ${spokenFrame(row.label)}. Écart ${signed(score)} ATR. ${strength}${context && `. ${context}`}.`,
  };
}
