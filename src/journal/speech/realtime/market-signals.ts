/*
 * Turns one reading of a unit, its `LiveMoment`, into the French announcements it currently
 * supports. `marketSignals` hands the same moment to each builder; a builder answers with nothing
 * when its condition fails, and the gaps are dropped at the end. Builders keep no state, so the
 * same signal comes out on every reading while its condition lasts. Repetition is controlled
 * through `id`: it joins what makes an event distinct, such as a phase, a side or a bar time
 * passed through `eventTime`. Changing the parts of an `id` therefore changes how often something
 * counts as new.
 */
import type { ChartPattern } from '../../../chart/detectors/chart-pattern-analysis';
import { whole } from '../../../shell/formats';
import { patternCue, trendCue } from '../../analysis/visual-cues';
import { journalAudioSection } from '../../arguments/audio-sections';
import { regimeChoices } from '../../arguments/regime-choices';
import { setupStatements } from '../../arguments/setup-statements';
import { selectedSwingBreaks } from '../../arguments/swing-choices';
import { averageCrossChoices, rsiDivergenceChoices } from '../../arguments/unit-choices';
import { journalPercent, spokenPrice } from '../../formats';
import { reachOf } from '../../measures';
import type { RangeBreakout } from '../../outlook/types';
import { patternText } from '../../readings/pattern-text';
import { trendLinesText } from '../../readings/trend-lines';
import type { SessionWindowReading } from '../../session/types';
import { directionLabel, realtimeTrend } from '../../words';
import { spokenStructure } from '../report/technical-sections';
import { type LiveMoment, pictureOf, type Signal, sentences } from './moment';

/**
 * Below this many archived cases no percentages are spoken; exactly 25 is enough.
 */
const leastCases = 25;
/** Closed bars during which a figure that still forms is news. */
const formingFigureBars = 3;

/**
 * Lower case, as the word stands in the middle of a sentence.
 */
const trendWord = (direction: number) => directionLabel(direction).toLowerCase();
/**
 * The sign of the distance is dropped, so a level above the price and one below are treated alike.
 * The limit itself counts as near.
 */
const isNear = (distance: number, reach: number) => reachOf(Math.abs(distance)) <= reach;

/**
 * The candle's direction is the opposite of `trend`, hence `-trend` in the text. `forming` is part
 * of the id, so the same candle becomes a new signal once it closes, with the higher priority 78.
 */
function counterSignal({ counter, direction, eventTime }: LiveMoment): Signal | undefined {
  if (!counter) return undefined;
  const { bar, trend, forming } = counter;
  // A bias of 0 takes the second wording even when the trend is 0 too: only a real direction can
  // be said to hold.
  const bias =
    direction && direction === trend
      ? `Le biais ${realtimeTrend(direction)} tient.`
      : `Le biais technique est ${realtimeTrend(direction)}.`;
  const state = forming ? 'en cours' : 'clôturée';
  return {
    section: 'candles',
    priority: forming ? 70 : 78,
    id: ['counter', eventTime(bar.time), trend, forming].join(':'),
    text: `Bougie ${trendWord(-trend)} ${state} contre la tendance ${trendWord(trend)}. Correction possible. ${bias}`,
    title: 'Bougie contre-tendance',
    overlays: { candle: bar },
  };
}

/**
 * Provisional crossings are left out, so a crossing gets its id only once it is no longer
 * provisional.
 */
const crossingSignals = ({ row, eventTime }: LiveMoment): Signal[] =>
  averageCrossChoices(row)
    .filter(({ provisional }) => !provisional)
    .map(choice => ({
      section: 'averages',
      priority: 72,
      id: `${choice.key}:${eventTime(choice.time)}`,
      text: choice.speech!,
      overlays: pictureOf(choice),
    }));

/** What the archive knows of new extremes at this time of day. */
function swingStatistics(side: number, past: SessionWindowReading | undefined): string {
  // A missing window or history counts as three zeros. The total of 0 then ends in the empty
  // string below, before anything is divided by it.
  const counts = past?.history?.swings[side > 0 ? 1 : 0] ?? [0, 0, 0];
  const cases = counts[0] + counts[1] + counts[2];
  if (cases < leastCases) return '';
  // The first count only enters the total. With counts of 10, 20 and 10, the 40 cases give a
  // correction of 0.5 and a structure share of 0.25.
  const [, correction, structure] = counts.map(count => journalPercent(count / cases));
  return ` Sur ${whole(cases)} cas NQ du créneau ${past!.label}, à quinze minutes, correction ${correction}, seuil de structure franchi ${structure}.`;
}

/**
 * The phase and the side are in the id, so a break that moves from one phase to another is news
 * again. Unheld breaks are dropped first.
 */
