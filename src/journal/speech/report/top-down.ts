/*
 * Describes which way a unit leans, from its bias, swings and regression, as one entry of a
 * top-down reading. A unit with a rolling window first gets the window's hours, coverage and price
 * move. slopeWord is shared with the technical sections, so both reports name a slope alike.
 */
import { counted } from '../../../shell/french';
import { visualCue } from '../../analysis/visual-cues';
import { spokenMove } from '../../arguments/spoken-forms';
import type { VoicePart } from '../../arguments/types';
import { spokenNewsTime, spokenPrice } from '../../formats';
import type { JournalRow } from '../../types';
import { frameName, spokenFrame } from '../../units';
import { joinSentences } from './subject';

/**
 * In minutes, like expectedMinutes, with which it is compared.
 */
const wholeWindow = 240;
/**
 * Indexed by the sign of the direction plus 1, so the order matters.
 */
const biasWords = ['baissier', 'neutre', 'haussier'] as const;

/** Which way a regression line goes. */
export const slopeWord = (slope: number): string =>
  slope > 0 ? 'ascendante' : slope < 0 ? 'descendante' : 'horizontale';

/** What the window of the last four hours covers and how far the price went in it; nothing for another unit. */
export function rollingFourHourVoiceDescription({
  rollingWindow,
  averageSource,
}: Pick<JournalRow, 'rollingWindow' | 'averageSource'>): string | undefined {
  if (!rollingWindow) return undefined;
  const bar = averageSource?.current;
  // This sentence counts as content, so a unit waiting for data is still announced.
  if (!bar) return 'Données récentes en attente pour cette fenêtre.';
  const { start, end, partial, observedMinutes, expectedMinutes } = rollingWindow;
  let coverage: string | undefined;
  // Missing data takes precedence over a short session. A full record of 180 expected minutes is
  // reported as 180 minutes of open market; at 240 nothing is added.
  if (partial) coverage = `Données partielles, ${counted(observedMinutes, 'minute clôturée disponible')}.`;
  else if (expectedMinutes < wholeWindow)
    coverage = `Marché ouvert ${counted(expectedMinutes, 'minute')} dans cette fenêtre.`;
  return joinSentences([
    `De ${spokenNewsTime(start)} à ${spokenNewsTime(end)}, heure de New York.`,
    coverage,
    `Variation observée ${spokenMove(bar.c - bar.o, bar.o, true)}.`,
  ]);
}

/** Tells which way a unit leans and why; nothing where it can't be read. */
export function topDownForVoice(
  row: JournalRow,
  frameOrder: number,
  concise: boolean,
): VoicePart | undefined {
  const { key, label, direction, structure, regression, averageSource } = row;
  const title = key === '1d' ? 'Daily · 1 jour' : label || frameName(key);
  const pivots = [structure?.high, structure?.low].flatMap(pivot =>
    pivot && Number.isFinite(pivot.price) ? [pivot] : [],
  );
  const pivotNames = pivots.map(({ label, price }) => `${label} à ${spokenPrice(price)}`);
  const rolling = rollingFourHourVoiceDescription(row);
  // Concise speech leaves the pivots out, though the picture below still receives them.
  const content = joinSentences([
    rolling,
    Number.isFinite(direction) && `Biais ${biasWords[Math.sign(direction!) + 1]}.`,
    !concise && pivots.length > 0 && `Structure ${pivotNames.join(', ')}.`,
    Number.isFinite(regression?.slope) && `Régression ${slopeWord(regression!.slope)}.`,
  ]);
  if (!content) return undefined;
  // The title's separator becomes a pause: "Daily · 1 jour" is passed on as "Daily. 1 jour".
  const text = `${spokenFrame(title.replaceAll(' · ', '. '))}. ${content}`;
  return {
    text,
    frameOrder,
    visual: visualCue(row, title, {
      pivots,
      summary: [text],
      candle: rolling ? averageSource?.current : undefined,
    }),
  };
}
