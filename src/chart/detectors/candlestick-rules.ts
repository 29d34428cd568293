/*
 * Describes candlestick patterns as a list of rules, each joining its texts and length to a test
 * that returns a direction or nothing. Small predicates on side, body, shadows and gaps build up
 * larger ones such as `star` and `march`, and the tests combine both with the trend and mean range
 * of the context. Many take a side of 1 or -1 and multiply price differences by it, so that one
 * formula serves rises and falls. Nothing here keeps state, and a test relies on getting exactly
 * `length` candles, oldest first.
 */
import type { Bar } from '../../market-time/types';

/** A closed candle with the measures that the rules compare. */
export interface ShapedCandle extends Bar {
  /** Ends of the body and its middle. */
  top: number;
  bottom: number;
  /**
   * Middle of the body, not of the range: a candle from 100 to 90 has 95 here, however long its
   * shadows are.
   */
  mid: number;
  /**
   * Never negative; `side` holds the direction. Together with both shadows it adds up to `range`.
   */
  body: number;
  /** 1 when the candle rose, -1 when it fell, 0 when it closed where it opened. */
  side: number;
  /** Lengths of the shadows. */
  upper: number;
  lower: number;
  /**
   * Above 0, because the detector drops candles without a range. At 0 a flat candle would pass
   * share tests such as that of `doji`.
   */
  range: number;
}

/** What a pattern is measured against: the few candles before it. */
export interface PatternContext {
  /** The trend: 1, -1 or, without a clear one, 0. */
  t: number;
  /** The mean range. */
  m: number;
  /** Difference up to which two prices count as one. */
  tolerance: number;
}

/** Where a pattern stands in the menus. */
export type CandlestickSection = 'reversal' | 'continuation' | 'context';

/** One Japanese candlestick pattern. */
export interface CandlestickRule {
  /** Stored in the settings: never change it. */
  id: string;
  name: string;
  /**
   * The detector may report another category: direction 0 becomes context, and for pin bars and
   * false inside breaks the trend decides.
   */
  section: CandlestickSection;
  /** Number of candles. */
  length: number;
  /** A directional result waits for the next candle. */
  confirm: boolean;
  /** The direction of the pattern that the candles form, 0 for indecision; nothing when they form none. */
  test: RuleTest;
}

/**
 * The results 0 and undefined differ: 0 is a pattern found without a direction, so callers must
 * compare with undefined and not test for truth.
 */
type RuleTest = (candles: readonly ShapedCandle[], context: PatternContext) => number | undefined;

/**
 * Despite its name it asks for either side: `up(x, -1)` holds for a falling candle. A side of 0
 * would match a candle that closed at its open, so rules that pass `t` also require a trend.
 */
const up = (x: ShapedCandle, side: number) => x.side === side;

const doji = ({ body, range }: ShapedCandle) => body <= 0.1 * range;

/**
 * A range of 12 allows a body up to 4.2 and an upper shadow up to 2.16, and wants a lower shadow
 * of at least 7.2. A doji can pass too, which is why the hammer rules exclude it.
 */
const lowerPin = ({ body, lower, upper, range }: ShapedCandle) =>
  body <= 0.35 * range && lower >= 0.6 * range && upper <= 0.18 * range;

/**
 * Cannot hold together with `lowerPin`, since one shadow would have to be both at least 60 % and
 * at most 18 % of the range.
 */
const upperPin = ({ body, lower, upper, range }: ShapedCandle) =>
  body <= 0.35 * range && upper >= 0.6 * range && lower <= 0.18 * range;

/**
 * The bodies may share one end, but not both, as the inner one has to be smaller.
 */
const bodyWithin = (x: ShapedCandle, y: ShapedCandle) =>
  x.bottom >= y.bottom && x.top <= y.top && x.body < y.body;

const rangeWithin = (x: ShapedCandle, y: ShapedCandle) => x.l >= y.l && x.h <= y.h && x.range < y.range;

/**
 * Touching the high or low is not enough. Side 0 would be read as down, another reason why rules
 * require `t` to differ from 0.
 */
const beyond = (price: number, x: ShapedCandle, side: number) => (side > 0 ? price > x.h : price < x.l);

/**
 * Easier to meet than `beyond`: for a candle from 100 to 90 with a high of 101, a close at 100.5
 * clears the body but not the range.
 */
const bodyBeyond = (price: number, x: ShapedCandle, side: number) =>
  side > 0 ? price > x.top : price < x.bottom;

/** Whether a later candle leaves the whole range of an earlier one, or only its body, behind. */
const rangeGap = (later: ShapedCandle, earlier: ShapedCandle, side: number) =>
  side > 0 ? later.l > earlier.h : later.h < earlier.l;

