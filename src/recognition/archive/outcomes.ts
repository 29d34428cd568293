/*
 * Answers how often, and how fast, trades like a given one reached their target in the archive.
 * queryHistory checks the question, walks the index from the newest moment to the oldest, and
 * keeps moments with the same context whose reserved time is still free. Each kept moment becomes
 * a trade scaled by that moment's ATR, which firstTouch follows to its end. The outcomes go into
 * tallies, which turn them into counts, durations and a Wilson interval.
 */
import { mean } from '../../market-time/indicators/means';
import type { ArchiveIndex } from './context-index';
import { type DailyBiasIndex, dailyBiasAt } from './daily-bias';
import { firstTouch, type TouchOutcome } from './first-touch';
import { firstRowFrom } from './storage/rows';
import type {
  DurationStatistics,
  ImportedNqArchive,
  Interval,
  OutcomeCohort,
  OutcomeQuery,
  OutcomeSample,
} from './types';

/** Durations that the minutes can answer. */
export const shortestTrade = 60_000;
/**
 * One day, inclusive; checkQuery rejects anything longer.
 */
export const longestTrade = 86_400_000;

/** The unit, in minutes, whose state a trade of this duration is compared by. */
export function historicalFrame(durationMs: number): number {
  // Both limits are inclusive: exactly 15 minutes gives 1, exactly 60 gives 5, and 61 gives 15.
  if (durationMs <= 15 * 60_000) return 1;
  return durationMs <= 60 * 60_000 ? 5 : 15;
}

/**
 * The two-sided 95 % point of the normal distribution.
 */
const z = 1.96;

/** The 95 % interval of a share, after Wilson. */
export function wilsonInterval(wins: number, n: number): Interval | undefined {
  // Written this way round so that NaN is turned away along with zero, before the division.
  if (!(n > 0)) return undefined;
  const share = wins / n;
  const spread = z ** 2 / n;
  const middle = share + spread / 2;
  // With 25 wins of 25, spread is 0.1537, middle 1.0768 and radius 0.0768, so the interval runs
  // from 1 / 1.1537 = 0.8668 to 1. The limits below catch rounding that would step outside 0 and
  // 1.
  const radius = z * Math.sqrt((share * (1 - share) + spread / 4) / n);
  return {
    low: Math.max(0, (middle - radius) / (1 + spread)),
    high: Math.min(1, (middle + radius) / (1 + spread)),
  };
}

function durations(delays: readonly number[]): DurationStatistics {
  const count = delays.length;
  if (!count) return { count, resolution: 60_000 };
  // A typed array sorts by number, where a plain array would sort as text and put 120000 before
  // 60000. It is also a copy, so the caller's delays keep their order. The median below averages
  // items 1 and 2 of four, or item 1 with itself of three.
  const sorted = Float64Array.from(delays).sort();
  return {
    count,
    resolution: 60_000,
    min: sorted[0],
    max: sorted[count - 1],
    mean: mean(sorted),
    median: (sorted[(count - 1) >> 1] + sorted[count >> 1]) / 2,
  };
}

/** Counts cases and keeps the delays of those that ended at a level. */
function createTally() {
  const count = { target: 0, stop: 0, ambiguous: 0, open: 0, unfilled: 0 };
  const delays = { target: [] as number[], stop: [] as number[] };
  return {
    add({ kind, delay }: TouchOutcome) {
      count[kind]++;
      // firstTouch sets a delay for these two kinds, which is what the assertion relies on.
      if (kind === 'target' || kind === 'stop') delays[kind].push(delay!);
    },
    cohort(): OutcomeCohort {
      // Unfilled trades are left out of the share of wins, while ambiguous and open ones stay in
      // and count as not won. The returned counts are the live object, so take the cohort after
      // the last add.
      const entered = count.target + count.stop + count.ambiguous + count.open;
      return {
        count,
        entered,
        total: entered + count.unfilled,
        duration: durations([...delays.target, ...delays.stop]),
        confidence: wilsonInterval(count.target, entered),
      };
    },
    targetDuration: () => durations(delays.target),
    stopDuration: () => durations(delays.stop),
  };
}

function checkQuery(query: OutcomeQuery, dailyBias: DailyBiasIndex | undefined): void {
  const { riskAtr, rewardAtr, offsetAtr, durationMs, asOf, side } = query;
  const isValid =
    [riskAtr, rewardAtr, offsetAtr, durationMs, asOf].every(Number.isFinite) &&
    riskAtr > 0 &&
    rewardAtr > 0 &&
    durationMs >= shortestTrade &&
    durationMs <= longestTrade &&
    Math.abs(side) === 1;
  if (!isValid) throw new Error('Paramètres statistiques invalides.');
  if (query.biasFrame !== '1d') return;
  // A missing direction is undefined, which is not in the list, so it is refused as well.
  if (!dailyBias || ![-1, 0, 1].includes(query.biasDirection!))
    throw new Error('Le régime journalier clôturé est requis pour cette comparaison.');
}

