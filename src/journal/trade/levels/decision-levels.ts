import { spokenDuration } from '../../arguments/spoken-forms';
import { audioNumber } from '../../formats';
import { minimumPotCases } from '../../statistics/comparable-windows';
import { formatElapsed } from '../../statistics/elapsed';
import { oddsOfTouching } from '../../statistics/touch-odds';
import type { BiasStudy, OutcomeSample, TouchDeadline } from '../../statistics/types';
import type { DecisionLevel, ReadyProjection, TradeIdea, TradeSide } from '../types';

/** A target and the stop that goes with it. */
export interface LevelPair {
  target: DecisionLevel;
  stop: DecisionLevel;
}

/** The three pairs of a projection, the nearest first. */
export function levelPairs({ levels }: ReadyProjection): LevelPair[] {
  const ofKind = (kind: DecisionLevel['kind']) =>
    levels
      .filter(level => level.kind === kind)
      .map(({ tag, price }): DecisionLevel => ({ tag, kind, price }));
  const stops = ofKind('stop');
  return ofKind('target').map((target, index) => ({ target, stop: stops[index] }));
}

/** How long something usually took, as it is spoken and as it is written. */
function timeTexts(median: number | undefined): Pick<DecisionLevel, 'delay' | 'delayLabel'> {
  if (median === undefined || !Number.isFinite(median)) return {};
  return { delay: spokenDuration(median) || 'moins d’une seconde', delayLabel: formatElapsed(median) };
}

function barTexts(median: number | undefined): Pick<DecisionLevel, 'delay' | 'delayLabel'> {
  if (median === undefined || !Number.isFinite(median)) return {};
  const count = audioNumber(median);
  return { delay: `${count} bougie${median > 1 ? 's' : ''}`, delayLabel: `${count} b.` };
}

/** Where and for how long past touches are counted. */
export interface TouchQuestion {
  study: BiasStudy;
  entry: number;
  deadline: TouchDeadline;
  /** Only markets with this bias are comparable; a trade in a range asks for no bias. */
  bias?: TradeSide;
  accepts?(index: number): boolean;
}

/** Adds to the levels how often and how soon prices as far away were touched; nothing with too few cases. */
export function touchedPairs(
  pairs: readonly LevelPair[],
  { study, entry, deadline, bias, accepts }: TouchQuestion,
): { pairs: readonly LevelPair[]; cases?: number } {
  const prices = pairs.flatMap(({ target, stop }) => [target.price, stop.price]);
  const odds = oddsOfTouching(study, entry, prices, deadline, { accepts });
  const isEnough = odds && odds.total >= minimumPotCases && (bias === undefined || odds.bias === bias);
  if (!isEnough) return { pairs };
  const { total, levels, elapsed } = odds;
  const counted = (level: DecisionLevel, place: number): DecisionLevel => {
    const { hits, median } = levels[place];
    return { ...level, probability: hits / total, ...(elapsed ? timeTexts(median) : barTexts(median)) };
  };
  return {
    cases: total,
    pairs: pairs.map(({ target, stop }, index) => ({
      target: counted(target, 2 * index),
      stop: counted(stop, 2 * index + 1),
    })),
  };
}

/** Adds to each pair which of both the archive saw first; a pair that it hasn't counted yet tells nothing. */
export function archivedPairs(
  pairs: readonly LevelPair[],
  idea: TradeIdea,
  readSample: (idea: TradeIdea) => OutcomeSample | undefined,
): LevelPair[] {
  return pairs.map(({ target, stop }) => {
    const sample = readSample({ ...idea, target: target.price, stop: stop.price });
    if (!sample || sample.entered < minimumPotCases) return { target, stop };
    const { entered, count, targetDuration, stopDuration } = sample;
    const delays = (duration: typeof targetDuration) =>
      duration && duration.count >= minimumPotCases ? timeTexts(duration.median) : {};
    return {
      target: {
        ...target,
        probability: count.target / entered,
        probabilityLabel: 'TP avant SL',
        ...delays(targetDuration),
      },
      stop: {
        ...stop,
        probability: count.stop / entered,
        probabilityLabel: 'SL avant TP',
        ...delays(stopDuration),
      },
    };
  });
}
