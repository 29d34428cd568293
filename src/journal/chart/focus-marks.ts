import { highlight } from '../../chart/layers/figures';
import { type ChartFacts, type ChartInput, type LevelMark, ranks } from '../../chart/types';
import type { ChartLevel } from '../../market-time/types';
import { decimal } from '../../shell/formats';
import type { ProtectionLevel, VisualCue } from '../types';
import type { ShownFocus } from './focus';

const targetColor = '#79e4ba';
const stopColor = '#ff808f';
const chanceFormat = decimal({ style: 'percent', maximumFractionDigits: 1 });

function guideMark(level: ProtectionLevel): LevelMark {
  const { tag, price, distanceLabel, probability, probabilityLabel = 'POT', delayLabel } = level;
  const chance = probability !== undefined && `${probabilityLabel} ${chanceFormat(probability)}`;
  const label = [tag, distanceLabel, chance, delayLabel].filter(Boolean).join(' · ');
  const color = tag.startsWith('TP') ? targetColor : stopColor;
  return { rank: ranks.spokenTargets, line: 'under', level: { label, price, color, kind: 'target-stop' } };
}

/** The stops and targets of a focus, unless the journal's own card has withdrawn their side. */
export function guideMarks(cue: VisualCue | undefined, { blockedSides }: ChartFacts): LevelMark[] {
  const { decision, protectionLevels } = cue ?? {};
  if (decision && blockedSides?.has(decision.side === 'buy' ? 1 : -1)) return [];
  return (protectionLevels ?? decision?.levels ?? []).map(guideMark);
}

/** Whether a focus on the chart's own forecast speaks of the unit on screen, and still holds. */
function isForecastOf({ recognitionForecast: forecast, frame }: VisualCue, { unitKey, now }: ChartInput) {
  if (!forecast) return frame === unitKey;
  const { asOf, horizon } = forecast;
  return forecast.frame === unitKey && asOf <= now && now < asOf + horizon * 60_000;
}

/** The targets of a spoken chart forecast, each price once. */
export function forecastMarks({ cue: focus, live }: ShownFocus, input: ChartInput): LevelMark[] {
  if (!focus || focus.forecastKind === 'pot') return [];
  const isOther = focus.forecastKind === 'recognition' && !isForecastOf(focus, input);
  const levels = new Map<number, ChartLevel>();
  for (const { kind, price, tag, label = '', color = highlight } of (isOther ? live.slice(1) : live).flatMap(
    ({ lines = [] }) => lines,
  ))
    if (kind === 'recognition-target' && Number.isFinite(price) && !levels.has(price))
      levels.set(price, { label, tag, price, color, kind: 'forecast' });
  return [...levels.values()].map(level => ({ rank: ranks.forecast, line: 'none', level }));
}

/** The prices of a picture that the scale must hold. */
export function focusPrices(cue: VisualCue, withCandle: boolean): number[] {
  const { lines = [], averages = [], pivots = [], zone, candlestick, rsiDivergence, candle } = cue;
  const prices = [...lines, ...averages, ...pivots].map(({ price }) => price);
  if (zone) prices.push(zone.low, zone.high);
  if (candlestick) prices.push(candlestick.low, candlestick.high);
  if (rsiDivergence) prices.push(rsiDivergence.first.price, rsiDivergence.last.price);
  if (candle && withCandle) prices.push(candle.l, candle.h);
  return prices.filter(Number.isFinite);
}
