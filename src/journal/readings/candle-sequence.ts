/*
 * Grades how convincingly the newest closed candles of one colour follow through, and words the
 * result in French. The bars are first reduced to an unbroken tail of closed candles, each is
 * measured against its own range, and the last one sets the direction. A last candle that closes
 * at its open gives a neutral reading; otherwise the tail is scored on bodies, closes, extremes,
 * breakout, rejection and volume. Input that is partial, too old or badly configured gives one
 * shared unavailable result. Nothing is remembered between calls.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { barLength, continuesRun, nextBarStart } from '../bar-succession';
import type { JournalSource } from '../types';
import { hasSoundPrices } from './observed-bar';

/** The shape of one closed candle; ratios are shares of its range. */
export interface CandleFeature {
  bar: Bar;
  time: number;
  end: number;
  direction: number;
  range: number;
  body: number;
  bodyRatio: number;
  upperWickRatio: number;
  lowerWickRatio: number;
  /** 0 at the low, 1 at the high. */
  closeLocation: number;
  /**
   * Set for a body of up to 15 % of the range, and for a candle without range. A doji can still
   * have a direction, and the grade does not read this flag.
   */
  doji: boolean;
}

/** A long wick against the run that no later close has passed. */
export interface WickRejection {
  /**
   * Opposite to the run: -1 for an upper wick in a rising one.
   */
  direction: number;
  side: 'upper' | 'lower';
  level: number;
  time: number;
  bar: Bar;
  resolved: false;
}

/** How the last candle moved the extremes. */
export interface SequenceStructure {
  higherHigh: boolean;
  higherLow: boolean;
  lowerHigh: boolean;
  lowerLow: boolean;
  /**
   * Signed by the run: a close going from 103 to 101 counts as +2 in a falling one.
   */
  closeProgress: number;
  referenceHigh?: number;
  referenceLow?: number;
}

/** How well the latest closed candles of one colour follow through. It describes them and foretells nothing. */
export interface CandleSequence {
  available: boolean;
  direction: number;
  strength: 'unavailable' | 'neutral' | 'weak' | 'moderate' | 'strong';
  /** From 0 to 100. */
  score: number;
  label: string;
  text: string;
  speech: string;
  /**
   * Length of the one-coloured run at the end, which can be shorter than `bars`; 0 in a neutral
   * reading.
   */
  count: number;
  confirmsBreakout: boolean;
  /** What is left of the candles' vote in the same direction, from 0 to 1. */
  voteMultiplier: number;
  /** The score was never measured against what followed. */
  calibrated: false;
  reasons: readonly string[];
  bars: readonly Bar[];
  features: readonly CandleFeature[];
  latest?: Bar;
  /**
   * End of the latest candle read, which can lie before the `now` that was asked for.
   */
  asOf?: number;
  rejection?: WickRejection;
  volumeRatio?: number;
  structure?: SequenceStructure;
}

export interface CandleSequenceOptions {
  /** Time of the reading: no candle that ends later is read. */
  now: number;
  intervalMs?: number;
  tickSize?: number;
  /**
   * A whole number is held between 2 and 20; anything else falls back to 6.
   */
  maxBars?: number;
  /**
   * When given, it overrides the bar's own `endTime`, and the check for bars shorter than the
   * interval is left out.
   */
  endFor?(bar: Bar): number;
}

/** Candles looked at beyond those wanted, for the ones that have to be skipped. */
const spareBars = 12;
const dojiBody = 0.15;
const caution =
  'Cette lecture décrit la pression des bougies; elle ne fournit ni probabilité future ni ordre de fermeture.';

/**
 * The same object is handed to every caller, so it must not be changed. The neutral reading is
 * spread over it and takes its zero direction, score, count and multiplier from here.
 */
const unavailable: CandleSequence = {
  available: false,
  direction: 0,
  strength: 'unavailable',
  score: 0,
  label: 'Qualité des bougies indisponible',
  text: 'Qualité des bougies indisponible : attendre des clôtures valides.',
  speech: 'Qualité des bougies indisponible : attendre des clôtures valides.',
  count: 0,
  confirmsBreakout: false,
  voteMultiplier: 0,
  calibrated: false,
  reasons: ['Bougies clôturées valides insuffisantes.'],
  bars: [],
  features: [],
};

interface ClosedCandle {
  bar: Bar;
  end: number;
}

