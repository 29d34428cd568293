/*
 * Finds five-minute candles that trade through a level formed by two nearby lows or two nearby
 * highs, and says whether price came back. The closed candles are first cut to one gapless run of
 * the day, and the forming candle joins it when it directly continues that run. The run is then
 * walked once for lows with side 1 and once for highs with side -1; multiplying by side lets the
 * same comparisons serve both directions. The closes from the trigger on settle the state of a
 * break. Nothing is kept between calls.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { chartStructurePivots } from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { bucket, contractOf, isClosedFact, isFormingFact } from './minutes';
import type { DetectorOptions, NqStudyPattern, StudyState } from './types';

/**
 * Counted in candles: 120 of five minutes make ten hours.
 */
const lookBack = 120;
const toleranceTicks = 10;
/**
 * Absorbs floating-point error, so that a price exactly one tick away still passes.
 */
const epsilon = 1e-8;

/** The five-minute candles in which breaks are looked for. */
export interface BreakSource {
  closed: readonly Bar[];
  current?: Bar;
  incomplete?: boolean;
  partial?: boolean;
  inProgress?: boolean;
  lastTradeTime?: number;
}

interface Break {
  side: number;
  level: number;
  index: number;
  depth: number;
}

/** The day's candles since the last hole, unusable candle or change of contract. */
function settledRun(closed: readonly Bar[], start: number, now: number) {
  let run: Bar[] = [];
  let contract: string | undefined;
  for (const candle of closed.slice(firstBarFrom(closed, start), firstBarFrom(closed, now))) {
    // A candle that is still running at `now` is passed over without cutting the run.
    if ((candle.endTime ?? candle.time + bucket) > now) continue;
    const isUsable = isClosedFact(candle, bucket);
    const code = contractOf(candle);
    // An unusable candle empties the run and stays out; after a gap or a new contract the candle
    // itself starts the next run. A candle that names no contract can't cause a cut.
    if (!isUsable || run.at(-1)?.time !== candle.time - bucket || (code && contract && code !== contract)) {
      run = [];
      contract = undefined;
    }
    if (!isUsable) continue;
    run.push(candle);
    contract ??= code;
  }
  return { run, contract };
}

/** The breaks of one side's double pivots. A pivot counts from the third candle after it, when it is known. */
function laneBreaks(
  candles: readonly Bar[],
  pivots: ReadonlySet<number>,
  side: number,
  tick: number,
): Break[] {
  const field = side > 0 ? 'l' : 'h';
  const isNear = (a: number, b: number) => Math.abs(a - b) <= toleranceTicks * tick + epsilon;
  // At least one tick past the level, below it for lows and above it for highs. With side 1, level
  // 100 and a tick of 0.25, 99.75 is beyond and 99.80 isn't.
  const isBeyond = (price: number, level: number) => (level - price) * side >= tick - epsilon;
  const breaks: Break[] = [];
  let history: number[] = [];
  let levels: { price: number; first: number }[] = [];
  for (let index = 1; index < candles.length; index++) {
    history = history.filter(pivot => index - pivot <= lookBack);
    levels = levels.filter(({ first }) => index - first <= lookBack);
    if (pivots.has(index - 3)) {
      const second = candles[index - 3][field];
      // The latest near pivot wins. The second one joins the history further down, so it can't
      // pair with itself.
      const first = history.findLast(pivot => isNear(candles[pivot][field], second));
      if (first !== undefined) {
        // Gives the outer of the two prices: the lower low, or the higher high, as in -1 *
        // min(-101, -102) = 102.
        const price = side * Math.min(side * candles[first][field], side * second);
        // A close beyond the price before this candle means that the level had already failed. A
        // level near one that is still listed is dropped in favour of the older.
        const gaveWay = candles.slice(first + 3, index).some(({ c }) => isBeyond(c, price));
        if (!gaveWay && !levels.some(level => isNear(level.price, price))) levels.push({ price, first });
      }
      history.push(index - 3);
    }
    const { o, [field]: extreme } = candles[index];
    const crossed = levels.filter(({ price }) => isBeyond(extreme, price));
    // Crossed levels leave the list even when they give no break, so a level can trigger once at
    // most.
    levels = levels.filter(level => !crossed.includes(level));
    // The previous close and the open must both lie on the unbroken side or on the level. Of
    // several crossed levels the one nearest to the open is kept: lows at 100 and 97, both crossed
    // from 101, give 100, and the depth is measured from there.
    const [level] = crossed
      .map(({ price }) => price)
      .filter(price => (price - candles[index - 1].c) * side <= epsilon && (price - o) * side <= epsilon)
      .sort((a, b) => (b - a) * side);
    if (level !== undefined) breaks.push({ side, level, index, depth: (level - extreme) * side });
  }
  return breaks;
}

