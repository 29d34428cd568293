/*
 * Turns the readings on a unit's journal row into chart choices: a key, a French text, often a cue
 * for the chart, and a direction where the reading takes a side. A missing reading gives an empty
 * list, except that missing figures and divergences are answered by a status line.
 * `technicalChoices` and `extremeChoices` join the results of smaller helpers in a fixed order,
 * and average cues are passed as functions so that the chart work waits. Nothing here keeps state,
 * so the functions can be called in any order.
 */
import type { SqueezeRiskReading } from '../../market-time/indicators/squeeze-risk';
import type { RsiDivergence } from '../../market-time/structure/rsi-divergence';
import { number } from '../../shell/formats';
import {
  candleCue,
  chartChoice,
  patternCue,
  priceLinesCue,
  regressionCue,
  structureCue,
  trendCue,
  visualCue,
} from '../analysis/visual-cues';
import { ratioFormat, signed, spokenPrice } from '../formats';
import type { AverageCrossing } from '../readings/average-crossings';
import type { ExtremesReading } from '../readings/extremes';
import { patternStatus, patternText } from '../readings/pattern-text';
import { trendLinesText } from '../readings/trend-lines';
import type { ChartChoice, CueAverage, JournalRow } from '../types';
import { directionLabel, realtimeTrend, rsiZoneName } from '../words';
import { averageCue, unitAverages } from './average-choices';
import { failedExtremeChoices, swingBreakChoices } from './swing-choices';
import { candleText, distanceText } from './texts';
import { sessionVwapChoice } from './vwap-choices';

/** The last candle of a unit. */
export function candleChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row?.candle) return [];
  const text = candleText(row.candle);
  const visual = candleCue(row, text);
  // The alignment is worked out with the cue and repeated on the choice, where it can be read
  // without opening the cue.
  const { candleAlignment } = visual;
  return [{ ...chartChoice('candle', text, visual, row.candle.side), candleAlignment }];
}

/** The trend lines of a unit; lines that cross speak for no side. */
export function trendChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row?.trendLines) return [];
  const { lines, outside } = row.trendLines;
  // A lone line stands in for the second one, so it is compared with itself and its own direction
  // becomes the slope.
  const [first, second = first] = lines;
  const slope = first.direction === second.direction ? first.direction : 0;
  // `outside` has three meanings here. `false` silences the lines, a side other than 0 wins over
  // the slope, and 0 or undefined leaves the slope to decide. With lines of directions 1 and -1
  // the slope is 0, yet an `outside` of 1 still gives 1. The strict comparison keeps 0 apart from
  // `false`.
  const direction = outside === false ? 0 : outside || slope;
  return [chartChoice('trends', trendLinesText(row.trendLines), trendCue(row), direction)];
}

/**
 * Words one crossing twice, in short for the screen and in sentences for the voice, and draws both
 * averages at the bar where they crossed.
 */
function averageCrossChoice(row: JournalRow, crossing: AverageCrossing): ChartChoice {
  const { family, short, long, left, right, direction, bar, provisional } = crossing;
  const status = provisional ? 'en cours · à confirmer' : 'confirmé en clôture';
  const text = `Croisement ${family} ${short}/${long} ${realtimeTrend(direction)} · ${status}`;
  const action = direction > 0 ? 'au-dessus de' : 'sous';
  const speech = `${family} ${short} passe ${action} ${family} ${long}. Croisement ${provisional ? 'en cours, à confirmer' : 'confirmé en clôture'}.`;
  const { time } = bar;
  const visual = visualCue(row, text, {
    candle: bar,
    fitLevels: true,
    summary: [speech],
    lines: [
      { price: left, label: `${family} ${short}`, time, color: '#ffd776' },
      { price: right, label: `${family} ${long}`, time, color: '#c7adff' },
    ],
  });
  // The key holds `provisional`, so a crossing under way and the same one confirmed at the close
  // are two different choices, such as `average-cross:EMA:10:20:true` and
  // `average-cross:EMA:10:20:false`. The factor is the family in lower case.
  return {
    ...chartChoice(`average-cross:${family}:${short}:${long}:${provisional}`, text, visual, direction),
    speech,
    time,
    provisional,
    audioSection: 'averages',
    argument: { factors: [family.toLowerCase()], frame: row.key },
  };
}

/** The averages of a unit that have just changed sides. */
export function averageCrossChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  return row?.averageCrossings?.map(crossing => averageCrossChoice(row, crossing)) ?? [];
}

/**
 * The lengths asked for; the text names those that `unitAverages` gives back for the row.
 */
const shownLengths = [10, 20, 50];

/** The averages of one family that a unit has; the chart's bars are only gathered when they are drawn. */
function averagesChoice(
  row: JournalRow,
  family: CueAverage['family'],
  vote: number | undefined,
): ChartChoice[] {
  // The label and the cue are built from the same request, so the chart is asked for the lengths
  // that the text was made from.
  const wanted = { [family]: shownLengths };
  const lengths = unitAverages(row, wanted).map(({ length }) => length);
  if (!lengths.length) return [];
  return [chartChoice(family, `${family} ${lengths.join(' / ')}`, () => averageCue(row, wanted), vote)];
}

