import { candlestickChoice } from '../analysis/visual-cues';
import type { ChartChoice, JournalRow } from '../types';

/** The strongest confirmed candlestick pattern of a unit, and one of its last candle that waits or gives context. */
export function candlestickChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row) return [];
  const { candlestickSignals = [], candlesticks = [], biasVotes, averageSource } = row;
  const [strongest] = candlestickSignals;
  const lastTime = averageSource?.closed.at(-1)?.time;
  const other = candlesticks.find(
    ({ invalid, last, confirmedAt, category }) =>
      !invalid && last.time === lastTime && (confirmedAt === undefined || category === 'context'),
  );
  const choices: ChartChoice[] = [];
  if (strongest) choices.push(candlestickChoice(row, strongest, biasVotes?.candlestick));
  if (other) choices.push(candlestickChoice(row, other));
  return choices;
}
