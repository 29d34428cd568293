import { wilderAtr } from '../../market-time/indicators/oscillators';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { positionSizingSettings } from '../sizing/settings';
import type { SizedContract, SizingSettings } from '../sizing/types';
import type { OutcomeSample } from '../statistics/types';
import { journalTradeDurations, type TradeFrame } from '../trade/durations';
import type { TradeIdea } from '../trade/types';
import { assessJournalTradeDuration, type DurationSample } from './duration-estimate';
import type { DurationEstimate } from './types';

/** The market at the time of a comparison. */
export interface ComparedMarket {
  contract?: SizedContract;
  price: number;
  time: number;
  /** Closed bars and their unit. */
  bars: readonly Bar[];
  frame: TradeFrame;
}

/** Past trades like an idea; without a sample there may be one later. */
export interface SampleAnswer {
  sample?: OutcomeSample;
  pending?: boolean;
}

/** Where past trades are looked up. */
export interface DurationSources {
  /** The archive; nothing when it can't serve the idea. */
  requestHistory(idea: TradeIdea, market: ComparedMarket): SampleAnswer | undefined;
  /** The loaded bars; one study serves all durations up to the longest. */
  fallbackSample(idea: TradeIdea, market: ComparedMarket, maximumMinutes: number): SampleAnswer;
}

/** Trades whose best duration is wanted. */
export interface DurationRequest {
  ideas: readonly TradeIdea[];
  market: ComparedMarket;
  policy?: SizingSettings;
  /** Whatever else a comparison hangs on: another value in one place begins a new one. */
  context: readonly unknown[];
  maximumMinutes: number;
  live: boolean;
}

/** Gives an estimate for each idea, in their order. */
export type CompareDurations = (request: DurationRequest) => readonly DurationEstimate[];

interface Snapshot {
  market: ComparedMarket;
  signature: readonly unknown[];
  /** How far an entry may move and still be the same trade. */
  tolerance: number;
  entries: { idea: TradeIdea; samples: Map<number, DurationSample> }[];
}

/** A trade that changed begins a new comparison no sooner than this. */
const leastAge = 10_000;
/** Bars that an average range needs before it counts. */
const leastBars = 200;
const changedMargin = 0.2;

const refuse = (reason: string): DurationEstimate => ({ available: false, reason });

function isSimilar(known: TradeIdea, idea: TradeIdea, tolerance: number): boolean {
  const distances = ({ entry, stop, target }: TradeIdea) => [
    Math.abs(entry - stop),
    Math.abs(target - entry),
  ];
  const now = distances(idea);
  return (
    known.side === idea.side &&
    Math.abs(known.entry - idea.entry) <= tolerance &&
    distances(known).every(
      (distance, index) => distance > 0 && Math.abs(now[index] - distance) <= changedMargin * distance,
    )
  );
}

function takeSnapshot({ ideas, market }: DurationRequest, signature: readonly unknown[]): Snapshot {
  const bars = [...market.bars];
  const atr = bars.length >= leastBars ? (wilderAtr(bars) ?? 0) : 0;
  return {
    market: { ...market, bars },
    signature,
    tolerance: Math.max(4 * (market.contract?.tickSize ?? Number.NaN), atr / 4),
    entries: ideas.map(idea => ({ idea: { ...idea }, samples: new Map() })),
  };
}

/**
 * Compares how long trades are best held. The market of a comparison stays the same for up to a minute: moving quotes
 * must not send new questions to the archive.
 */
export function createJournalDurationComparison(sources: DurationSources): CompareDurations {
  let snapshot: Snapshot | undefined;

  const knownEntry = ({ entries, tolerance }: Snapshot, idea: TradeIdea) => {
    const entry = entries.find(known => known.idea.side === idea.side);
    return entry && isSimilar(entry.idea, idea, tolerance) ? entry : undefined;
  };

  function isOutdated(known: Snapshot, { ideas, market }: DurationRequest, signature: readonly unknown[]) {
    const { time } = known.market;
    const age = market.time - time;
    if (known.signature.some((value, index) => value !== signature[index])) return true;
    if (age < 0 || Math.floor(market.time / minute) !== Math.floor(time / minute)) return true;
    return age >= leastAge && ideas.some(idea => !knownEntry(known, idea));
  }

  function readSample(
    idea: TradeIdea,
    minutes: number,
    market: ComparedMarket,
    longest: number,
  ): DurationSample {
    const held = { ...idea, durationMs: minutes * minute };
    const archived = sources.requestHistory(held, market);
    const found = archived?.sample ? archived : sources.fallbackSample(held, market, longest);
    const pending = Boolean(archived?.pending || found.pending);
    return { minutes, sample: found.sample, pending };
  }

  return request => {
    const { ideas, market, policy, context, maximumMinutes, live } = request;
    if (!live) return ideas.map(() => refuse('Cotation à actualiser'));
    const horizons = journalTradeDurations.filter(minutes => minutes <= maximumMinutes);
    if (horizons.length < 2)
      return ideas.map(() => refuse('Durée choisie trop courte pour comparer deux horizons historiques'));

    const { contract, frame } = market;
    const { id, name, tickSize, tickValue } = contract ?? {};
    const costs = JSON.stringify(positionSizingSettings(policy));
    const signature = [frame.minutes, id, name, tickSize, tickValue, costs, horizons.length, ...context];
    if (!snapshot || isOutdated(snapshot, request, signature)) snapshot = takeSnapshot(request, signature);

    const { market: then } = snapshot;
    const longest = horizons[horizons.length - 1];
    return ideas.map(idea => {
      const entry = knownEntry(snapshot!, idea);
      if (!entry) return refuse('Contexte modifié : comparaison à actualiser');
      const { idea: basis, samples } = entry;
      for (const minutes of horizons)
        if (samples.get(minutes)?.pending ?? true)
          samples.set(minutes, readSample(basis, minutes, then, longest));
      const estimate = assessJournalTradeDuration({
        idea: basis,
        contract,
        policy,
        asOf: then.time,
        samples: [...samples.values()],
      });
      const { entry: price, stop, target } = basis;
      const approximate = price !== idea.entry || stop !== idea.stop || target !== idea.target;
      return { ...estimate, basis, snapshot: true, approximate };
    });
  };
}
