import { calendarDay as day } from '../../../market-time/time/clock';
import { plural } from '../../../shell/french';
import { audioNumber } from '../../formats';
import type { JournalPass, PassMarket } from '../../pass/record';
import type { JournalRow } from '../../types';
import { frameDuration } from '../../unit-window';
import { journalTopDownFrames, studyUnit } from '../../units';

/** The unit that the report describes: the one behind the bias, as the chart shows it. */
export function reportRow({ units, bias }: JournalPass): JournalRow {
  return units.chartRow(studyUnit(bias));
}

/** The units from the longest to the shortest, with the one that the report describes. */
export function topDownRows({ market, units, bias }: JournalPass): readonly JournalRow[] {
  if (!market.live) return [];
  const lengthOf = (key: string) => frameDuration(key) ?? Infinity;
  const own = studyUnit(bias);
  const keys = new Set(lengthOf(own) < day ? [...journalTopDownFrames, own] : journalTopDownFrames);
  return [...keys].sort((a, b) => lengthOf(b) - lengthOf(a)).map(units.chartRow);
}

/** An amount of the instrument with its unit: "2 contrats", "1 action". */
export function spokenQuantity(
  { equity }: Pick<PassMarket, 'equity'>,
  quantity: number,
  format: (value: number) => string = audioNumber,
): string {
  return `${format(quantity)} ${equity ? 'action' : 'contrat'}${plural(quantity)}`;
}

/** "Long" or "Short". */
export const sideWord = (side: number): string => (side > 0 ? 'Long' : 'Short');

/** Sentences in one text; those that are missing are left out. */
export function joinSentences(sentences: readonly (string | false | undefined)[]): string {
  return sentences.filter(Boolean).join(' ');
}