/**
 * Gives the end of a bar only if it is closed by `now`; a bar that ends exactly then counts. An
 * end that is not a number fails both comparisons and drops the bar.
 */
function barEnd(bar: Bar, { now, intervalMs = 0, endFor }: CandleSequenceOptions): number | undefined {
  let end = bar.endTime ?? bar.time + intervalMs;
  if (endFor) {
    // An `endFor` that throws costs this one bar, not the whole reading.
    try {
      end = endFor(bar);
    } catch {
      return undefined;
    }
  } else if (barLength(bar.time, end, intervalMs) < intervalMs) return undefined;
  return end > bar.time && end <= now ? end : undefined;
}

/** The last closed candles that follow each other without a gap, oldest first. */
function closedTail(
  bars: readonly Bar[],
  options: CandleSequenceOptions & { intervalMs: number },
  maxBars: number,
): ClosedCandle[] {
  const count = firstBarFrom(bars, options.now);
  let chain: ClosedCandle[] = [];
  // With 6 bars wanted, the last 18 are scanned, so a few unusable ones need not shorten the
  // result.
  for (let index = Math.max(0, count - maxBars - spareBars); index < count; index++) {
    const bar = bars[index];
    // A skipped bar does not clear the chain itself. The hole shows when the next good bar is
    // compared with the end of the previous one; if no good bar follows, the age check in
    // `assessCandleSequence` decides.
    if (!hasSoundPrices(bar) || !(bar.l > 0) || bar.partial || bar.forming) continue;
    const end = barEnd(bar, options);
    if (end === undefined) continue;
    const previous = chain[chain.length - 1];
    // The chain starts again at this bar after a gap or a change of contract, since comparing
    // highs, lows and closes across either would show moves that no candle made.
    if (
      previous &&
      (!continuesRun(previous.end, bar.time, options.intervalMs) ||
        previous.bar.contractCode !== bar.contractCode)
    )
      chain = [];
    chain.push({ bar, end });
  }
  return chain.slice(-maxBars);
}

/**
 * For an open of 100, high 104, low 99 and close 103 the range is 5: body ratio 0.6, both wicks
 * 0.2 and close location 0.8.
 */
function featureOf({ bar, end }: ClosedCandle): CandleFeature {
  const { time, o, h, l, c } = bar;
  const range = h - l;
  const body = Math.abs(c - o);
  // A candle without range would divide by zero; its shares become 0 and its close location the
  // middle, 0.5.
  const share = (part: number) => (range ? part / range : 0);
  return {
    bar,
    time,
    end,
    direction: Math.sign(c - o),
    range,
    body,
    bodyRatio: share(body),
    upperWickRatio: share(h - Math.max(o, c)),
    lowerWickRatio: share(Math.min(o, c) - l),
    closeLocation: range ? (c - l) / range : 0.5,
    doji: share(body) <= dojiBody,
  };
}

const meanOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** The newest small candle with a long wick on the run's side that the last close has not passed. */
function findRejection(
  features: readonly CandleFeature[],
  side: number,
  edge: number,
): WickRejection | undefined {
  const close = features[features.length - 1].bar.c;
  // The whole tail is searched, whatever the colour, and the last candle itself can be the one
  // that rejects. With an upper wick topping at 110 and an edge of 0.125, a last close of 110
  // leaves the rejection standing and 110.25 ends it.
  const rejecting = features.findLast(({ bar, bodyRatio, upperWickRatio, lowerWickRatio }) => {
    const wick = side > 0 ? upperWickRatio : lowerWickRatio;
    return wick >= 0.5 && bodyRatio <= 0.35 && (close - (side > 0 ? bar.h : bar.l)) * side <= edge;
  });
  if (!rejecting) return undefined;
  const { bar, time } = rejecting;
  return {
    direction: -side,
    side: side > 0 ? 'upper' : 'lower',
    level: side > 0 ? bar.h : bar.l,
    time,
    bar,
    resolved: false,
  };
}

/**
 * Compares the last candle with the one before it, whatever its colour. Moves within `edge` count
 * as equal, and a lone candle yields no progress and no extremes.
 */