const swingSignals = ({ row, eventTime }: LiveMoment, past: SessionWindowReading | undefined): Signal[] =>
  selectedSwingBreaks([row])
    .filter(({ phase }) => phase !== 'unheld')
    .map(choice => {
      const { phase, side, time, speech } = choice;
      // The archive's figures are added only on the one-minute row, and only for these two phases.
      const isAnswered = row.key === '1m' && (phase === 'reversal' || phase === 'watch');
      return {
        section: 'swingBreaks',
        priority: phase === 'reentry' || phase === 'reversal' ? 94 : 75,
        id: ['swing', phase, side, eventTime(time)].join(':'),
        text: `${speech}${isAnswered ? swingStatistics(side, past) : ''}`,
        overlays: pictureOf(choice),
      };
    });

/**
 * Needs both sources: the choice supplies the words and the picture, `regimeShift` the phase and
 * the bar. A shift that leaves `forming` gets a new id and rises from 72 to 93.
 */
function regimeSignal({ row, eventTime }: LiveMoment): Signal | undefined {
  const [choice] = regimeChoices(row);
  if (!choice || !row.regimeShift) return undefined;
  const { phase, bar } = row.regimeShift;
  return {
    section: 'regime',
    priority: phase === 'forming' ? 72 : 93,
    id: `regime:${eventTime(bar.time)}:${phase}`,
    text: `${choice.speech}.`,
    overlays: pictureOf(choice),
  };
}

/**
 * A breakout with any other status stays silent.
 */
const toldBreakouts: readonly RangeBreakout['status'][] = ['confirmed', 'reentered', 'weak-volume'];

function rangeSignal(
  { row, bar, includes, eventTime }: LiveMoment,
  breakout: RangeBreakout | undefined,
): Signal | undefined {
  // A regime shift takes the place of the breakout, but only for a trader who listens to that
  // section. With it muted, the breakout is still told.
  const isTold = row.regimeShift && includes('regime');
  if (isTold || !breakout || !toldBreakouts.includes(breakout.status)) return undefined;
  const { direction, status, text, boundary } = breakout;
  return {
    section: 'range',
    priority: 81,
    id: ['range', eventTime(bar.time), direction, status].join(':'),
    text: sentences(text),
    title: 'Bornes du range',
    overlays: { lines: boundary === undefined ? [] : [{ price: boundary }] },
  };
}

/**
 * Gives at most one statement: the newest that has speech and whose section is listened to. A
 * newer one without speech doesn't hide an older one.
 */
function conceptSignal({ row, now, intervalMs, includes, eventTime }: LiveMoment): Signal | undefined {
  const statement = setupStatements(row)
    .filter(({ time, direction, reactionState: state }) => {
      // The age must be under one bar and not in the future. With bars of 60,000 ms, an age of
      // 59,999 passes and 60,000 doesn't.
      const isNew = time !== undefined && time <= now && now - time < intervalMs;
      return isNew && direction && (state === undefined || state === 'confirmed');
    })
    .sort((a, b) => b.time! - a.time!)
    .find(each => each.speech && includes(journalAudioSection(each)));
  if (!statement) return undefined;
  return {
    section: journalAudioSection(statement),
    priority: 84,
    id: `ict:${statement.key}:${eventTime(statement.time)}`,
    text: sentences(statement.speech!),
    overlays: pictureOf(statement),
  };
}

/**
 * A figure with a direction wins over one that still has none, wherever they stand in `patterns`;
 * within each kind the first match is taken.
 */
function figureSignal({ row, last, eventTime }: LiveMoment): Signal | undefined {
  const { patterns = [], averageSource } = row;
  const brokenAt = ({ time, anchorTime }: ChartPattern) => time ?? anchorTime;
  // `at(-3)` is the third closed bar from the end. With fewer than three bars the limit is
  // Infinity, and no figure without a direction passes.
  const since = averageSource?.closed.at(-formingFigureBars)?.time ?? Infinity;
  const figure =
    patterns.find(pattern => pattern.direction && brokenAt(pattern) >= (last?.time ?? Infinity)) ??
    patterns.find(pattern => !pattern.direction && pattern.anchorTime >= since);
  if (!figure) return undefined;
  const { name, direction } = figure;
  return {
    section: 'patterns',
    priority: direction ? 83 : 38,
    id: ['pattern', name, direction, eventTime(brokenAt(figure))].join(':'),
    text: patternText(figure, true),
    overlays: patternCue(row, figure),
  };
}

/**
 * The last closed bar is required because it dates the id: a release that lasts is a new signal
 * with each closed bar.
 */
function squeezeSignal({ row, last, eventTime }: LiveMoment): Signal | undefined {
  const { squeeze } = row;
  if (!squeeze?.ready || !squeeze.released || !last) return undefined;
  return {
    section: 'squeeze',
    priority: 63,
    id: `squeeze:${eventTime(last.time)}`,
    text: sentences(squeeze.text),
    title: 'TTM Squeeze',
  };
}

