import type { JournalRow } from '../types';
import type { RiskSignal } from './types';

/** What a unit warns of: failed extremes and a short reversal, then a move that ran too far or tires. */
export function journalRiskSignals(row: JournalRow, extreme: boolean): readonly RiskSignal[] {
  const { structureFailures = [], shortReversal, candleSequence, fibonacciContext } = row;
  const signals = structureFailures.map(
    ({ direction, confirmed }): RiskSignal => ({ kind: 'reversal', direction, confirmed }),
  );
  if (shortReversal?.active)
    signals.push({ kind: 'reversal', direction: shortReversal.reversal!, confirmed: true });
  const tires = candleSequence?.available && candleSequence.strength === 'weak';
  if (extreme || tires || fibonacciContext?.violentGiveback) signals.push({ kind: 'correction' });
  return signals;
}
