/*
 * Picks up to two things worth a trader's notice from the unit rows and the market around them.
 * Moves and stretches each send their best candidate, whatever the price; levels of the market and
 * of setups join only when a price and a positive tick size are known. They share one scale of
 * scores, so a move can be weighed against a level. Candidates are then taken from the best down,
 * passing over a level too near to one already kept.
 */
import { number } from '../../shell/formats';
import { unusualRatio } from '../analysis/history-analysis';
import { visualCue } from '../analysis/visual-cues';
import { setupStatements } from '../arguments/setup-statements';
import { stretchChoice } from '../arguments/stretch-choice';
import { formatRatio } from '../arguments/texts';
import { ratioFormat } from '../formats';
import { reachOf } from '../measures';
import type { GapZone } from '../readings/setups';
import type { JournalLevel, JournalRow, PriceBounds, VisualCue } from '../types';
import { commentaryFrames, spokenFrame } from '../units';
import { realtimeTrend } from '../words';
import type { Highlight } from './types';

/** The market around the units of the general horizon. */
export interface GeneralMarket {
  /**
   * Without a finite price and a positive tickSize, the day levels and the confluence are ignored.
   */
  price?: number;
  tickSize?: number;
  dayLevels?: readonly Pick<JournalLevel, 'price' | 'label'>[];
  confluence?: PriceBounds;
}

/**
 * Events alone can't exceed this, as there is at most one move and one stretch.
 */
const highlightCount = 2;
const shortKeys = new Set(commentaryFrames.filter(({ isShort }) => isShort).map(({ key }) => key));
const higherKeys = new Map(commentaryFrames.map(({ key, higher }) => [key, higher]));

/** The first of the highlights with the best score. */
function best(highlights: readonly Highlight[]): readonly Highlight[] {
  return highlights.toSorted((a, b) => b.score - a.score).slice(0, 1);
}

/** A wide bar on high volume of a short unit. */
function moveHighlight(row: JournalRow): Highlight | undefined {
  const { key, bar, candle, shortReversal, candleSequence, rangeRatio, volumeRatio } = row;
  const isReversal = Boolean(shortReversal?.active);
  // An active reversal sets the side, even against the candle. Without one, a candle that has no
  // side gives no highlight.
  const direction = isReversal ? shortReversal!.reversal : candle?.side;
  // The negated test also drops a row whose ratios are undefined, since comparing them gives
  // false.
  if (!direction || !(rangeRatio! >= unusualRatio && volumeRatio! >= unusualRatio)) return undefined;
  const isFollowed =
    candleSequence?.available &&
    candleSequence.strength === 'strong' &&
    candleSequence.direction === direction &&
    candleSequence.confirmsBreakout;
  // A bar that is still forming stays open even when a strong sequence follows it. A reversal is
  // never open, so it needs no such sequence.
  const isOpen = !isReversal && (Boolean(candle?.forming) || !isFollowed);

  const side = direction > 0 ? 'haussière' : 'baissière';
  let label = 'Impulsion';
  let move = `${label} ${side}`;
  if (isReversal) {
    label = 'Retournement';
    move = `${label} ${realtimeTrend(direction)}`;
  } else if (isOpen) {
    label = 'Reprise à confirmer';
    move = `Reprise ${side} à confirmer`;
  }
  const ratios = `Volatilité ${formatRatio(rangeRatio)} · Volume ${formatRatio(volumeRatio)}`;
  const frame = spokenFrame(row.label);
  const id = `${label}:${key}:${direction}`;
  // A reversal is worth 6, a followed impulse 4 and an open move 2. The extra 0.5 lets a 5m move
  // win over one of the same sort on another unit.
  return {
    id,
    key: id,
    direction,
    score: (isReversal ? 6 : isOpen ? 2 : 4) + (key === '5m' ? 0.5 : 0),
    text: `${move} ${frame} · ${ratios}`,
    speech: `${move} sur ${frame}. Volatilité ${ratioFormat(rangeRatio)} fois la moyenne, volume ${ratioFormat(volumeRatio)} fois.`,
    visual: visualCue(row, `${move} · ${ratios}`, { candle: bar }),
  };
}

/**
 * All four lie above an open move and below a reversal.
 */
