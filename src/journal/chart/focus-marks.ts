/*
 * Translates a cue into what the price axis needs: labelled marks for its stops and targets, and
 * the bare prices that the scale has to include. Both exported functions only read their
 * arguments, so they can run in any order within a plan.
 */
import { type ChartFacts, type LevelMark, ranks } from '../../chart/types';
import { decimal } from '../../shell/formats';
import type { ProtectionLevel, VisualCue } from '../types';

const targetColor = '#79e4ba';
const stopColor = '#ff808f';
const chanceFormat = decimal({ style: 'percent', maximumFractionDigits: 1 });

function guideMark(level: ProtectionLevel): LevelMark {
  const { tag, price, distanceLabel, probability, probabilityLabel = 'POT', delayLabel } = level;
  // The test is against `undefined`, so a probability of 0 is still written; a missing one becomes
  // `false` and is filtered out of the label.
  const chance = probability !== undefined && `${probabilityLabel} ${chanceFormat(probability)}`;
  const label = [tag, distanceLabel, chance, delayLabel].filter(Boolean).join(' · ');
  const color = tag.startsWith('TP') ? targetColor : stopColor;
  return { rank: ranks.spokenTargets, line: 'under', level: { label, price, color, kind: 'target-stop' } };
}

/** The stops and targets of a focus, unless the journal's own card has withdrawn their side. */
export function guideMarks(cue: VisualCue | undefined, { blockedSides }: ChartFacts): LevelMark[] {
  const { decision, protectionLevels } = cue ?? {};
  // Only a cue with a decision can be withdrawn here; protection levels without one pass whatever
  // sides are blocked.
  if (decision && blockedSides?.has(decision.side === 'buy' ? 1 : -1)) return [];
  // An empty list of protection levels still wins over the decision's levels, since `??` only
  // skips null and undefined.
  return (protectionLevels ?? decision?.levels ?? []).map(guideMark);
}

/** The prices of a picture that the scale must hold. */
export function focusPrices(cue: VisualCue, withCandle: boolean): number[] {
  const { lines = [], averages = [], pivots = [], zone, candlestick, rsiDivergence, candle } = cue;
  const prices = [...lines, ...averages, ...pivots].map(({ price }) => price);
  if (zone) prices.push(zone.low, zone.high);
  if (candlestick) prices.push(candlestick.low, candlestick.high);
  if (rsiDivergence) prices.push(rsiDivergence.first.price, rsiDivergence.last.price);
  if (candle && withCandle) prices.push(candle.l, candle.h);
  // One NaN would spoil any minimum or maximum taken over these prices.
  return prices.filter(Number.isFinite);
}
