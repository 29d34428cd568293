/*
 * Builds a small deterministic market for the tests. `testWorld` returns a mutable `world`
 * together with a `snapshot` function and `needs` that read it at each call, so a test changes a
 * field and the next pass sees it. The bars are shared by all worlds and stay as they are; only
 * the clock decides how many of them are known.
 */
import type { MarketState } from '../../feeds/types';
import type { TradeBiasPlan, TradeIdeaSnapshot } from '../../journal/review/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { PotAnswer, PotOptions } from '../../recognition/archive/client';
import { currentHistoricalContext } from '../../recognition/archive/context';
import type { OutcomeSample } from '../../recognition/archive/types';
import type { HeldPosition, TradeIdeaScope } from '../accounts/types';
import type { AnalysisNeeds } from './analysis';
import type { RatedHeadline } from './rules/news-shift';

export const mnq = { id: 'MNQH6', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

const opening = Date.UTC(2026, 2, 5, 2);
/** Two steps up and one back: a rise whose RSI stays neutral. */
const moves = [3, 3, -4];
/**
 * Carried from bar to bar: three moves add 2 points, so the 900 bars end at 20,600.
 */
let close = 20_000;
const minutes = Array.from({ length: 900 }, (_, index): Bar => {
  const o = close;
  close += moves[index % moves.length];
  const [h, l] = [Math.max(o, close) + 0.5, Math.min(o, close) - 0.5];
  return { time: opening + index * minute, o, h, l, c: close, v: 100 };
});

/** An archive answer with so many targets among so many entries, before 2024 and since. */
export function sampleOf(...cohorts: [wins: number, entered: number][]): OutcomeSample {
  // The first cohort becomes the training, the second the validation. Entries that miss the target
  // count as stops: [160, 200] gives 160 targets and 40 stops.
  const [training, validation] = cohorts.map(([target, entered]) => ({
    count: { target, stop: entered - target, ambiguous: 0, open: 0, unfilled: 0 },
    entered,
    duration: { count: entered, median: 4 * minute },
  }));
  return { fullArchive: true, training, validation } as OutcomeSample;
}

/** A rising market, a bullish journal, a flat account and an archive that shows an edge; a test changes any of them. */
export function testWorld() {
  const state = {} as MarketState;
  const world = {
    state,
    now: opening + 800 * minute + 1000,
    /** Points from the last close. */
    move: 0,
    replay: false,
    holdsLaterBars: false,
    plan: { direction: 1 } as Partial<TradeBiasPlan>,
    account: { state, key: 'a', label: 'A', equity: 50_000, cushion: 2000, propFirm: true } as TradeIdeaScope,
    position: {} as HeldPosition,
    headlines: [] as RatedHeadline[],
    answer: { sample: sampleOf([160, 200], [80, 100]) } as PotAnswer,
    asked: [] as PotOptions[],
  };
  function snapshot(): TradeIdeaSnapshot {
    const { now, replay, plan } = world;
    // A bar counts once its minute is over. At the initial clock that makes 800 bars and a last
    // close of 20,538. A test must keep the clock at least a minute after `opening`, or there is
    // no last close to quote.
    const known = minutes.filter(({ time }) => time + minute <= now);
    // With `holdsLaterBars` the source also contains bars after the clock, which the reader must
    // cut off itself.
    const source = { closed: world.holdsLaterBars ? minutes : known };
    const quote = { price: known.at(-1)!.c + world.move, time: now };
    const facts = { state: world.state, contract: mnq, now, live: true, replay, minimumRewardRisk: 1.5 };
    // Only the minute unit has a source, and the same plan answers for whatever weights are asked.
    const readers = { sourceFor: (key: string) => (key === '1m' ? source : undefined), biasFor: () => plan };
    return { ...facts, ...quote, ...readers } as unknown as TradeIdeaSnapshot;
  }
  const needs: AnalysisNeeds = {
    accounts: { tradeIdeaOrderScope: () => world.account, biasAutomationPosition: () => world.position },
    sizingPolicy: () => undefined,
    archive: {
      currentHistoricalContext,
      historicalPot(_idea, options) {
        // Kept so that a test can check what the archive was asked, and how often.
        world.asked.push(options);
        return world.answer;
      },
    },
    headlines: () => world.headlines,
    feedLabel: () => 'VevozudU',
    liveNow: () => world.now,
  };
  return { world, snapshot, needs };
}

export type World = ReturnType<typeof testWorld>['world'];
