/*
 * Compares what a unit shows now with what was remembered of it and words the differences as
 * French texts with a tone. unitMemory reduces a row to plain comparable values, and unitEvents
 * hands the row with both memories to a list of small tellers, which answer with an empty list
 * when nothing is new. Nothing is stored here: the caller keeps the memory of one pass and gives
 * it back as the earlier one at the next. A unit without an earlier trend direction is left to
 * observedTrend.
 */
import { number } from '../../shell/formats';
import { unusualRatio } from '../analysis/history-analysis';
import { stretchChoice } from '../arguments/stretch-choice';
import { activity, candleText, extremesText, formatRatio } from '../arguments/texts';
import { extremesTone, textTone } from '../arguments/tones';
import { patternText } from '../readings/pattern-text';
import type { JournalRow } from '../types';

/** Something that has just changed. */
export interface JournalEvent {
  text: string;
  tone: string;
}

/** What the last live pass saw of a unit: only what differs from it is told. */
export interface UnitMemory {
  /**
   * A new bar time lets a reversal, an RSI exit, an unusual activity or a divergent candle be told
   * again, even if its state is unchanged.
   */
  barTime?: number;
  /** 1 for an unusual range, 2 for an unusual volume, 3 for both. */
  activity: number;
  trend?: string;
  direction?: number;
  stretch?: string;
  rsiSide?: number;
  rsiExit?: number;
  bandSide?: number;
  isDivergent: boolean;
  /** Side to which an active reversal turns. */
  reversal?: number;
  /**
   * Keys from brokenPatterns and testedLevels: plain strings, so that two passes can be compared
   * although their row objects differ.
   */
  patterns: readonly string[];
  testedLevels: readonly string[];
  trendAnchors?: string;
  trendOutside?: number | false;
}

/**
 * Patterns without a direction are dropped. The time in the key makes the same pattern at a later
 * moment count as a new one.
 */
const brokenPatterns = ({ patterns = [] }: JournalRow) =>
  patterns
    .filter(({ direction }) => direction)
    .map(pattern => ({ pattern, key: [pattern.name, pattern.time, pattern.direction].join(':') }));

/**
 * With the count in the key, one more test of the same price gives a new key and so a new event.
 */
const testedLevels = ({ priceLevels }: JournalRow) =>
  (priceLevels?.levels ?? []).map(level => ({
    level,
    key: [level.field, level.price, level.count].join(':'),
  }));

/** What has to be known of a unit to tell what changes next. */
export function unitMemory(row: JournalRow): UnitMemory {
  const { bar, rangeRatio, volumeRatio, trend, direction, stretch, extremes, candle, shortReversal } = row;
  // A missing ratio fails its comparison and adds 0, which is why the non-null marks do no harm.
  // An unusual range with an ordinary volume gives 1, both together give 3.
  return {
    barTime: bar?.time,
    activity: (rangeRatio! >= unusualRatio ? 1 : 0) + (volumeRatio! >= unusualRatio ? 2 : 0),
    trend,
    direction,
    stretch: stretch?.state,
    rsiSide: extremes?.rsiSide,
    rsiExit: extremes?.rsiExit,
    bandSide: extremes?.bandSide,
    isDivergent: Boolean(candle?.divergent),
    reversal: shortReversal?.active ? shortReversal.reversal : undefined,
    patterns: brokenPatterns(row).map(({ key }) => key),
    testedLevels: testedLevels(row).map(({ key }) => key),
    trendAnchors: row.trendLines?.anchors,
    trendOutside: row.trendLines?.outside,
  };
}

/**
 * The earlier memory is absent at the first sight of a unit, and each teller decides for itself
 * whether that means silence or news. Undefined entries are filtered out by unitEvents.
 */
type Teller = (
  row: JournalRow,
  now: UnitMemory,
  before?: UnitMemory,
) => readonly (JournalEvent | undefined)[];

const tellStretch: Teller = (row, now, before) => {
  // Entering the "active" state is passed over in silence; another new state is told if its choice
  // has a text meant for speech.
  if (!now.stretch || now.stretch === before?.stretch || now.stretch === 'active') return [];
  const choice = stretchChoice(row, row.stretchHigher);
  return choice?.speech ? [{ text: `${row.label} · ${choice.text}`, tone: textTone(choice.direction) }] : [];
};

const tellReversal: Teller = (row, now, before) => {
  const side = now.reversal;
  // One telling per bar and side: the same reversal is repeated when it is still active on the
  // next bar.
  if (!side || (now.barTime === before?.barTime && side === before?.reversal)) return [];
  const name = `Retournement ${side > 0 ? 'haussier' : 'baissier'}`;
  const ratios = `Volatilité ${formatRatio(row.rangeRatio)} · Volume ${formatRatio(row.volumeRatio)}`;
  const text = `${row.label} · ${name} · ${ratios}. Poids renforcé dans le biais général.`;
  return [{ text, tone: textTone(side, row.strength) }];
};

/**
 * With no earlier memory the filter lets everything through, so directed patterns are told at
 * first sight, unlike tested levels.
 */
