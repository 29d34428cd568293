import type { Bar } from '../../market-time/types';
import type { JournalSettings, VoteStrength } from '../types';
import { candleFrameWindow, frameDuration } from '../unit-window';
import { continuationAverages } from './averages';
import { continuationOutcome } from './continuation/continuation';
import { trendRegime } from './trend-regime';
import type { BiasCase, BiasStudy, TrendRegime } from './types';
import { volatilityHistory } from './volatility';

/** Closed bars that the journal sees at each bar of a study. */
export const studyWindow = 80;

/** Fewest comparable cases from which a share of reversals is shown. */
export const minimumReversalCases = 25;

/** Bars read before the first case, so that the age of the trend is known. */
const runIn = 31;
/** Longest distance of two bars that follow each other, in bars. */
const maximumGap = 1.5;

/** What the journal said at a bar. */
export interface BarScore {
  direction?: number;
  strength: VoteStrength;
}

/** The journal's technical reading of closed bars, at a price and a time. */
export type BiasScorer = (
  closed: readonly Bar[],
  settings?: JournalSettings,
) => (key: string, price: number, time: number) => BarScore;

/** How far back a study looks. */
export interface StudyReach {
  /** Bars in which cases are counted. */
  caseLimit: number;
  /** Bars more in which touches of a price are counted. */
  extraBars: number;
}

/** A study that is being made, bar by bar. */
export interface StudyProgress {
  study: BiasStudy;
  /** What the journal said, by place of the bar. */
  scores: (BarScore | undefined)[];
  /** Reads the next bar; false once the study is complete. */
  advance(): boolean;
}

/** The length of a unit whose bars follow each other without a pause; the day and the week have none. */
const steadyLength = (key: string) => (key === '1d' || key === 'week' ? undefined : frameDuration(key));

/** Begins the study of closed bars. `score` tells what the journal said at the end of the bar at a place. */
export function beginStudy(
  key: string,
  bars: readonly Bar[],
  score: (index: number, time: number) => BarScore,
  { caseLimit, extraBars }: StudyReach,
): StudyProgress {
  const averages = continuationAverages(bars);
  const directions: (number | undefined)[] = [];
  const potCases: Pick<BiasCase, 'index' | 'direction'>[] = [];
  const cases: BiasCase[] = [];
  const length = steadyLength(key);
  const study: BiasStudy = {
    key,
    pending: bars.length >= studyWindow,
    bars,
    averages,
    volatility: volatilityHistory(bars),
    directions,
    potCases,
    cases,
    maximumGap: length && maximumGap * length,
  };
  const scores: (BarScore | undefined)[] = [];
  const { endFor } = candleFrameWindow(key, bars);
  const caseStart = Math.max(studyWindow, bars.length - caseLimit);
  const touchStart = Math.max(studyWindow, caseStart - extraBars);
  const first = Math.max(studyWindow - 1, touchStart - runIn);
  let next = first;
  let age = 0;
  let regime: TrendRegime | undefined;

  function addCases(index: number, previous: BarScore, { direction }: BarScore): void {
    const before = bars[index - 1];
    const bar = bars[index];
    if (previous.direction === undefined || direction === undefined) return;
    if (!Number.isFinite(bar.h + bar.l + bar.c + before.c)) return;
    const side = previous.direction;
    potCases.push({ index: index - 1, direction: side });
    if (index < caseStart || !side) return;
    const change = bar.c - before.c;
    cases.push({
      index: index - 1,
      direction: side,
      strength: previous.strength,
      reversal: direction === -side,
      up: Math.max(0, bar.h - before.c),
      down: Math.max(0, before.c - bar.l),
      change,
      regime,
      continued: direction === side && change * side > 0,
      outcome: continuationOutcome(averages, index - 1, before, bar, side, direction),
    });
  }

  function readBar(index: number): void {
    const bar = bars[index];
    const current = score(index, endFor(bar));
    const { direction } = current;
    const previous = scores[index - 1];
    scores[index] = current;
    directions[index] = direction;
    const before = bars[index - 1];
    const follows =
      previous !== undefined &&
      bar.contractCode === before.contractCode &&
      (study.maximumGap === undefined || bar.time - before.time <= study.maximumGap);
    if (follows && index >= touchStart) addCases(index, previous, current);
    if (!direction) age = 0;
    else age = follows && previous.direction === direction ? age + 1 : 1;
    regime = trendRegime(averages, index, bar.c, direction, age);
  }

  return {
    study,
    scores,
    advance() {
      if (next < bars.length) readBar(next++);
      if (next < bars.length) return true;
      // The trend may be older than the first bar that was read.
      study.regime = regime && { ...regime, limited: age === bars.length - first };
      study.pending = false;
      return false;
    },
  };
}

/** The cases of a study in which the bias was the same, and how many of them turned on the next bar. */
export function comparableCases(
  study: BiasStudy,
  direction: number | undefined,
  strength: VoteStrength | undefined,
): { cases: readonly BiasCase[]; reversed: number } {
  const cases = study.cases.filter(each => each.direction === direction && each.strength === strength);
  return { cases, reversed: cases.filter(({ reversal }) => reversal).length };
}