/**
 * The text shows the slope, but the side is the regression's vote in the bias. Without a vote the
 * slope is still shown, with no direction.
 */
function regressionChoice(row: JournalRow): ChartChoice[] {
  if (!row.regression) return [];
  const text = `Régression · ${signed(row.regression.slope)} pt/bougie`;
  return [chartChoice('regression', text, regressionCue(row), row.biasVotes?.regression)];
}

function structureChoice(row: JournalRow): ChartChoice[] {
  // A missing pivot, or one without a label, drops out here. If the high alone has a label, the
  // text names just that one.
  const labels = [row.structure?.high, row.structure?.low].flatMap(pivot => pivot?.label ?? []);
  if (!labels.length) return [];
  // A vote may be a fraction, while a choice takes a side: -0.5 becomes -1, and a missing vote
  // becomes 0.
  const direction = Math.sign(row.biasVotes?.structure ?? 0);
  return [chartChoice('structure', `Structure ${labels.join(' / ')}`, structureCue(row), direction)];
}

/** What the averages, the VWAP, the swings and the regression of a unit say. */
export function technicalChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row) return [];
  // The SMA's vote has its own field on the row, whereas the EMA's is among the votes of the bias.
  // The session VWAP comes as one choice or undefined, so it is wrapped and filtered to fit the
  // lists around it.
  return [
    ...averagesChoice(row, 'SMA', row.smaVote),
    ...averagesChoice(row, 'EMA', row.biasVotes?.ema),
    ...averageCrossChoices(row),
    ...[sessionVwapChoice(row)].filter(choice => choice !== undefined),
    ...failedExtremeChoices(row),
    ...swingBreakChoices(row),
    ...regressionChoice(row),
    ...structureChoice(row),
  ];
}

/**
 * The phrases that depend on the kind and direction of a divergence. The title opens the text and
 * the speech and also labels the cue.
 */
interface DivergenceWords {
  title: string;
  /** What the RSI did meanwhile, and what that means. */
  movement: string;
  conclusion: string;
}

/**
 * The direction is the side that the divergence favours, so the price moved the other way: above
 * 0, it is a fall that the RSI did not back. That is why the first title says "Baisse" for an
 * upward direction.
 */
function divergenceWords({ kind, direction }: RsiDivergence): DivergenceWords {
  const isUp = direction > 0;
  if (kind !== 'regular')
    return {
      title: `${isUp ? 'Baisse' : 'Hausse'} non confirmée par le RSI`,
      movement: 'reste presque stable',
      conclusion: 'Le momentum ne confirme pas le nouveau niveau de prix.',
    };
  // In a regular divergence the RSI moves against the price. For direction 1 the price makes a
  // lower low while the RSI rises.
  return {
    title: `Divergence RSI ${directionLabel(direction).toLowerCase()}`,
    movement: isUp ? 'monte' : 'baisse',
    conclusion: isUp
      ? 'La baisse perd de son élan. Un rebond ou un retournement haussier est à surveiller.'
      : 'La hausse perd de son élan. Une correction ou un retournement baissier est à surveiller.',
  };
}

/**
 * Compares two pivots of the price with the RSI at each. Field `h` means two highs; another value
 * is worded as two lows.
 */
function rsiDivergenceChoice(row: JournalRow, rsiDivergence: RsiDivergence): ChartChoice {
  const { field, first, last, kind, direction } = rsiDivergence;
  const { title, movement, conclusion } = divergenceWords(rsiDivergence);
  const isHigh = field === 'h';
  const strengths = [ratioFormat(first.rsi), ratioFormat(last.rsi)];
  const text = [
    title,
    `${isHigh ? 'Sommets' : 'Creux'} ${number(first.price)} → ${number(last.price)}`,
    `RSI 14 ${strengths.join(' → ')}`,
    'pivots clôturés',
  ].join(' · ');
  const landmark = isHigh ? 'sommet plus haut' : 'creux plus bas';
  const speech = [
    `${title}.`,
    `Le prix fait un ${landmark}, de ${spokenPrice(first.price)} à ${spokenPrice(last.price)}.`,
    `Le RSI ${movement}, de ${strengths.join(' à ')}.`,
    conclusion,
    'Les deux pivots sont confirmés par deux bougies clôturées à droite.',
  ].join(' ');
  const visual = visualCue(row, title, { rsiDivergence });
  // A divergence that is not regular is told but takes no side, although its direction still
  // chooses the words of the title.
  const side = kind === 'regular' ? direction : 0;
  // The key names the field alone, so one on the highs and one on the lows stay apart, while a
  // later one on the same field takes over the key.
  return { ...chartChoice(`rsi-divergence:${field}`, text, visual, side), speech };
}

/** The new extremes of a unit that its RSI did not follow. */
export function rsiDivergenceChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  return row?.rsiDivergences?.map(divergence => rsiDivergenceChoice(row, divergence)) ?? [];
}

