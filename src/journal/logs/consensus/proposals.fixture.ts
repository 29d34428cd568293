import { assessJournalTradeGrades } from '../../grades/assess';
import { asOf, call, candidate, facts, long, short } from '../../grades/scenario.fixture';
import type { OutcomeSample } from '../../statistics/types';
import type { TradeIdea } from '../../trade/types';
import type { ConsensusObservation, EntryEvidence } from '../types';

export { asOf, long, short };

/** What a signal at a price of a time gives as evidence. */
export const signalAt = (idea: TradeIdea, price: number): EntryEvidence => ({
  side: idea.side,
  entry: idea.entry,
  reference: { kind: 'support', time: asOf - 60_000, price },
});

/** An analysis that proposes a trade of half an hour, some ms after the first one; the price stands at the entry. */
export function proposal(
  after = 0,
  {
    idea = long,
    sample,
    ...changes
  }: Partial<ConsensusObservation> & { idea?: TradeIdea; sample?: OutcomeSample } = {},
): ConsensusObservation {
  const time = asOf + after;
  const { side } = idea;
  const summary = assessJournalTradeGrades(
    facts({
      asOf: time,
      direction: side,
      timeframes: [{ key: '15m', label: '15 min', direction: side, selected: true }],
      candidates: [candidate(idea, sample)],
      proposal: { decision: call(idea), accountKey: 'zirivez:A1', side },
    }),
  );
  return {
    scope: { instrument: 'MNQU5', mode: 'live', session: 'zirivez' },
    time,
    observed: true,
    summary,
    evidence: signalAt(idea, idea.entry),
    session: { start: asOf - 3_600_000, end: asOf + 3_600_000 },
    price: idea.entry,
    ...changes,
  };
}

/** An analysis without a side. */
export const neutral = (after: number): ConsensusObservation => ({
  ...proposal(after),
  summary: { asOf: asOf + after, consensus: { direction: 0 } },
});
