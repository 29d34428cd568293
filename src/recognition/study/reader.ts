/*
 * Runs the three detectors on live market data and caches what they find. Work is split by how
 * often it can change: readClosed handles what closed minutes settle, detect adds the forming
 * minute and the false breaks, and the table is joined once per horizon. The reader that
 * createNqStudyReader returns holds these caches in its closure, so one instance should be kept
 * across calls.
 */
import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import { isNqHistoryContract } from '../archive/nq-contract';
import { areSame, keepClosedMinutes } from '../closed-minutes';
import { readNqStudyFalseBreaks } from './false-breaks';
import { readNqStudyFibonacci } from './fibonacci';
import { nqStudyWithHistory, studyHorizon } from './history';
import { atrLookup, bucket, factualMinutes, fiveMinuteCandles, isFormingFact } from './minutes';
import { readNqStudyPullbacks } from './pullbacks';
import { studyCalendar } from './sessions';
import { NQ_STUDY, type StudyTable } from './table';
import type { NqStudyEvidence, NqStudyPattern } from './types';

const freshFor = 15 * minute;

/** Reads the study for a horizon in minutes; nothing for a contract that isn't of the NQ family. */
export type NqStudyReader = (
  state: Pick<MarketState, 'contract'> | undefined,
  minuteSource: BarSeries | undefined,
  now: number,
  request: number,
) => NqStudyEvidence | undefined;

/** The newest fresh event of each kind. */
function newestOfEach(candidates: NqStudyPattern[], now: number): NqStudyPattern[] {
  // Sorting comes before this set is filled, so the newest event of a setup, variant and side
  // stays. `add` returns the set, which is truthy and lets the event through.
  const kinds = new Set<string>();
  return candidates
    .filter(({ triggerTime, signalTime = triggerTime }) => signalTime <= now && now - signalTime < freshFor)
    .sort((a, b) => b.triggerTime - a.triggerTime)
    .filter(
      ({ setup, variant, side }) => !kinds.has(setup + variant + side) && kinds.add(setup + variant + side),
    );
}

/** What the closed minutes alone decide: it holds for the whole minute. */
function readClosed(lists: readonly Bar[][], now: number) {
  const calendar = studyCalendar();
  const session = calendar.sessionAt(now);
  const minutes = session ? factualMinutes(lists, now) : [];
  // The forming candle is left out here, because detect builds it again with the running minute.
  const { closed } = fiveMinuteCandles(minutes, now);
  const options = { ...calendar, now, atr5mAt: atrLookup(closed) };
  // Fifteen closed candles are the fewest that give a smoothed ATR. That check comes first in
  // `hasMinutes`, so the last minute is known to exist when its age is read.
  return {
    calendar,
    session,
    closed,
    running: minutes.filter(({ time }) => time >= now - (now % bucket)),
    found: [...readNqStudyFibonacci(minutes, options), ...readNqStudyPullbacks(minutes, options)],
    hasMinutes: closed.length >= 15 && now - minutes.at(-1)!.time < 3 * minute,
  };
}

function detect(
  settled: ReturnType<typeof readClosed>,
  bar: Bar | undefined,
  now: number,
  tickSize?: number,
) {
  const { calendar, session, closed, running, found, hasMinutes } = settled;
  // The minutes of the running bucket are enough here; the closed candles come from the settled
  // part.
  const { current } = fiveMinuteCandles(
    bar && isFormingFact(bar, minute, now) ? [...running, bar] : running,
    now,
  );
  const breaks = readNqStudyFalseBreaks({ closed, current }, { ...calendar, now, tickSize });
  return { session, patterns: newestOfEach([...breaks, ...found], now), hasMinutes };
}

/** A reader that looks again when a minute changed, and once a second at most for the forming one. */
export function createNqStudyReader(table: StudyTable = NQ_STUDY): NqStudyReader {
  const closedMinutes = keepClosedMinutes(['indicatorHistory', 'closed', 'sessionMinutes'], readClosed);
  // Keyed by the measured horizon, so requests that round down to the same one share a view.
  const views = new Map<number | undefined, NqStudyEvidence>();
  let sample: { state: unknown; second: number; marks: unknown[] } | undefined;
  let known: { marks: unknown[]; found: ReturnType<typeof detect> } | undefined;
  return (state, source, now, request) => {
    if (!state || !isNqHistoryContract(state.contract) || !Number.isFinite(now)) return undefined;
    const bar = source?.current;
    const second = Math.floor(now / 1000);
    // Within one second the first prices seen for a state object stand; later ticks don't cause a
    // new detection.
    if (sample?.state !== state || sample.second !== second)
      sample = { state, second, marks: [bar?.time, bar?.o, bar?.h, bar?.l, bar?.c] };
    const closed = closedMinutes(source, now);
    // `now` isn't among the marks, so the last result serves on while the state, the closed
    // minutes and the sampled prices stay the same.
    const marks = [state, closed, ...sample.marks];
    if (!known || !areSame(known.marks, marks)) {
      known = { marks, found: detect(closed, bar, now, state.contract?.tickSize) };
      // These views were built from the previous detection and would otherwise outlive it.
      views.clear();
    }
    const { patterns, session, hasMinutes } = known.found;
    const key = studyHorizon(request);
    if (!views.has(key))
      views.set(key, nqStudyWithHistory(patterns, now, session, request, hasMinutes, table));
    return views.get(key);
  };
}

/** The journal's evidence at another horizon, with the effect that it had on the bias. */
export function studyAtHorizon(evidence: NqStudyEvidence, now: number, horizon: number): NqStudyEvidence {
  // The readings go in again as patterns, and their counts are overwritten for the new horizon. An
  // 'unavailable' status is carried over, since it can't be worked out from the patterns.
  const { patterns, session, status, biasImpact, biasPattern } = evidence;
  return {
    ...nqStudyWithHistory(patterns, now, session, horizon, status !== 'unavailable'),
    biasImpact,
    biasPattern,
  };
}