/**
 * The shadows may still overlap, unlike in `rangeGap`.
 */
const bodyGap = (later: ShapedCandle, earlier: ShapedCandle, side: number) =>
  side > 0 ? later.bottom > earlier.top : later.top < earlier.bottom;

/**
 * The earlier candle lies within the later one; `harami` passes them the other way round.
 */
const engulf = (a: ShapedCandle, b: ShapedCandle, side: number) =>
  up(a, -side) && up(b, side) && bodyWithin(a, b);

/**
 * A first body of 10 allows a second one of up to 5.5. Neither colour is checked here, so the
 * rules add that of the first candle.
 */
const harami = (a: ShapedCandle, b: ShapedCandle) =>
  a.body >= 0.55 * a.range && bodyWithin(b, a) && b.body <= 0.55 * a.body;

/**
 * The share of its own range alone would let tiny candles through: a body of 4 in a range of 5
 * passes it, but after candles with a mean range of 10 the body must reach 5.
 */
const impulse = (x: ShapedCandle, side: number, m: number) =>
  up(x, side) && x.body >= Math.max(0.55 * x.range, 0.5 * m);

/** The shadow on the side where the candle opened. */
const openingShadow = ({ side, lower, upper }: ShapedCandle) => (side > 0 ? lower : upper);

/**
 * With side 1, candles from 95 to 99, 97 to 102 and 100 to 105 pass: each opens within the body
 * before it and closes farther on.
 */
const march = (candles: readonly ShapedCandle[], side: number) =>
  candles.every((x, index) => {
    if (!up(x, side) || x.body < 0.5 * x.range) return false;
    const previous = candles[index - 1];
    // The first candle has no predecessor and needs only its side and body.
    return !previous || (side * (x.c - previous.c) > 0 && x.o >= previous.bottom && x.o <= previous.top);
  });

/**
 * Traced for side 1: after a fall from 100 to 90, a candle from 88 to 87 has a body of 1, below
 * the limit of 4.5, and its middle of 87.5 is not above 90. The last one then rises from 88 to 97,
 * past the first body's middle at 95. No gap is required; `abandoned-baby` adds that itself.
 */
const star = (a: ShapedCandle, b: ShapedCandle, c: ShapedCandle, side: number, m: number) =>
  impulse(a, -side, m) &&
  b.body <= 0.45 * a.body &&
  side * (b.mid - a.c) <= 0 &&
  impulse(c, side, m) &&
  side * (c.c - a.mid) > 0;

/**
 * Keeps a direction of 0 apart from no pattern, which a plain `holds && direction` would turn into
 * false.
 */
const when = (holds: boolean, direction: number) => (holds ? direction : undefined);

/** A pattern that stands as soon as its last candle has closed. */
const directional = (
  id: string,
  name: string,
  section: CandlestickSection,
  length: number,
  test: RuleTest,
): CandlestickRule => ({ id, name, section, length, confirm: false, test });

/** A pattern that waits for the next candle to close beyond it. */
const awaited = (...rule: Parameters<typeof directional>): CandlestickRule => ({
  ...directional(...rule),
  confirm: true,
});

/**
 * Every pattern, in the order in which those that end on one candle are told. `a` is the oldest candle, `t` the trend
 * before it and `m` the mean range.
 */
