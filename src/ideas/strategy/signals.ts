/*
 * Turns a strategy's conditions and bias settings into marks, one look at the market at a time.
 * The evaluator's callback fills the shared `fired` list while `evaluate` runs, and the reader
 * empties it right after, so that order has to stay. Biases are looked at when priming or when the
 * second has changed for that state.
 */
import type { MarketState } from '../../feeds/types';
import { candleBounds } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import { type ChangedUnit, createCompositeAlertEvaluator } from '../../tables-alerts/conditions/observer';
import { createStrategyBiasSignals } from './bias-signals';
import { biasSides, type ChartStrategy, sides } from './definition';
import type { BiasFor, ObserveOptions, ReadBias, StrategyMark } from './types';

/** What one look at a market has found. */
export interface Signals {
  conditions: readonly StrategyMark[];
  bias: readonly StrategyMark[];
  /** The biases of that moment, read once. */
  biasFor: BiasFor;
}

/** The last moment of the newest candle whose close gave a signal. */
function signalTime(changed: readonly ChangedUnit[], now: number): number {
  // A unit without a bar or a known frame adds no time, and with none left the signal gets `now`.
  const ends = changed.flatMap(({ frame: key, bar }) => {
    const frame = frames.find(unit => unit.key === key);
    if (!bar || !frame) return [];
    const end = key === 'tick' ? (bar.endTime ?? bar.time) : candleBounds(frame, bar).end;
    // Written as a negation so that a NaN end is dropped too, which `end > now` would let through.
    if (!(end <= now)) return [];
    // An end of 60000 gives 59999, which keeps the mark inside its candle.
    return key === 'tick' ? end : end - 1;
  });
  return ends.length ? Math.max(...ends) : now;
}

/** Looks for the signals of one strategy; nothing when there is none. It runs at every trade. */
export function createSignalReader(strategy: ChartStrategy, readBias: ReadBias) {
  const rules = sides
    .filter(side => strategy[side].length)
    .map(side => ({ side, mode: 'both' as const, enabled: true, conditions: strategy[side] }));
  const entrySides = biasSides(strategy);
  const detect = createStrategyBiasSignals();
  // Held weakly, so the entry doesn't keep a market state alive.
  const checkedSeconds = new WeakMap<MarketState, number>();
  const fired: StrategyMark[] = [];
  const evaluate = createCompositeAlertEvaluator<(typeof rules)[number]>(
    (_state, { side }, now, _tone, changed) => {
      fired.push({ side, time: signalTime(changed, now), observedAt: now });
    },
  );

  return (state: MarketState, now: number, { prime, rebuilding }: ObserveOptions): Signals | undefined => {
    evaluate(state, rules, now, prime);
    const second = Math.floor(now / 1000);
    // Looks at 12300 and 12900 both fall in second 12, so the later one skips the biases unless it
    // primes.
    const checksBias = entrySides.length > 0 && (prime || checkedSeconds.get(state) !== second);
    if (!checksBias && !fired.length) return undefined;

    // Takes the marks out of the shared list, so each is handed over once.
    const conditions = fired.splice(0);
    let reading: { biasFor?: BiasFor } | undefined;
    // The wrapper object lets an undefined answer count as read; without it `readBias` would run
    // again for every horizon.
    const biasFor: BiasFor = horizon => (reading ??= { biasFor: readBias(state, now) }).biasFor?.(horizon);
    let bias: StrategyMark[] = [];
    if (checksBias) {
      checkedSeconds.set(state, second);
      bias = detect(state, strategy.biasSelection, entrySides, biasFor, now, { prime: prime || rebuilding });
    }
    return conditions.length || bias.length ? { conditions, bias, biasFor } : undefined;
  };
}
