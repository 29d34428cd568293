import type { ChartChoice, JournalRow } from '../types';
import { frameName, spokenFrame } from '../units';

/** Builds the arguments of one kind from the reading of a unit. */
type ReadChoices<Choice> = (row: JournalRow) => readonly Choice[];

/** The unit of a row as it is spoken. */
export function realtimeUnit({ key, label }: Pick<JournalRow, 'key' | 'label'>): string {
  return spokenFrame(label || frameName(key));
}

/** The latest failed swing of all units, with its spoken sentence for text. */
export function swingFailureCueForVoice(
  rows: readonly JournalRow[],
  readFailures: ReadChoices<ChartChoice>,
): ChartChoice | undefined {
  const [latest] = rows
    .flatMap(row => readFailures(row).map(choice => ({ choice, row })))
    .sort((a, b) => (b.choice.time ?? 0) - (a.choice.time ?? 0));
  if (!latest) return undefined;
  const { choice, row } = latest;
  return { ...choice, text: `Sur ${realtimeUnit(row)}. ${choice.speech}` };
}

/** An argument about an order block that the price has come back to. */
export type OrderBlockStatement = ChartChoice & { reactionState?: string };

/** The latest reaction at an order block of all units, a confirmed one first, with its spoken sentence for text. */
export function orderBlockCueForVoice(
  rows: readonly JournalRow[],
  readReactions: ReadChoices<OrderBlockStatement>,
): OrderBlockStatement | undefined {
  const isConfirmed = ({ reactionState }: OrderBlockStatement) => Number(reactionState === 'confirmed');
  const [latest] = rows
    .flatMap(readReactions)
    .sort((a, b) => (b.time ?? 0) - (a.time ?? 0) || isConfirmed(b) - isConfirmed(a));
  return latest && { ...latest, text: latest.speech };
}