export const rules: readonly CandlestickRule[] = [
  awaited('hammer', 'Marteau', 'reversal', 1, ([a], { t }) => when(t < 0 && !doji(a) && lowerPin(a), 1)),
  awaited('hanging-man', 'Pendu', 'reversal', 1, ([a], { t }) => when(t > 0 && !doji(a) && lowerPin(a), -1)),
  awaited('inverted-hammer', 'Marteau inversé', 'reversal', 1, ([a], { t }) =>
    when(t < 0 && !doji(a) && upperPin(a), 1),
  ),
  awaited('shooting-star', 'Étoile filante', 'reversal', 1, ([a], { t }) =>
    when(t > 0 && !doji(a) && upperPin(a), -1),
  ),
  awaited('dragonfly', 'Doji libellule', 'reversal', 1, ([a], { t }) =>
    when(doji(a) && lowerPin(a), t < 0 ? 1 : 0),
  ),
  awaited('gravestone', 'Doji pierre tombale', 'reversal', 1, ([a], { t }) =>
    when(doji(a) && upperPin(a), t > 0 ? -1 : 0),
  ),
  awaited('belt-hold', 'Belt Hold', 'reversal', 1, ([a], { t, m }) =>
    when(t !== 0 && impulse(a, -t, m) && openingShadow(a) <= 0.05 * a.range, -t),
  ),
  directional('engulfing', 'Avalement', 'reversal', 2, ([a, b], { t }) =>
    when(t !== 0 && engulf(a, b, -t) && !doji(b), -t),
  ),
  awaited('harami', 'Harami', 'reversal', 2, ([a, b], { t }) =>
    when(t !== 0 && up(a, t) && !doji(b) && harami(a, b), -t),
  ),
  awaited('harami-cross', 'Croix de Harami', 'reversal', 2, ([a, b], { t }) =>
    when(t !== 0 && up(a, t) && doji(b) && harami(a, b), -t),
  ),
  awaited('tweezers-bottom', 'Pince basse', 'reversal', 2, ([a, b], { t, tolerance }) =>
    when(t < 0 && up(a, -1) && up(b, 1) && Math.abs(a.l - b.l) <= tolerance, 1),
  ),
  awaited('tweezers-top', 'Pince haute', 'reversal', 2, ([a, b], { t, tolerance }) =>
    when(t > 0 && up(a, 1) && up(b, -1) && Math.abs(a.h - b.h) <= tolerance, -1),
  ),
  directional('piercing', 'Ligne de pénétration', 'reversal', 2, ([a, b], { t, m }) =>
    when(t < 0 && impulse(a, -1, m) && up(b, 1) && b.o <= a.c && a.mid < b.c && b.c < a.o, 1),
  ),
  directional('dark-cloud', 'Couverture en nuage noir', 'reversal', 2, ([a, b], { t, m }) =>
    when(t > 0 && impulse(a, 1, m) && up(b, -1) && b.o >= a.c && a.o < b.c && b.c < a.mid, -1),
  ),
  awaited('counterattack', 'Contre-attaque', 'reversal', 2, ([a, b], { t, m, tolerance }) =>
    when(t !== 0 && impulse(a, t, m) && impulse(b, -t, m) && Math.abs(a.c - b.c) <= tolerance, -t),
  ),
  directional('kicking', 'Kicking', 'reversal', 2, ([a, b], { t }) =>
    when(
      t !== 0 &&
        up(a, t) &&
        up(b, -t) &&
        a.body >= 0.9 * a.range &&
        b.body >= 0.9 * b.range &&
        beyond(b.o, a, -t),
      -t,
    ),
  ),
  directional('morning-star', 'Étoile du matin', 'reversal', 3, ([a, b, c], { t, m }) =>
    when(t < 0 && !doji(b) && star(a, b, c, 1, m), 1),
  ),
  directional('evening-star', 'Étoile du soir', 'reversal', 3, ([a, b, c], { t, m }) =>
    when(t > 0 && !doji(b) && star(a, b, c, -1, m), -1),
  ),
  directional('morning-doji', 'Étoile doji du matin', 'reversal', 3, ([a, b, c], { t, m }) =>
    when(t < 0 && doji(b) && star(a, b, c, 1, m), 1),
  ),
  directional('evening-doji', 'Étoile doji du soir', 'reversal', 3, ([a, b, c], { t, m }) =>
    when(t > 0 && doji(b) && star(a, b, c, -1, m), -1),
  ),
  directional('abandoned-baby', 'Bébé abandonné', 'reversal', 3, ([a, b, c], { t, m }) =>
    when(t !== 0 && doji(b) && star(a, b, c, -t, m) && rangeGap(b, a, t) && rangeGap(c, b, -t), -t),
  ),
  directional('three-inside', 'Trois intérieures', 'reversal', 3, ([a, b, c], { t }) =>
    when(t !== 0 && up(a, t) && harami(a, b) && up(c, -t) && bodyBeyond(c.c, a, -t), -t),
  ),
  directional('three-outside', 'Trois extérieures', 'reversal', 3, ([a, b, c], { t }) =>
    when(t !== 0 && engulf(a, b, -t) && up(c, -t) && t * (c.c - b.c) < 0, -t),
  ),
  directional('soldiers', 'Trois soldats blancs', 'reversal', 3, (candles, { t }) =>
    when(t < 0 && march(candles, 1), 1),
  ),
  directional('crows', 'Trois corbeaux noirs', 'reversal', 3, (candles, { t }) =>
    when(t > 0 && march(candles, -1), -1),
  ),
  directional('two-crows', 'Deux corbeaux avec gap', 'reversal', 3, ([a, b, c], { t, m }) => {
    // After a rise from 100 to 110, crows from 115 to 112 and from 114 to 105 fit: 112 leaves a
    // gap above 110, and 114 lies within the first crow's body. The last close must then fall back
    // into the body of `a`.
    const crows = up(b, -1) && up(c, -1) && bodyGap(b, a, 1) && b.c < c.o && c.o < b.o;
    return when(t > 0 && impulse(a, 1, m) && crows && a.o < c.c && c.c < a.c, -1);
  }),
  directional('three-methods', 'Trois méthodes', 'continuation', 5, ([a, b, c, d, e], { t, m }) => {
    const pause = [b, c, d];
    // The three candles are measured against `a`, not against each other. Not all need to run
    // against the trend, but one must, and their closes have to drift that way: in a fall, from 93
    // to 97 for example.
    const rests =
      pause.every(x => rangeWithin(x, a) && x.body <= 0.6 * a.body) &&
      pause.some(x => up(x, -t)) &&
      t * (d.c - b.c) < 0;
    // The trend resumes only when the last close passes that of `a`, as 86 does after 90 in a
    // fall.
    return when(t !== 0 && impulse(a, t, m) && rests && impulse(e, t, m) && t * (e.c - a.c) > 0, t);
  }),
  directional('mat-hold', 'Mat Hold', 'continuation', 5, ([a, b, c, d, e], { t, m }) => {
    // Unlike in `three-methods` the pause may stand above the range of `a`, but it must hold its
    // upper half: after a body from 100 to 120 each low has to stay above 110.
    const rests =
      bodyGap(b, a, 1) &&
      up(b, -1) &&
      [b, c, d].every(x => x.body <= 0.55 * a.body && x.l > a.mid) &&
      d.c < b.c;
    // The last close has to clear the highs of the whole pause, not just the close of `a`. There
    // is no falling counterpart, so the sides are fixed.
    return when(t > 0 && impulse(a, 1, m) && rests && impulse(e, 1, m) && e.c > Math.max(b.h, c.h, d.h), 1);
  }),
  directional('separating', 'Lignes de séparation', 'continuation', 2, ([a, b], { t, m, tolerance }) =>
    when(
      t !== 0 &&
        up(a, -t) &&
        impulse(b, t, m) &&
        Math.abs(a.o - b.o) <= tolerance &&
        openingShadow(b) <= 0.12 * b.range,
      t,
    ),
  ),
  directional('tasuki', 'Gap de Tasuki', 'continuation', 3, ([a, b, c], { t }) => {
    const gap = up(a, t) && up(b, t) && rangeGap(b, a, t);
    // The third candle closes inside the gap without filling it. In a fall with a low of 95 and
    // then a high of 94, a close at 94.5 passes, while one at 95 would have closed the gap.
    return when(
      t !== 0 && gap && up(c, -t) && b.bottom < c.o && c.o < b.top && beyond(c.c, a, t) && beyond(c.c, b, -t),
      t,
    );
  }),
  awaited('strike', 'Three-Line Strike', 'continuation', 4, ([a, b, c, d], { t }) =>
    when(t !== 0 && march([a, b, c], t) && up(d, -t) && t * (d.o - c.c) >= 0 && t * (d.c - a.o) < 0, t),
  ),
  directional('inside-break', 'Cassure d’Inside Bar', 'continuation', 3, ([a, b, c], { t }) =>
    when(t !== 0 && rangeWithin(b, a) && beyond(c.c, a, t), t),
  ),
  directional('harami-break', 'Cassure de Harami', 'continuation', 3, ([a, b, c], { t }) =>
    when(t !== 0 && up(a, t) && harami(a, b) && beyond(c.c, a, t), t),
  ),
  directional('false-inside', 'Fausse cassure d’Inside Bar', 'context', 3, ([a, b, c]) => {
    // Both sides are measured against the outer candle `a`, not the inside bar `b`.
    const below = c.l < a.l;
    const above = c.h > a.h;
    // Breaking out on both sides gives no direction and is ruled out. With a range from 95 to 105,
    // a low of 93 followed by a close at 99 points up, away from the failed break.
    return when(rangeWithin(b, a) && a.l < c.c && c.c < a.h && below !== above, below ? 1 : -1);
  }),
  awaited('pin-bar', 'Pin Bar', 'context', 1, ([a]) =>
    when(!doji(a) && (lowerPin(a) || upperPin(a)), lowerPin(a) ? 1 : -1),
  ),
  directional('inside-bar', 'Inside Bar', 'context', 2, ([a, b]) => when(rangeWithin(b, a), 0)),
  directional('long-legged-doji', 'Doji à longues jambes', 'context', 1, ([a]) =>
    when(doji(a) && Math.min(a.lower, a.upper) >= 0.32 * a.range, 0),
  ),
  directional('doji', 'Doji', 'context', 1, ([a]) =>
    when(doji(a) && !lowerPin(a) && !upperPin(a) && Math.min(a.lower, a.upper) < 0.32 * a.range, 0),
  ),
  directional('spinning-top', 'Toupie', 'context', 1, ([a]) =>
    when(!doji(a) && a.body <= 0.3 * a.range && Math.min(a.lower, a.upper) >= a.body, 0),
  ),
];