function rsiChoice(row: JournalRow, { oscillator, rsiSide, rsiExit }: ExtremesReading): ChartChoice[] {
  // Compared with null because 0 is a valid RSI that a plain truth test would drop. The choice
  // gets no direction: an extreme zone is described, not counted for a side.
  if (oscillator === null) return [];
  const exit = rsiExit ? ` · sortie de ${rsiZoneName(rsiExit)}` : '';
  const text = `RSI ${ratioFormat(oscillator)} · ${rsiZoneName(rsiSide)}${exit}`;
  return [chartChoice('rsi', text, visualCue(row, text))];
}

function bandsChoice(row: JournalRow, { bands, bandSide }: ExtremesReading): ChartChoice[] {
  // A side of 0 means a price within the bands and must still be shown, hence the test for
  // undefined.
  if (!bands || bandSide === undefined) return [];
  const { lower, upper } = bands;
  const place = bandSide > 0 ? 'au-dessus' : bandSide < 0 ? 'en dessous' : 'dans les bandes';
  const visual = priceLinesCue(row, `Bollinger · ${number(lower)} à ${number(upper)}`, lower, upper);
  return [chartChoice('bollinger', `Bollinger · ${place}`, visual, bandSide)];
}

/** How far the price is from the longest averages that the unit has. */
function distanceChoices(row: JournalRow, { distances }: ExtremesReading): ChartChoice[] {
  // Takes the last entry as the longest length, so it depends on the reading listing its distances
  // from short to long.
  const longest = distances.at(-1);
  if (!longest) return [];
  const { length } = longest;
  return (['EMA', 'SMA'] as const).flatMap(family => {
    const distance = family === 'EMA' ? longest.ema : longest.sma;
    // One family can lack an average of this length; the other is still shown.
    if (!distance) return [];
    const text = `${family} ${length} ${distanceText(distance)}`;
    const visual = () => averageCue(row, { [family]: [length] });
    // The side is that of the price against the average: 12.5 points give 1, -3 give -1.
    return [chartChoice(`distance:${family}`, text, visual, Math.sign(distance.points))];
  });
}

/** How stretched a unit is: its RSI, its Bollinger bands and its distance from the averages. */
export function extremeChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  // Without extremes the divergences are left out here too; `rsiDivergenceChoices` still gives
  // them by itself.
  if (!row?.extremes) return [];
  const divergences = rsiDivergenceChoices(row);
  // Used when there is no divergence to list. It tells a search that found none from a history too
  // short to search.
  const status = row.rsiDivergenceReady
    ? 'Aucune divergence RSI confirmée'
    : 'Divergence RSI · historique insuffisant';
  return [
    ...rsiChoice(row, row.extremes),
    ...(divergences.length ? divergences : [chartChoice('rsi-divergence-status', status)]),
    ...bandsChoice(row, row.extremes),
    ...distanceChoices(row, row.extremes),
  ];
}

/** The Elliott waves and the squeeze of a unit, where the trader follows them. */
export function waveChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row) return [];
  const { elliott, squeeze } = row;
  const choices: ChartChoice[] = [];
  if (elliott) {
    const { text, points } = elliott;
    const lines = points.map(({ time, price, label }) => ({
      time,
      price,
      label: `Elliott ${label} · indicatif`,
      color: '#bba3ff',
    }));
    // Without points there is nothing to draw. The text is kept, but the choice has no cue and is
    // marked as not available.
    const visual = lines.length ? visualCue(row, text, { lines }) : undefined;
    choices.push({
      ...chartChoice('elliott', text, visual, elliott.direction),
      available: lines.length > 0,
    });
  }
  if (squeeze) {
    const { text, ready } = squeeze;
    // Until the squeeze is ready its direction is withheld, so an unfinished reading pushes to no
    // side.
    const direction = ready ? squeeze.direction : 0;
    choices.push({ ...chartChoice('squeeze', text, visualCue(row, text), direction), available: ready });
  }
  // The separators of the screen text become full stops for the voice: "A · B" is spoken as "A.
  // B".
  return choices.map(choice => ({ ...choice, speech: choice.text?.replaceAll(' · ', '. ') }));
}

/** The chart figures of a unit, or why there are none. */
export function patternChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row?.patterns?.length) return [chartChoice('status', patternStatus(row))];
  // The index keeps two figures of the same name apart, as `name:0` and `name:1`. The key
  // therefore changes when a figure moves in the list.
  return row.patterns.map((pattern, index) =>
    chartChoice(
      `${pattern.name}:${index}`,
      patternText(pattern),
      patternCue(row, pattern),
      pattern.direction,
    ),
  );
}

/** How often such a calm market made a large move soon after; it speaks for no side. */
export function squeezeRiskArgument(
  risk: Pick<SqueezeRiskReading, 'text'> | undefined,
  live = true,
): ChartChoice | undefined {
  if (!risk?.text) return undefined;
  const stale = ' · Dernière situation disponible : cotation périmée ou flux interrompu.';
  // An old reading is kept but says that it is old, both on the screen and aloud, since the two
  // share this text.
  const text = live ? risk.text : `${risk.text}${stale}`;
  return { ...chartChoice('squeeze-risk', text), speech: text };
}
