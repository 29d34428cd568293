/*
 * Collects the arguments of one unit into a single flat list for the journal. The builders read
 * the same row independently of each other; some return a list that is spread, others one choice
 * or undefined, and the gaps are filtered at the end. The two local helpers reshape a voice cue:
 * its picture is kept, its text becomes the speech, and the shown words come from the row.
 */
import { recentArgument } from '../analysis/recent-argument';
import { chartChoice } from '../analysis/visual-cues';
import { journalPercent } from '../formats';
import type { ChartChoice, JournalRow } from '../types';
import { perfectAverageChoices } from './average-choices';
import { candlestickChoices } from './candlestick-choices';
import { priceLevelChoices } from './level-choices';
import { regimeChoices } from './regime-choices';
import { candleSequenceCueForVoice, fibonacciCueForVoice } from './sequence-cues';
import { setupStatements } from './setup-statements';
import { stretchChoice } from './stretch-choice';
import {
  candleChoices,
  extremeChoices,
  patternChoices,
  technicalChoices,
  trendChoices,
  waveChoices,
} from './unit-choices';

/** Long sliding windows: their bars overlap, so a chart figure in them means nothing. */
const unitsWithoutFigures: readonly string[] = ['last-24h', 'last-48h', 'last-168h', 'last-month'];

function sequenceArgument(row: JournalRow): ChartChoice | undefined {
  const cue = candleSequenceCueForVoice(row);
  const { candleSequence: sequence, candlePressure } = row;
  if (!cue || !sequence) return undefined;
  const live = candlePressure
    ? ` · Lecture en continu incluse (${journalPercent(candlePressure.share)})`
    : '';
  // Only a strong sequence takes a side; a weaker one is still shown, with direction 0.
  const direction = sequence.strength === 'strong' ? sequence.direction : 0;
  const choice = chartChoice('candle-sequence', `${sequence.label}${live}`, cue.visual, direction);
  return { ...choice, speech: cue.text };
}

function fibonacciArgument(row: JournalRow): ChartChoice | undefined {
  const cue = fibonacciCueForVoice(row);
  if (!cue) return undefined;
  const { label, vote = 0 } = row.fibonacciContext ?? {};
  // The vote is reduced to its sign, so 0.4 becomes 1, and a missing vote counts as 0.
  return { ...chartChoice('fibonacci', label, cue.visual, Math.sign(vote)), speech: cue.text };
}

/** All arguments of a unit, in the order in which the journal shows them. */
export function journalArguments(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row) return [];
  // The order of the entries is the order on screen. A new builder needs keys that no other entry
  // uses, since the keys of the result must be unique.
  const choices = [
    sequenceArgument(row),
    fibonacciArgument(row),
    ...regimeChoices(row),
    ...waveChoices(row),
    ...candlestickChoices(row),
    ...perfectAverageChoices(row),
    ...technicalChoices(row),
    stretchChoice(row, row.stretchHigher),
    ...extremeChoices(row),
    recentArgument(row),
    ...candleChoices(row),
    ...trendChoices(row),
    ...priceLevelChoices(row),
    ...setupStatements(row),
    ...(unitsWithoutFigures.includes(row.key) ? [] : patternChoices(row)),
  ];
  // Removes the single builders that had nothing to say, without changing the order of the rest.
  return choices.filter(choice => choice !== undefined);
}
