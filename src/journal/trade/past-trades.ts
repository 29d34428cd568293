import type { Contract } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ArchiveClient } from '../../recognition/archive/client';
import { closedBiasHistory } from '../candles/closed-history';
import { tradeIdeaOutcomes } from '../statistics/idea-outcomes';
import type { OutcomeSample } from '../statistics/types';
import type { JournalSource } from '../types';
import { journalTradeStatisticsFrame } from './durations';
import type { ReadTradeStudy, TradeIdea, TradeLevelProjection } from './types';

/** Cases since 2024 judge what the older ones have set. */
export const calibrationSplit = Date.UTC(2024, 0, 1);

/** Asks the archive of minutes how past trades like an idea ended. */
export type RequestHistory = ArchiveClient['historicalPot'];

/** Where past trades can be counted. Without an archive only the loaded bars tell. */
export interface TradeHistory {
  sourceFor(key: string): JournalSource | undefined;
  readStudy: ReadTradeStudy;
  requestHistory?: RequestHistory;
  contract?: Contract;
  asOf: number;
}

/** A question to the archive: the present price, and the bars that tell in which situation the market is. */
export interface ArchiveQuestion extends Pick<TradeHistory, 'requestHistory' | 'contract' | 'asOf'> {
  price: number;
  bars: readonly Bar[];
  /** Length of a bar in minutes. */
  frame: number;
}

interface AskedTrade {
  idea: TradeIdea;
  question: ArchiveQuestion;
}

/** How far the distances of two trades may lie apart, as a share of the risk, for both to have the same past. */
const alike = 0.1;
const askedTrades = new WeakMap<RequestHistory, readonly AskedTrade[]>();

/** What all trades that may share an answer have in common. */
const sharedFacts = ({ idea, question }: AskedTrade) => [
  idea.side,
  idea.durationMs,
  question.frame,
  question.contract?.name,
  question.bars[question.bars.length - 1]?.time,
];

const distancesOf = ({ idea, question }: AskedTrade) => [
  idea.entry - idea.stop,
  idea.target - idea.entry,
  idea.entry - question.price,
];

/** Whether a trade wins wherever another one does: the other's wins then never flatter it. */
const isNoHarder = (idea: TradeIdea, other: TradeIdea) =>
  Math.abs(idea.entry - idea.stop) >= Math.abs(other.entry - other.stop) &&
  Math.abs(idea.target - idea.entry) <= Math.abs(other.target - other.entry);

/**
 * The trade of this minute that a new one is nearly equal to and no harder than, else the new one. Each tick makes other
 * distances: asked one by one, the archive would count for ever and never answer.
 */
function steadyQuestion(request: RequestHistory, asked: AskedTrade): AskedTrade {
  const minuteOf = ({ question }: AskedTrade) => Math.floor(question.asOf / minute);
  const known = (askedTrades.get(request) ?? []).filter(each => minuteOf(each) === minuteOf(asked));
  const facts = sharedFacts(asked);
  const distances = distancesOf(asked);
  const same = known.find(each => {
    const reach = alike * Math.abs(each.idea.entry - each.idea.stop);
    return (
      isNoHarder(asked.idea, each.idea) &&
      sharedFacts(each).every((fact, index) => fact === facts[index]) &&
      distancesOf(each).every((distance, index) => Math.abs(distance - distances[index]) <= reach)
    );
  });
  askedTrades.set(request, same ? known : [...known, asked]);
  return same ?? asked;
}

/** What the archive tells of an idea. It doesn't know trades over several days. */
export function archivedTrades(
  idea: TradeIdea,
  question: ArchiveQuestion,
): { sample?: OutcomeSample; pending: boolean } {
  const { requestHistory } = question;
  if (idea.completeGlobexSessions || !requestHistory) return { pending: false };
  const asked = steadyQuestion(requestHistory, { idea, question });
  const { contract, price, bars, frame, asOf: time } = asked.question;
  const { sample, pending } = requestHistory(asked.idea, {
    contract,
    price,
    time,
    bars,
    frame,
    validationSplit: calibrationSplit,
  });
  return { sample, pending: pending === true };
}

/** How past trades like an idea ended, in the archive or else in the bars that are loaded. */
export function pastTrades(
  idea: TradeIdea,
  price: number,
  minutes: number,
  history: TradeHistory,
  projection?: TradeLevelProjection,
): { sample?: OutcomeSample; pending: boolean } {
  const { key, minutes: frame } = journalTradeStatisticsFrame(minutes);
  const source = history.sourceFor(key);
  const known = projection?.ready && projection.frame === key ? projection.bars : undefined;
  const bars = known ?? (source ? closedBiasHistory(source) : []);
  const { requestHistory, contract, asOf } = history;
  const archived = archivedTrades(idea, { requestHistory, contract, asOf, price, bars, frame });
  if (archived.sample) return archived;
  const study = history.readStudy(key, bars, Math.ceil(idea.durationMs / (frame * 60_000)));
  const sample = tradeIdeaOutcomes(study, price, idea);
  return { sample, pending: archived.pending || study.pending };
}