/** What the closes of the trigger and of the two candles after it decide; nothing while they haven't. */
function decide({ side, level, index }: Break, run: readonly Bar[], tick: number) {
  // Counts closes beyond in a row; a close less than a tick away resets it. With side 1, level 100
  // and tick 0.25, closes of 99.5 and 100.25 give 'delayed', 99.5 and 99.25 give 'held', and 99.5,
  // 100, 99.5 give 'unresolved'.
  let beyond = 0;
  for (const [step, { c, time }] of run.slice(index, index + 3).entries()) {
    const distance = (c - level) * side;
    const signalTime = time + bucket;
    if (distance >= tick - epsilon) return { state: step ? 'delayed' : 'same-bar', signalTime } as const;
    beyond = -distance >= tick - epsilon ? beyond + 1 : 0;
    if (beyond === 2) return { state: 'held', signalTime } as const;
    if (step === 2) return { state: 'unresolved' } as const;
  }
  return undefined;
}

/** The day's breaks of double bottoms and tops, newest first. */
export function readNqStudyFalseBreaks(
  source: BreakSource,
  { now, tickSize = 0.25, sessionAt, dayAt }: Omit<DetectorOptions, 'atr5mAt'>,
): NqStudyPattern[] {
  // The negated comparison also turns down a day start that is NaN.
  if (!Number.isFinite(now + tickSize) || tickSize <= 0 || source.incomplete || !(dayAt(now) <= now))
    return [];
  const { run, contract } = settledRun(source.closed, dayAt(now), now);
  if (!run.length) return [];
  const end = run.at(-1)!.time + bucket;
  const { current, partial, inProgress, lastTradeTime } = source;
  // A missing `lastTradeTime` passes, because comparing undefined with a number is false.
  const isForming =
    current?.time === end &&
    !(partial || inProgress === false || lastTradeTime! > now) &&
    isFormingFact(current, bucket, now) &&
    (!contract || (contractOf(current) ?? contract) === contract);
  const candles = isForming ? [...run, current] : run;
  // Pivots come from closed candles alone: the forming candle can break a level but not help to
  // make one.
  const pivots = chartStructurePivots(run, 2, 2);
  const indexesOf = (field: string) =>
    new Set(pivots.filter(one => one.field === field).map(one => one.index));
  // For a run that ends at 10:05, an undecided break is pending until 10:10. If the next closed
  // candle hasn't come by then, it is unresolved.
  const waiting: StudyState = now < end + bucket ? 'pending' : 'unresolved';
  return [
    ...laneBreaks(candles, indexesOf('l'), 1, tickSize),
    ...laneBreaks(candles, indexesOf('h'), -1, tickSize),
  ]
    .map((found): NqStudyPattern => {
      const triggerCandle = candles[found.index];
      // The last millisecond of the candle, so that one ending on a session boundary isn't placed
      // in the next session.
      const sessionTime = triggerCandle.time + bucket - 1;
      return {
        setup: 'Fausse cassure',
        variant: found.side > 0 ? 'Support' : 'Résistance',
        side: found.side,
        level: found.level,
        triggerTime: triggerCandle.time,
        sessionTime,
        session: sessionAt(sessionTime),
        initialDepth: found.depth,
        triggerCandle,
        ...(decide(found, run, tickSize) ?? { state: found.index === run.length ? 'provisional' : waiting }),
      };
    })
    .sort((a, b) => b.triggerTime - a.triggerTime || (b.signalTime ?? 0) - (a.signalTime ?? 0));
}