const tellPatterns: Teller = (row, _, before) =>
  brokenPatterns(row)
    .filter(({ key }) => !before?.patterns.includes(key))
    .map(({ pattern }) => ({
      text: `${row.label} · ${patternText(pattern)}`,
      tone: textTone(pattern.direction),
    }));

const tellTrendLines: Teller = (row, now, before) => {
  const { trendOutside: side, trendAnchors } = now;
  // Sides are compared only while the lines keep their anchors. After the lines are redrawn,
  // another side may come from the new lines and not from a move of the price, so it is remembered
  // without being told.
  if (!side || trendAnchors !== before?.trendAnchors || side === before?.trendOutside) return [];
  return [{ text: `${row.label} · ${row.trendLines!.position}.`, tone: textTone(side) }];
};

/**
 * At first sight the tests already counted are old news; they enter the memory and just later ones
 * are told.
 */
const tellTestedLevels: Teller = (row, _, before) =>
  before
    ? testedLevels(row)
        .filter(({ key }) => !before.testedLevels.includes(key))
        .map(({ level: { field, price, count } }) => ({
          text: `${row.label} · ${field === 'l' ? 'Support' : 'Résistance'} ${number(price)} · ${count} tests confirmés.`,
          tone: 'neutral',
        }))
    : [];

const tellExtremes: Teller = ({ label, extremes }, now, before) => {
  if (!extremes) return [];
  const { rsiSide, rsiExit, bandSide, barTime } = now;
  // An exit is an event of its bar, so it is fresh when it differs from the last one or when the
  // bar has changed.
  const isExit = Boolean(rsiExit) && (rsiExit !== before?.rsiExit || barTime !== before?.barTime);
  // A return to side 0 is silent; entering a zone, or jumping straight to the opposite one, is
  // told.
  const isBeyond = (side: number | undefined, earlier: number | undefined) => side && side !== earlier;
  if (!isExit && !isBeyond(rsiSide, before?.rsiSide) && !isBeyond(bandSide, before?.bandSide)) return [];
  // The exit is blanked unless it is fresh; otherwise an RSI or band event later in the same bar
  // would repeat it.
  const text = extremesText({ ...extremes, rsiExit: isExit ? rsiExit : undefined });
  return [{ text: `${label} · ${text}.`, tone: extremesTone(extremes) }];
};

const tellActivity: Teller = (row, now, before) => {
  // The mask keeps just the flags that were not set before: from 1 to 3 it leaves 2, so the volume
  // is news, while from 3 to 1 it leaves 0 and nothing is said. A new bar makes everything new
  // again.
  const isNew = now.barTime !== before?.barTime || (now.activity & ~(before?.activity ?? 0)) !== 0;
  const text = isNew && activity(row);
  return text ? [{ text, tone: textTone(Math.sign(row.bar!.c - row.bar!.o)) }] : [];
};

const tellTrend: Teller = ({ label, trend = '', direction, strength }, _, before) => {
  // The whole trend text is compared, so another strength in the same direction is told as well.
  // Both directions must be known, since a change needs something to change from.
  if (direction === undefined || before?.direction === undefined || trend === before.trend) return [];
  const name = trend === 'Range' ? 'latérale (range)' : trend.toLowerCase();
  return [{ text: `${label} · La tendance devient ${name}.`, tone: textTone(direction, strength) }];
};

/** A candle that has turned against its trend: the first thing to read of a pass. */
const tellCandle: Teller = ({ label, candle }, now, before) => {
  // Stays quiet while the divergence lasts within one bar, and speaks again if it still holds on
  // the next.
  if (!now.isDivergent || (before?.isDivergent && now.barTime === before.barTime)) return [];
  return [{ text: `${label} · ${candleText(candle)}.`, tone: textTone(candle?.side) }];
};

/**
 * Their order here is the order in which the events of one pass are told.
 */
const tellers: readonly Teller[] = [
  tellStretch,
  tellReversal,
  tellPatterns,
  tellTrendLines,
  tellTestedLevels,
  tellExtremes,
  tellActivity,
  tellTrend,
];

/** What changed in a unit since it was seen last; candles against their trend apart, which are told first. */
export function unitEvents(
  row: JournalRow,
  now: UnitMemory,
  before: UnitMemory | undefined,
): { candle: readonly JournalEvent[]; others: readonly JournalEvent[] } {
  const tell = (teller: Teller) => teller(row, now, before).filter(event => event !== undefined);
  return { candle: tell(tellCandle), others: tellers.flatMap(tell) };
}

/** The trend of a unit that is seen for the first time; nothing when it was known. */
export function observedTrend({ label, trend = '', direction }: JournalRow, before?: UnitMemory) {
  // Complements tellTrend: this speaks when no earlier direction is known, tellTrend when one is,
  // so the same trend is not told by both.
  if (direction === undefined || before?.direction !== undefined) return undefined;
  return trend === 'Range' ? `${label} en range` : `${label} ${trend.toLowerCase()}`;
}