const stretchScores = { confirmed: 5.4, exit: 5, extreme: 4.3, active: 4 } as const;

/** How far a unit has run below its average. */
function stretchHighlight(row: JournalRow, rows: readonly JournalRow[]): Highlight | undefined {
  const { state } = row.stretch ?? {};
  const higherKey = higherKeys.get(row.key);
  const higher = rows.find(({ key }) => key === higherKey);
  // Without a state there is nothing to choose. The higher row may be absent and is then passed on
  // as undefined.
  const choice = state && stretchChoice(row, higher);
  if (!choice) return undefined;
  const key = `stretch:${row.key}`;
  return {
    ...choice,
    id: `${key}:${state}`,
    key,
    text: `${row.label} · ${choice.text}`,
    score: stretchScores[state],
  };
}

/** A price or a zone that may lie near enough to be a highlight. */
interface NearbyLevel {
  /**
   * Names the level without its prices. It becomes the highlight's key, while the highlight's own
   * id adds low and high, so the key stays the same when the level moves.
   */
  id: string;
  /**
   * The worth before closeness to the price adds up to 2.
   */
  score: number;
  /**
   * Equal to high for a single price; a level that lacks either bound is dropped.
   */
  low?: number;
  high?: number;
  label: string;
  row?: JournalRow;
  time?: number;
  direction?: number;
  /** Its own picture and sentence. */
  visual?: Highlight['visual'];
  speech?: string;
}

function levelHighlight(
  { id, score, low, high, label, row, time, direction = 0, visual, speech }: NearbyLevel,
  price: number,
  radius: number,
): Highlight | undefined {
  // The sum is finite only if both bounds are, so one test covers NaN and infinity in either.
  if (low === undefined || high === undefined || !Number.isFinite(low + high)) return undefined;
  // Clamps the price into the zone: for 99.5 to 100.5, a price of 100 gives itself and a distance
  // of 0, while 101 gives 100.5 and a distance of 0.5.
  const nearest = Math.min(high, Math.max(low, price));
  const distance = Math.abs(price - nearest);
  if (reachOf(distance) > radius) return undefined;
  const isPrice = low === high;
  const level = isPrice ? number(low) : `${number(low)} à ${number(high)}`;
  const proximity = distance ? 'près du prix' : 'au prix actuel';
  const overlay: VisualCue = isPrice ? { lines: [{ time, price: low }] } : { zone: { time, low, high } };
  // Closeness adds 2 at the price and falls evenly to 0 at the radius, so a level worth 3 scores 4
  // halfway. The radius must be above 0, which the caller ensures with its floor of 8 ticks.
  return {
    id: `${id}:${low}:${high}`,
    key: id,
    direction,
    score: score + 2 * (1 - distance / radius),
    nearest,
    text: `${label} · ${level} · ${proximity}`,
    speech: speech ?? `${label} à ${level}, ${proximity}.`,
    visual: visual ?? visualCue(row, `${label.split(' · ')[0]} · ${level}`, overlay),
  };
}

/** What a mark of the structure is worth; liquidity that still rests there is worth the least. */
const conceptScores: Partial<Record<string, number>> = {
  CHoCH: 4.25,
  'Liquidity Sweeps': 4.25,
  BOS: 3.5,
  'Order Block': 2.75,
};
const restingScore = 1.75;

