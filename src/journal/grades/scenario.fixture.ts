/*
 * Provides the trades, account, samples and calls from which the tests of the grades build their
 * situations. The constants describe one contract, a long and its mirrored short; the functions
 * wrap such an idea into a sized candidate, a trade call or the full facts of an assessment. The
 * candidates run through the real sizing code, so a change there can change what these fixtures
 * contain.
 */
import { readJournalSizing } from '../sizing/position-sizing';
import type { JournalSizingInput } from '../sizing/types';
import type { OutcomeSample } from '../statistics/types';
import type { EntryOrder, ReadyProjection, TradeIdea } from '../trade/types';
import type { GradesFacts } from './assess';
import type { SizedCandidate } from './scenario-card';
import type { TradeCall } from './types';

/** A Thursday morning in New York. */
export const asOf = Date.UTC(2025, 5, 12, 14, 30);

/**
 * One point is four ticks, worth 4 × 0.5 = 2 per contract. The long's stop, 20 points away, thus
 * risks 40 before costs.
 */
export const contract = { id: '1', name: 'MNQU5', tickSize: 0.25, tickValue: 0.5 };
export const long: TradeIdea = {
  side: 1,
  entry: 21_800,
  stop: 21_780,
  target: 21_840,
  durationMs: 1_800_000,
};
/**
 * Entry and duration come from the long; the stop lies 20 points above the entry and the target 40
 * below it.
 */
export const short: TradeIdea = { ...long, side: -1, stop: 21_820, target: 21_760 };

/** Past trades of which some reached their target. */
export function outcomes(target: number, entered: number): OutcomeSample {
  // Every entry that missed its target counts as stopped: outcomes(60, 100) has 40 stops. The
  // first argument must not exceed the second, or the stops turn negative.
  const count = { target, stop: entered - target, ambiguous: 0, open: 0, unfilled: 0 };
  return { count, entered, total: entered, duration: { count: 0 } };
}

const account = {
  key: 'A1',
  label: 'Compte A1',
  equity: 50_000,
  cushion: 5000,
  availableMargin: 20_000,
  marginPerContract: 2000,
  existingQuantity: 0,
  existingRisk: 0,
  eligible: true,
};
const quality = {
  trendDirection: 1,
  momentumDirection: 1,
  dataQuality: 'good',
  validationPassed: true,
} as const;

/** One real account, and a setup with everything in its favour. */
export const sizing: JournalSizingInput = {
  contract,
  quality,
  varBars: [],
  varFrameMs: 60_000,
  accounts: [account],
  eligibility: { allowed: true },
};

/** A trade sized in that account. */
export function candidate(idea: TradeIdea, sample = outcomes(60, 100)): SizedCandidate {
  // 40 of 50 cases continued, a share of 0.8, on the side of the idea whichever it is.
  const continuation = { total: 50, continued: 40, direction: idea.side };
  const report = readJournalSizing({ ...sizing, idea, sample, continuation });
  return { side: idea.side, idea, sample, report, pending: false, rewardRisk: 1.5 };
}

/** The journal's call of a trade with two contracts in that account. */
export function call(idea: TradeIdea): TradeCall {
  const level = (tag: string, price: number, kind: 'target' | 'stop') => ({ tag, price, kind });
  const levels = [
    level('TP 1', idea.target, 'target'),
    level('TP 2', idea.target + 10, 'target'),
    level('SL 1', idea.stop, 'stop'),
    level('SL 2', idea.stop - 5, 'stop'),
  ];
  // The idea is spread first because its numeric side has to give way to the word that a call
  // uses.
  return {
    ...idea,
    side: idea.side > 0 ? 'buy' : 'sell',
    orderType: 'limit',
    marketImmediate: false,
    conditional: true,
    entryPolicy: {} as EntryOrder,
    levelAnalysis: {} as ReadyProjection,
    levels,
    window: '30 minutes',
    atr: 12,
    atrFrame: '5m',
    historyPending: false,
    rewardRisk: 1.5,
    sizing: { suggested: 2, key: 'zirivez:A1' },
    rangeTrade: false,
  };
}

/** A long bias whose trade is called, with everything in its favour. */
export function facts(changes: Partial<GradesFacts> = {}): GradesFacts {
  // Changes come last and replace whole fields, without merging. A test that passes only another
  // direction therefore keeps the call and the proposal on the long side.
  return {
    live: true,
    asOf,
    price: 21_801,
    direction: 1,
    biasLabel: 'Haussier fort',
    timeframes: [
      { key: '15m', label: '15 min', direction: 1, selected: true },
      { key: '1h', label: '1 h', direction: 0 },
    ],
    candidates: [candidate(long), candidate(short)],
    entry: {},
    proposal: { decision: call(long), accountKey: 'zirivez:A1', side: 1 },
    frame: '15m',
    label: '15 min',
    durationMs: 1_800_000,
    riskSignals: [{ kind: 'correction' }],
    ...changes,
  };
}
