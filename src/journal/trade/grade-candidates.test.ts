/*
 * Checks how both sides of a quote become trades to grade or tell what they lack, and which rows
 * count as technical evidence. The cases share 300 random one-minute bars; the quote is the last
 * close, and the time is the moment at which that bar ends. Each case hands over only the fields
 * that it changes, so a different answer comes from those fields.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { SizingReport } from '../sizing/types';
import type { BiasStudy, OutcomeSample } from '../statistics/types';
import type { JournalRow } from '../types';
import { type CandidateRequest, journalDirectionalGradeCandidates } from './grade-candidates';
import { journalTechnicalGradeEvidence } from './technical-evidence';
import type { TradeIdea } from './types';

const start = Date.parse('2026-03-03T10:00-05:00');
/**
 * The random bars get new times, one minute apart without a hole, so that they end exactly at the
 * time of the request.
 */
const bars: readonly Bar[] = randomBars(300).map((bar, index) => ({ ...bar, time: start + index * minute }));
const price = bars[299].c;
const asOf = start + 300 * minute;
const study = { key: '1m', pending: true, bars: [], directions: [], volatility: [], potCases: [] };
const ask = (change: Partial<CandidateRequest> = {}) =>
  journalDirectionalGradeCandidates({
    price,
    tickSize: 0.25,
    minutes: 10,
    rewardRisk: 1.5,
    asOf,
    enforceRewardRisk: false,
    // Each unit gets the same one-minute bars, whatever key it asks for.
    sourceFor: () => ({ closed: bars }),
    readStudy: () => study as unknown as BiasStudy,
    ...change,
  });

test('both sides become trades at the quote; their past is still being counted', () => {
  const [long, short] = ask();
  expect(long).toMatchObject({ side: 1, idea: { entry: price, durationMs: 10 * minute }, pending: true });
  expect(short.idea!.stop).toBeGreaterThan(price);
});

test('a side that makes no trade says what is missing', () => {
  const selectedIdea = ask()[0].idea;
  // An empty report will do: with it the long counts as the journal's own side and keeps its very
  // idea without a quote. The short has to be calculated and can't be.
  const [long, short] = ask({ price: undefined, selectedIdea, selectedReport: {} as SizingReport });
  expect(long.idea).toBe(selectedIdea);
  expect(short).toMatchObject({ status: 'Cotation en attente', awaitingBars: false });
  // Nine bars are too few for an ATR of 14.
  const few = () => ({ closed: bars.slice(-9) });
  expect(ask({ sourceFor: few, minutes: 30 })[0]).toMatchObject({
    status: 'Bougies 5 min en attente',
    awaitingBars: true,
  });
  expect(ask({ sourceFor: few, minutes: 2880 })[0]).toMatchObject({ status: 'Bougies Daily en attente' });
  // A target one point away can't pay 1.5 times a stop that must stand behind the recent wicks.
  const near = ask({ enforceRewardRisk: true, manualTargets: { long: { value: 1, unit: 'points' } } })[0];
  expect(near).toMatchObject({ status: 'Ratio R/R insuffisant' });
  expect((near as { reason: string }).reason).toMatch(/minimum 1,5:1\. SL minimal .* TP choisi/);
});

test('with the trader’s own target a better limit entry takes the place of the quote, unless a guard forbids it', () => {
  const context = { readings: {}, resistances: [], supports: [{ price: price - 6 }] };
  // A target given as a price stays put when the entry moves: from 6 points lower, the way to it
  // grows from 8 to 14 points.
  const manualTargets = { long: { value: price + 8, unit: 'price' } } as const;
  const [moved] = ask({ manualTargets, entryContext: context });
  expect(moved).toMatchObject({ repositioned: true, idea: { entry: price - 6, orderType: 'limit' } });
  expect(moved.idea!.target).toBe(price + 8);

  // The quote stands 16 points above the low of an 18-point range, and the long keeps it as its
  // entry.
  const range = { low: price - 16, high: price + 2, confirmations: [] };
  const [kept] = ask({ manualTargets, entryContext: { ...context, readings: { range } } });
  expect(kept).toMatchObject({ idea: { entry: price } });
  // Thirty entered trades with 20 targets are a known outcome, which stops the search for a better
  // entry.
  const sample = { entered: 30, count: { target: 20 } } as OutcomeSample;
  const requestHistory = () => ({ sample: sample as never });
  expect(ask({ manualTargets, entryContext: context, requestHistory })[0].idea!.entry).toBe(price);
});

test('a trade over several days isn’t asked of the archive of minutes', () => {
  const asked: TradeIdea[] = [];
  const days = randomBars(40).map((bar, index) => ({ ...bar, time: Date.UTC(2026, 0, 4 + index, 23) }));
  const requestHistory: CandidateRequest['requestHistory'] = idea => {
    asked.push(idea as TradeIdea);
    return { pending: true };
  };
  ask({ requestHistory });
  // One request for each side.
  expect(asked).toHaveLength(2);
  ask({ requestHistory, minutes: 2880, sourceFor: () => ({ closed: days }) });
  expect(asked).toHaveLength(2);
});

test('only units with whole and recent bars count as technical evidence', () => {
  // The trend points up and the regression down, so that the two directions can't be mixed up.
  const rowOf = (key: string, change: Partial<JournalRow> = {}): JournalRow => ({
    key,
    label: key,
    levels: [],
    direction: 1,
    biasVotes: { regression: -0.4 },
    bar: bars[299],
    averageSource: { closed: bars },
    ...change,
  });
  // Each faulty row differs from the good one in a single respect. Their unit keys differ as well,
  // so the labels show which row was used.
  const rows: Record<string, JournalRow> = {
    '1m': rowOf('1m'),
    partial: rowOf('1m', { partial: true }),
    few: rowOf('1m', { averageSource: { closed: bars.slice(-19) } }),
    hole: rowOf('1m', { averageSource: { closed: bars.with(290, { ...bars[290], synthetic: true }) } }),
  };
  const units = Object.keys(rows).map(key => ({ key, label: key }));
  const read = (now: number) => journalTechnicalGradeEvidence(units, key => rows[key], now);
  expect(read(asOf)).toEqual({ labels: ['1m'], trendDirection: 1, momentumDirection: -1 });
  // Two minutes after the last close the newest bar is too old to count.
  expect(read(asOf + 2 * minute)).toBeUndefined();
});