function structureOf(features: readonly CandleFeature[], side: number, edge: number): SequenceStructure {
  const last = features[features.length - 1].bar;
  const previous = features[features.length - 2]?.bar;
  // Up to three candles before the last. The last is left out because a close cannot break out of
  // its own high or low.
  const recent = features.slice(-4, -1);
  return {
    higherHigh: previous !== undefined && last.h > previous.h + edge,
    higherLow: previous !== undefined && last.l > previous.l + edge,
    lowerHigh: previous !== undefined && last.h < previous.h - edge,
    lowerLow: previous !== undefined && last.l < previous.l - edge,
    closeProgress: previous ? (last.c - previous.c) * side : 0,
    referenceHigh: recent.length ? Math.max(...recent.map(({ bar }) => bar.h)) : undefined,
    referenceLow: recent.length ? Math.min(...recent.map(({ bar }) => bar.l)) : undefined,
  };
}

/** The last volume over the mean of up to five before it; nothing when one of them is unknown. */
function volumeRatioOf(features: readonly CandleFeature[]): number | undefined {
  // An unknown volume becomes 0 here and then fails the check for positive values, so one gap
  // discards the ratio. Volumes of 100, 200 and 300 followed by 300 give 1.5.
  const before = features.slice(-6, -1).map(({ bar }) => bar.v ?? 0);
  const { v } = features[features.length - 1].bar;
  if (before.length < 3 || !before.every(volume => volume > 0 && Number.isFinite(volume))) return undefined;
  return Number.isFinite(v) && v! >= 0 ? v! / meanOf(before) : undefined;
}

/** Reads the latest closed candles of one colour at `now`. */
export function assessCandleSequence(
  input: readonly Bar[] | Pick<JournalSource, 'closed' | 'partial' | 'incomplete'>,
  options: CandleSequenceOptions,
): CandleSequence {
  const { now, intervalMs = 60_000, tickSize = 0.25, maxBars = 6 } = options;
  const isSeries = 'closed' in input;
  const bars = isSeries ? input.closed : input;
  if (isSeries && (input.partial || input.incomplete)) return unavailable;
  // The comparisons are written so that a value that is not a number fails them too.
  if (!Number.isFinite(now) || !(intervalMs >= 1000 && intervalMs < Infinity)) return unavailable;
  if (!(tickSize > 0 && tickSize < Infinity)) return unavailable;

  const wanted = Number.isInteger(maxBars) ? Math.min(20, Math.max(2, maxBars)) : 6;
  const features = closedTail(bars, { ...options, intervalMs }, wanted).map(featureOf);
  const last = features[features.length - 1];
  // The last candle may be followed by at most two intervals: with one-minute bars, one that ended
  // at 10:00 still serves at 10:02 but not a millisecond later, unless `nextBarStart` puts the
  // next bar later.
  if (!last || now - nextBarStart(last.end, intervalMs) > 2 * intervalMs) return unavailable;
  const read = { bars: features.map(({ bar }) => bar), features, latest: last.bar, asOf: last.end };
  if (!last.direction) {
    const text = 'Dernière bougie indécise : la couleur ne confirme aucune force directionnelle.';
    return {
      ...unavailable,
      ...read,
      available: true,
      strength: 'neutral',
      label: 'Dernière clôture indécise',
      reasons: ['Dernière bougie sans progression entre ouverture et clôture.'],
      text,
      speech: text,
    };
  }
  // Half a tick as tolerance: a move of one full tick counts, rounding noise does not.
  return { ...read, ...grade(features, last.direction, tickSize / 2) };
}

type Grade = Omit<CandleSequence, 'bars' | 'features' | 'latest' | 'asOf'>;

