import { isWholeBar } from '../../market-time/candles/bars';
import type { ConsensusTimeframe } from '../outlook/types';
import { hasSoundPrices, isKnownBy } from '../readings/observed-bar';
import type { JournalRow } from '../types';
import { candleFrameWindow } from '../unit-window';

/** Bars that the regression of a unit is drawn through. */
const regressionBars = 20;

/** What the units of the consensus say of trend and momentum while the bars of a trade are missing. */
export interface TechnicalGradeEvidence {
  /** Names of the units that count. */
  labels: readonly string[];
  trendDirection: number;
  momentumDirection: number;
}

/** Whether a unit's last bars are all there, sound and recent. */
function isCurrent({ key, averageSource, partial, bar }: JournalRow, now: number): boolean {
  const bars = averageSource?.closed.slice(-regressionBars) ?? [];
  if (partial || bar?.partial || bar?.incomplete || bars.length < regressionBars) return false;
  const { endFor, intervalMs } = candleFrameWindow(key, bars);
  const lastEnd = endFor(bars[regressionBars - 1]);
  if (!(lastEnd <= now && now - lastEnd < 2 * intervalMs)) return false;
  return bars.every(each => {
    const end = endFor(each);
    return each.time < end && end <= now && isWholeBar(each) && hasSoundPrices(each) && isKnownBy(each, end);
  });
}

/** Reads trend and momentum from the units whose bars can be trusted now; nothing without any. */
export function journalTechnicalGradeEvidence(
  timeframes: readonly Pick<ConsensusTimeframe, 'key' | 'label'>[],
  readRow: (key: string) => JournalRow,
  now: number,
): TechnicalGradeEvidence | undefined {
  const units = timeframes.flatMap(({ key, label }) => {
    const row = readRow(key);
    const { direction, biasVotes } = row;
    const regression = biasVotes?.regression;
    const counts = direction !== undefined && regression !== undefined && isCurrent(row, now);
    return counts ? [{ label, direction, momentum: Math.sign(regression) }] : [];
  });
  if (!units.length) return undefined;
  return {
    labels: units.map(({ label }) => label),
    trendDirection: Math.sign(units.reduce((sum, { direction }) => sum + direction, 0)),
    momentumDirection: Math.sign(units.reduce((sum, { momentum }) => sum + momentum, 0)),
  };
}