/** The setups of a unit; those of the long units are worth a little more. */
function setupLevels(row: JournalRow): readonly NearbyLevel[] {
  if (!row.setups) return [];
  const { breakout, fvg, ifvg } = row.setups;
  const frame = spokenFrame(row.label);
  // Falls by 0.075 for each place in commentaryFrames: the first unit gets 0.6, the third 0.45.
  const frameWeight = 0.6 - 0.075 * commentaryFrames.findIndex(({ key }) => key === row.key);
  const levels: NearbyLevel[] = [];
  // Compared with undefined because 0 is a valid index.
  if (breakout?.retestIndex !== undefined) {
    const { level, direction, time } = breakout;
    const side = realtimeTrend(direction);
    levels.push({
      id: `retest:${row.key}:${side}`,
      score: 3.75 + frameWeight,
      low: level,
      high: level,
      label: `Retest ${side} confirmé · ${frame}`,
      row,
      time,
      direction,
    });
  }
  const addGap = (name: string, score: number, gap: GapZone | undefined) => {
    if (!gap) return;
    const { low, high, time, bullish } = gap;
    const direction = bullish ? 1 : -1;
    const side = realtimeTrend(direction);
    const id = `${name}:${row.key}:${side}`;
    const label = `${name} ${side} · ${frame}`;
    levels.push({ id, score: score + frameWeight, low, high, label, row, time, direction });
  };
  addGap('IFVG', 2.5, ifvg);
  addGap('FVG', 1.5, fvg);
  for (const statement of setupStatements(row)) {
    // A statement with just a price uses it for both bounds and is treated as a single price. With
    // no price at all the bounds stay undefined, and levelHighlight drops the level.
    const { key, concept, signature, price, low = price, high = price, text = '' } = statement;
    // A reaction at a block is told by its own argument.
    if (!concept || signature) continue;
    levels.push({
      id: `${key}:${row.key}`,
      score: (conceptScores[concept] ?? restingScore) + frameWeight,
      low,
      high,
      label: `${text.split(' · ')[0]} · ${frame}`,
      row,
      time: statement.time,
      direction: statement.direction,
      visual: statement.visual,
      speech: `${statement.speech} sur ${frame}.`,
    });
  }
  return levels;
}

function marketLevels({ dayLevels = [], confluence }: GeneralMarket): readonly NearbyLevel[] {
  const days = dayLevels.map(({ label, price }) => ({
    id: label,
    score: 3,
    low: price,
    high: price,
    label: label === 'High of Day' ? 'Plus haut du jour' : 'Plus bas du jour',
  }));
  if (!confluence) return days;
  const { low, high } = confluence;
  // The zone starts one point above the day's levels, so it wins at the same distance.
  return [{ id: 'confluence', score: 4, low, high, label: 'Zone de confluence' }, ...days];
}

/** The two things that a trader should notice right now: a move, a stretch, or levels close to the price. */
export function generalHighlights(
  rows: readonly JournalRow[],
  market: GeneralMarket = {},
): readonly Highlight[] {
  const { price, tickSize = 0 } = market;
  const short = rows.filter(({ key }) => shortKeys.has(key));
  // Each sort is cut to its best before the levels join, so several moves can't take both places.
  const events = [
    ...best(short.flatMap(row => moveHighlight(row) ?? [])),
    ...best(rows.flatMap(row => stretchHighlight(row, rows) ?? [])),
  ];
  // No radius can be worked out here, so the events go out as they are, the move before the
  // stretch whatever their scores.
  if (price === undefined || !Number.isFinite(price) || !(tickSize > 0)) return events;

  const hasRange = ({ range }: JournalRow) => range! > 0;
  // The 5m range is preferred; another short unit with a positive range stands in.
  const usual = rows.find(row => row.key === '5m' && hasRange(row)) ?? short.find(hasRange);
  // Half the usual range, capped at 0.1 % of the price, but at least 8 ticks. At a price of 20000
  // with a tick of 0.25 and a range of 30, min(15, 20) = 15 beats the floor of 2. Without a usual
  // range the floor applies.
  const radius = Math.max(8 * tickSize, Math.min(0.5 * (usual?.range ?? 0), 0.001 * Math.abs(price)));
  const levels = [...marketLevels(market), ...rows.flatMap(setupLevels)];
  const candidates = [...events, ...levels.flatMap(level => levelHighlight(level, price, radius) ?? [])];

  // A fifth of the radius, but at least two ticks: a radius of 15 with a tick of 0.25 gives
  // max(0.5, 3) = 3.
  const apart = Math.max(2 * tickSize, 0.2 * radius);
  const kept: Highlight[] = [];
  // The order matters: going from the best down keeps the better of two close levels.
  for (const highlight of candidates.sort((a, b) => b.score - a.score)) {
    // A highlight without nearest, such as a move, gives NaN here and the comparison is false, so
    // it neither hides a level nor is hidden by one.
    const isTold = kept.some(({ nearest }) => Math.abs(nearest! - highlight.nearest!) <= apart);
    if (!isTold) kept.push(highlight);
    if (kept.length === highlightCount) break;
  }
  return kept;
}