function grade(features: readonly CandleFeature[], side: number, edge: number): Grade {
  const isUp = side > 0;
  const [color, sense] = isUp ? ['haussière', 'haussier'] : ['baissière', 'baissier'];
  const last = features[features.length - 1];
  const hasPrevious = features.length > 1;
  // Gives -1 when all candles share the colour, so the slice below then takes the whole tail. The
  // last candle has this colour, so the run holds at least one and the means never divide by zero.
  const other = features.findLastIndex(({ direction }) => direction !== side);
  const sequence = features.slice(other + 1);
  const count = sequence.length;

  const structure = structureOf(features, side, edge);
  const advancing = structure.closeProgress > edge;
  const newExtreme = isUp ? structure.higherHigh : structure.lowerLow;
  const followingExtreme = isUp ? structure.higherLow : structure.lowerHigh;
  const extremes = newExtreme && followingExtreme;
  const finishOf = ({ closeLocation }: CandleFeature) => (isUp ? closeLocation : 1 - closeLocation);
  const reference = isUp ? structure.referenceHigh : structure.referenceLow;
  // Being beyond the reference is not enough: the last candle also needs a body of 55 % of its
  // range and a close in the outer quarter on the run's side.
  const confirmsBreakout =
    reference !== undefined &&
    (last.bar.c - reference) * side > edge &&
    extremes &&
    last.bodyRatio >= 0.55 &&
    finishOf(last) >= 0.75 &&
    advancing;

  const rejection = findRejection(features, side, edge);
  const volumeRatio = volumeRatioOf(features);
  // The weights add up to 100. Two candles with a mean body of 0.6 and a mean finish of 0.8 that
  // advance with both extremes, but without a breakout, score 21 + 12 + 15 + 20 + 5 = 73.
  let score = Math.round(
    35 * meanOf(sequence.map(({ bodyRatio }) => bodyRatio)) +
      15 * meanOf(sequence.map(finishOf)) +
      (advancing ? 15 : 0) +
      (extremes ? 20 : 0) +
      (count >= 2 ? 5 : 0) +
      (confirmsBreakout ? 10 : 0),
  );
  const cap = (limit: number) => {
    score = Math.min(score, limit);
  };

  const s = count > 1 ? 's' : '';
  const reasons = [`${count} bougie${s} ${color}${s} de suite, évaluée${s} sur les clôtures.`];
  if (rejection) {
    // 44 lies just below the 45 needed for moderate, so a rejection always leaves the sequence
    // weak: 73 becomes 51, then 44.
    score = Math.min(44, Math.max(0, score - 22));
    const wick = isUp ? 'haute : rejet des prix supérieurs' : 'basse : rejet des prix inférieurs';
    reasons.push(
      `Petite bougie à longue mèche ${wick}, non dépassée en clôture. Ce rejet tempère la série ${color}.`,
    );
  }
  if (hasPrevious) {
    if (advancing) reasons.push(`La clôture progresse dans le sens ${sense}.`);
    else {
      cap(44);
      reasons.push(
        `La clôture ne progresse pas dans le sens ${sense} malgré la couleur de la dernière bougie.`,
      );
    }
    if (!newExtreme) {
      // Without a new extreme the sequence can be moderate at best.
      cap(59);
      reasons.push(
        isUp
          ? 'La dernière bougie verte ne fait pas de nouveau plus haut : aucune cassure haussière confirmée.'
          : 'La dernière bougie rouge ne fait pas de nouveau plus bas : aucune cassure baissière confirmée.',
      );
    }
    const following = isUp ? 'Le creux' : 'Le sommet';
    const moves = isUp ? 'remonte' : 'baisse';
    reasons.push(followingExtreme ? `${following} ${moves}.` : `${following} ne ${moves} pas encore.`);
  } else {
    cap(44);
    reasons.push('Une seule bougie disponible : progression et structure non vérifiables.');
  }
  if (confirmsBreakout)
    reasons.push(`Le corps et la clôture franchissent les extrêmes précédents dans le sens ${sense}.`);
  if (volumeRatio !== undefined && volumeRatio < 0.7) {
    // Taken off after the caps, so thin volume still lowers a capped score: 59 becomes 51.
    score = Math.max(0, score - 8);
    reasons.push('Volume de la dernière bougie inférieur au contexte récent; confirmation moins nette.');
  } else if (volumeRatio !== undefined && volumeRatio >= 1.5)
    reasons.push(
      'Volume de la dernière bougie supérieur au contexte récent; il ne suffit pas à confirmer une cassure.',
    );

  // The extremes are asked for again because full bodies closing at their very end can reach 35 +
  // 15 + 15 + 5 = 70 without them.
  const strength = score >= 70 && extremes && !rejection ? 'strong' : score >= 45 ? 'moderate' : 'weak';
  const quality = { strong: 'solide', moderate: 'modérée', weak: 'fragile' }[strength];
  const label = `Séquence ${color} ${quality}`;
  const text = [label, ...reasons, caution].join(' ');
  return {
    available: true,
    direction: side,
    strength,
    score,
    label,
    text,
    speech: text,
    count,
    confirmsBreakout,
    voteMultiplier: rejection
      ? Math.min(0.25, score / 100)
      : { strong: 1, moderate: 0.6, weak: 0.25 }[strength],
    calibrated: false,
    reasons,
    rejection,
    volumeRatio,
    structure,
  };
}