/** Whether the market had moved in the trade's direction before an entry. */
function hasMomentum(data: ImportedNqArchive, row: number, atr: number, query: OutcomeQuery): boolean {
  const { momentumLookbackMs, momentumMinAtr = 0, side } = query;
  if (momentumLookbackMs === undefined) return true;
  const { time, c, gaps, scale } = data;
  const second = time[row] - momentumLookbackMs / 1000;
  const earlier = firstRowFrom(time, second);
  // The exact earlier minute must exist, with no unexpected gap since then; otherwise the move
  // can't be measured and the case is dropped.
  if (time[earlier] !== second || gaps[earlier] !== gaps[row]) return false;
  // A sell after a fall of 6 points has moved +6 its way; with an ATR of 10 and a minimum of 0.5
  // it needs 5 and passes.
  return (side * (c[row] - c[earlier])) / scale >= momentumMinAtr * atr;
}

/**
 * How trades like the asked one ended wherever the archive shows a market like the present one, at the same half hour.
 * Newer cases are counted first, and no two overlap: each reserves the time to enter and the time to hold.
 */
export function queryHistory(
  data: ImportedNqArchive,
  index: ArchiveIndex,
  query: OutcomeQuery,
  dailyBias?: DailyBiasIndex,
): OutcomeSample {
  checkQuery(query, dailyBias);
  const { side, durationMs, asOf, direction, band, slot, splitAt } = query;
  const { rsiMin = Number.NEGATIVE_INFINITY, rsiMax = Number.POSITIVE_INFINITY } = query;
  const { time, c, scale, metadata } = data;
  const isBiased = query.biasFrame === '1d';
  const archiveEnd = (time[time.length - 1] + 60) * 1000;
  const all = createTally();
  const training = createTally();
  const validation = createTally();
  // No case may end after this. It starts at the question's own moment or the archive's end and
  // moves back with each counted case.
  let latestEnd = Math.min(asOf, archiveEnd);
  let excluded = 0;
  let first: number | undefined;
  let last: number | undefined;

  // The index must be in rising order of time for this walk to go from newest to oldest.
  for (let entry = index.index.length - 1; entry >= 0; entry--) {
    if (index.slot[entry] !== slot || index.direction[entry] !== direction || index.band[entry] !== band)
      continue;
    // An RSI of NaN fails this test even without limits, so such a moment is never counted.
    if (!(index.rsi[entry] > rsiMin && index.rsi[entry] < rsiMax)) continue;
    const row = index.index[entry];
    // The trade begins when the row's minute has ended, because its close is the reference price.
    const start = (time[row] + 60) * 1000;
    const end = start + 2 * durationMs;
    // A case that straddles the split belongs to neither side and is skipped, so training never
    // sees prices from the validation period.
    if (end > latestEnd || (splitAt !== undefined && start < splitAt && end > splitAt)) continue;
    if (isBiased && dailyBiasAt(dailyBias!, start) !== query.biasDirection) continue;
    const atr = index.atr[entry];
    if (!hasMomentum(data, row, atr, query)) continue;

    // Distances are rescaled to the past market: at a price of 100 with an ATR of 10, a sell
    // risking 1.5 ATR has its stop at 115.
    const price = c[row] / scale + query.offsetAtr * atr;
    const trade = {
      side,
      entry: price,
      stop: price - side * query.riskAtr * atr,
      target: price + side * query.rewardAtr * atr,
      seconds: durationMs / 1000,
    };
    const outcome = firstTouch(data, row, trade, asOf / 1000);
    // An undecided case is reported but reserves no time, so an older one that overlaps it can
    // still count.
    if (!outcome) {
      excluded++;
      continue;
    }
    all.add(outcome);
    if (splitAt !== undefined) (start < splitAt ? training : validation).add(outcome);
    latestEnd = start;
    first = start;
    // The walk goes backwards, so the newest start is set once, while first is overwritten until
    // the oldest remains.
    last ??= start;
  }

  return {
    ...all.cohort(),
    targetDuration: all.targetDuration(),
    stopDuration: all.stopDuration(),
    excluded,
    coverage: { start: metadata.start, end: metadata.end, bars: time.length },
    first,
    last,
    criteria: {
      frame: index.minutes,
      direction,
      band,
      slot,
      normalization: 'ATR 14',
      overlap: false,
      ...(isBiased && {
        biasFrame: '1d',
        biasDirection: query.biasDirection,
      }),
    },
    fullArchive: true,
    ...(splitAt !== undefined && {
      training: training.cohort(),
      validation: validation.cohort(),
      splitAt,
    }),
  };
}
