import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import { isNqHistoryContract } from '../archive/nq-contract';
import { areSame, keepClosedMinutes } from '../closed-minutes';
import { readNqStudyFalseBreaks } from './false-breaks';
import { readNqStudyFibonacci } from './fibonacci';
import { nqStudyWithHistory, studyHorizon } from './history';
import { atrLookup, factualMinutes, fiveMinuteCandles, isFormingFact } from './minutes';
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
  const kinds = new Set<string>();
  return candidates
    .filter(({ triggerTime, signalTime = triggerTime }) => signalTime <= now && now - signalTime < freshFor)
    .sort((a, b) => b.triggerTime - a.triggerTime)
    .filter(
      ({ setup, variant, side }) => !kinds.has(setup + variant + side) && kinds.add(setup + variant + side),
    );
}

function detect(closed: readonly Bar[], current: Bar | undefined, now: number, tickSize?: number) {
  const calendar = studyCalendar();
  const session = calendar.sessionAt(now);
  if (!session) return { patterns: [], hasMinutes: false };
  const candles = fiveMinuteCandles(
    current && isFormingFact(current, minute, now) ? [...closed, current] : closed,
    now,
  );
  const options = { ...calendar, now, tickSize, atr5mAt: atrLookup(candles.closed) };
  const found = [
    ...readNqStudyFalseBreaks(candles, options),
    ...readNqStudyFibonacci(closed, options),
    ...readNqStudyPullbacks(closed, options),
  ];
  const hasMinutes = candles.closed.length >= 15 && now - closed.at(-1)!.time < 3 * minute;
  return { session, patterns: newestOfEach(found, now), hasMinutes };
}

/** A reader that looks again when a minute changed, and once a second at most for the forming one. */
export function createNqStudyReader(table: StudyTable = NQ_STUDY): NqStudyReader {
  const closedMinutes = keepClosedMinutes(['indicatorHistory', 'closed', 'sessionMinutes'], factualMinutes);
  const views = new Map<number | undefined, NqStudyEvidence>();
  let sample: { state: unknown; second: number; marks: unknown[] } | undefined;
  let known: { marks: unknown[]; found: ReturnType<typeof detect> } | undefined;
  return (state, source, now, request) => {
    if (!state || !isNqHistoryContract(state.contract) || !Number.isFinite(now)) return undefined;
    const bar = source?.current;
    const second = Math.floor(now / 1000);
    if (sample?.state !== state || sample.second !== second)
      sample = { state, second, marks: [bar?.time, bar?.o, bar?.h, bar?.l, bar?.c] };
    const closed = closedMinutes(source, now);
    const marks = [state, closed, ...sample.marks];
    if (!known || !areSame(known.marks, marks)) {
      known = { marks, found: detect(closed, bar, now, state.contract?.tickSize) };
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
  const { patterns, session, status, biasImpact, biasPattern } = evidence;
  return {
    ...nqStudyWithHistory(patterns, now, session, horizon, status !== 'unavailable'),
    biasImpact,
    biasPattern,
  };
}