function divergenceSignal({ row, last, eventTime }: LiveMoment): Signal | undefined {
  const [choice] = rsiDivergenceChoices(row);
  if (!choice || !last) return undefined;
  // The id is dated by the row's first divergence, so a choice must exist only when that list has
  // an entry.
  return {
    section: 'rsi',
    priority: 61,
    id: `divergence:${eventTime(row.rsiDivergences![0].last.time)}`,
    text: sentences(choice.speech!),
    overlays: pictureOf(choice),
  };
}

function trendLineSignal({ row, price, tickSize, eventTime }: LiveMoment): Signal | undefined {
  const { trendLines, candle } = row;
  if (!trendLines) return undefined;
  const { outside, lines, signature } = trendLines;
  // Inside the lines, the price has to come within one tick of one of them; outside, the distance
  // no longer matters.
  if (!outside && !lines.some(({ level }) => isNear(price - level, tickSize))) return undefined;
  const crossing = outside && candle?.forming ? ' Franchissement en cours, clôture à confirmer.' : '';
  return {
    section: 'trendLines',
    priority: 57,
    id: ['trend-lines', signature, ...lines.map(({ second }) => eventTime(second.time))].join(':'),
    text: `${sentences(trendLinesText(trendLines))}${crossing}`,
    overlays: trendCue(row),
  };
}

/**
 * Speaks when the price is outside the channel or within a tick of a bound. The id changes with
 * the half, with leaving or re-entering, and with each closed bar.
 */
function channelSignal({ row, price, tickSize, last, bar, eventTime }: LiveMoment): Signal | undefined {
  const { channel } = row.priceLevels ?? {};
  if (!channel) return undefined;
  const { high, low, middle, location } = channel;
  const isOutside = price > high || price < low;
  if (!isOutside && !isNear(price - high, tickSize) && !isNear(price - low, tickSize)) return undefined;
  // The middle decides which bound is named. In a channel from 100 to 110 with its middle at 105,
  // a price of 110 names the upper bound and 100 the lower.
  const isUpper = price >= middle;
  const bound = isUpper ? `haute du canal à ${spokenPrice(high)}` : `basse du canal à ${spokenPrice(low)}`;
  return {
    section: 'range',
    priority: 53,
    id: ['channel', isUpper, isOutside, eventTime((last ?? bar).time)].join(':'),
    text: `Prix ${location}. Borne ${bound}.`,
    title: 'Canal de prix',
    overlays: { lines: [low, middle, high].map(level => ({ price: level })) },
  };
}

function structureSignal({ row, eventTime }: LiveMoment): Signal | undefined {
  // `flatMap` filters and narrows in one step: a pivot needs a label and a finite price. One valid
  // pivot is enough for a signal.
  const pivots = [row.structure?.high, row.structure?.low].flatMap(pivot =>
    pivot?.label && Number.isFinite(pivot.price) ? [pivot] : [],
  );
  if (!pivots.length) return undefined;
  return {
    section: 'structure',
    priority: 48,
    id: ['pivots', ...pivots.map(({ time }) => eventTime(time))].join(':'),
    text: `Structure ${spokenStructure(row)}.`,
    title: 'Structure confirmée',
    overlays: { lines: pivots.map(({ price, time, label }) => ({ price, time, label })) },
  };
}

/**
 * The word must end after its four letters: "VWAP +1" goes to its own section, "vwaps" to volume.
 */
const volumeSection = (name: string) => (/^vwap\b/i.test(name) ? 'vwap' : 'volume');

function volumeSignal(moment: LiveMoment): Signal | undefined {
  const { row, realtime, price, tickSize, last, bar, includes, eventTime } = moment;
  // With a tick of 0.25 and a range of 10, the reach is the larger of 0.75 and 2, so 2. Without a
  // range the three ticks remain.
  const reach = Math.max(3 * tickSize, 0.2 * (row.range ?? 0));
  // Takes the first matching level in list order, not the nearest.
  const level = realtime.volumes.find(
    volume => isNear(volume.price - price, reach) && includes(volumeSection(volume.name)),
  );
  if (!level) return undefined;
  const { name: label, price: at } = level;
  return {
    section: volumeSection(label),
    priority: 44,
    id: ['volume', label, eventTime((last ?? bar).time)].join(':'),
    text: `Le prix teste le ${label} à ${spokenPrice(at)}.`,
    title: label,
    overlays: { lines: [{ price: at, label }] },
  };
}

/** What has just happened on the candles of the unit. */
export function marketSignals(
  moment: LiveMoment,
  breakout: RangeBreakout | undefined,
  past: SessionWindowReading | undefined,
): Signal[] {
  // The order is that of this list; `priority` isn't used for sorting here.
  return [
    counterSignal(moment),
    ...crossingSignals(moment),
    ...swingSignals(moment, past),
    regimeSignal(moment),
    rangeSignal(moment, breakout),
    conceptSignal(moment),
    figureSignal(moment),
    squeezeSignal(moment),
    divergenceSignal(moment),
    trendLineSignal(moment),
    channelSignal(moment),
    structureSignal(moment),
    volumeSignal(moment),
  ].filter(signal => signal !== undefined);
}
