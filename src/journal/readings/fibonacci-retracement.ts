/*
 * Finds a confirmed swing in closed bars, projects the Fibonacci ratios back from its end, and
 * scores how recent closes and wicks behaved at each resulting price. Options are clamped first,
 * then the bars and their ends are read into a window, a swing is chosen, and each level is
 * scanned for its newest event. The votes of those events are averaged into one. The swing has to
 * be settled before the scan, which starts after the bar that confirmed its end. A step that
 * cannot go on returns a text, which the exported function turns into an unavailable context.
 */
import { wilderAtr } from '../../market-time/indicators/oscillators';
import { fibonacci } from '../../market-time/levels/fibonacci';
import {
  chartStructurePivots,
  type StructurePivot,
  type SwingField,
} from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { fibLabel } from '../../shell/formats';
import { continuesRun } from '../bar-succession';
import { type FibonacciWindow, type Refusal, readFibonacciWindow } from './fibonacci-window';

/** How swings and holds are recognised. */
export interface FibonacciSettings {
  /** Bars on each side of a swing. */
  pivotWidth: number;
  /** Closes beyond a level that make a hold. */
  holdBars: number;
  lookback: number;
  /** Newest bars whose reactions count. */
  eventBars: number;
  atrPeriod: number;
  /** A give-back is violent from so many ATRs, or from that share of the swing. */
  violentAtr: number;
  violentLeg: number;
}

const fibonacciModelDefaults: Readonly<FibonacciSettings> = {
  pivotWidth: 2,
  holdBars: 2,
  lookback: 160,
  eventBars: 6,
  atrPeriod: 14,
  violentAtr: 1.5,
  violentLeg: 0.236,
};

/** What the market last did at a level, by its French name. */
const stateNames = {
  accepted: 'franchissement maintenu',
  'lost-support': 'niveau perdu et maintien opposé',
  'failed-cross': 'franchissement rejeté',
  'failed-hold': 'maintien invalidé',
  pending: 'franchissement à confirmer',
  'wick-rejection': 'franchissement par mèche rejeté',
  'retest-held': 'retest défendu',
  context: 'aucun franchissement récent',
  'violent-giveback': 'retracement marqué après impulsion',
} as const;

export type FibonacciState = keyof typeof stateNames;

/** One end of the swing. */
export interface FibonacciAnchor {
  time: number;
  price: number;
  field: SwingField;
  /** End of the bar that confirmed it. */
  confirmedAt: number;
}

export interface FibonacciLevelReading {
  ratio: number;
  price: number;
  label: string;
  state: FibonacciState;
  /**
   * Positive favours higher prices and negative lower ones, whatever the direction of the swing.
   */
  vote: number;
  /**
   * Set only when a close crossed the level; wick rejections and retests leave it undefined.
   */
  crossedAt?: number;
  confirmationTime?: number;
  holdCount: number;
}

/** How the market treats the retracements of a unit's last confirmed swing; the vote runs from -1 to 1. */
export interface FibonacciContext {
  available: boolean;
  vote?: number;
  /**
   * Sign of the vote, not of the swing: a rising swing whose levels were lost reads -1.
   */
  direction?: number;
  state?: FibonacciState | 'unavailable';
  label?: string;
  reasons?: readonly string[];
  levels?: readonly FibonacciLevelReading[];
  anchors?: readonly FibonacciAnchor[];
  violentGiveback?: boolean;
  anchor?: {
    start: FibonacciAnchor;
    end: FibonacciAnchor;
    span: number;
    confirmedAt: number;
    basis: string;
  };
  signature?: string;
  /**
   * Falls back to the confirmation of the swing's end when no level has an event.
   */
  confirmationTime?: number;
  observedAt?: number;
  pending?: boolean;
  buffer?: number;
  atr?: number;
  thresholds?: Pick<FibonacciSettings, 'holdBars' | 'pivotWidth' | 'violentAtr' | 'violentLeg'>;
}

export interface FibonacciOptions extends Partial<FibonacciSettings> {
  /** Direction of the swing, when it is given. */
  direction?: number;
  asOf?: number;
  intervalMs?: number;
  endFor?(bar: Bar, index: number): number | undefined;
  key?: string;
  tickSize?: number;
}

/**
 * Integers are pulled into the range, anything else takes the fallback: a pivot width of 9 becomes
 * 5, while 2.5 gives the default 2.
 */
const clampWhole = (value: number | undefined, fallback: number, least: number, most: number) =>
  Number.isInteger(value) ? Math.min(most, Math.max(least, value!)) : fallback;

function settingsOf(options: FibonacciOptions): FibonacciSettings {
  const { pivotWidth, holdBars, lookback, eventBars, atrPeriod, violentAtr, violentLeg } =
    fibonacciModelDefaults;
  // These two may be fractions, so they are tested instead of clamped; a missing, zero, negative
  // or infinite value fails the comparisons and the default stands.
  const { violentAtr: atr, violentLeg: leg } = options;
  return {
    pivotWidth: clampWhole(options.pivotWidth, pivotWidth, 1, 5),
    holdBars: clampWhole(options.holdBars, holdBars, 2, 5),
    lookback: clampWhole(options.lookback, lookback, 30, 600),
    eventBars: clampWhole(options.eventBars, eventBars, 3, 20),
    atrPeriod: clampWhole(options.atrPeriod, atrPeriod, 2, 100),
    violentAtr: atr! > 0 && atr! < Infinity ? atr! : violentAtr,
    violentLeg: leg! > 0 && leg! < 1 ? leg! : violentLeg,
  };
}

interface Swing {
  start: StructurePivot;
  end: StructurePivot;
  direction: number;
  basis: string;
}

/**
 * Fewer than two pivots give 0, the same answer as two equal prices.
 */
const rises = (pivots: readonly StructurePivot[]) => {
  const [first, second] = pivots.slice(-2);
  return second ? Math.sign(second.price - first.price) : 0;
};

/** The last move between two opposite swings that are both confirmed. */
function findSwing(
  bars: readonly Bar[],
  given: number | undefined,
  { pivotWidth }: FibonacciSettings,
): Swing | Refusal {
  const all = chartStructurePivots(bars, pivotWidth, pivotWidth).sort((a, b) => a.index - b.index);
  // A bar that is both a swing high and a swing low does not tell which came first, so both its
  // pivots are dropped. The test looks only at neighbours and therefore needs the sort by index
  // above.
  const pivots = all.filter(({ index }, at) => index !== all[at - 1]?.index && index !== all[at + 1]?.index);
  if (pivots.length < 2) return 'Aucun swing non ambigu sur pivots confirmés.';
  const highs = pivots.filter(({ field }) => field === 'h');
  const lows = pivots.filter(({ field }) => field === 'l');

  let direction = given === 1 || given === -1 ? given : 0;
  let basis = 'direction fournie';
  // Higher highs with higher lows give 1, lower ones -1. When both sides are flat the direction
  // stays 0 and the newest pivot decides below.
  if (!direction && rises(highs) === rises(lows)) {
    direction = rises(highs);
    basis = 'structure confirmée';
  }
  if (!direction) {
    direction = pivots[pivots.length - 1].field === 'h' ? 1 : -1;
    basis = 'dernière jambe confirmée';
  }
  // The end is the newest pivot on the side the swing moves to, and the start is the nearest
  // opposite pivot before it. In a rising swing, a low that follows the last high is part of the
  // pullback and is passed over.
  const end = (direction > 0 ? highs : lows).at(-1);
  const start = end && (direction > 0 ? lows : highs).findLast(({ index }) => index < end.index);
  if (!end || !start) return 'Les deux extrémités du swing ne sont pas encore confirmées.';
  return { start, end, direction, basis };
}

interface LevelEvent {
  state: FibonacciState;
  vote: number;
  /** Place of the bar at which it is recorded. */
  at: number;
  crossedAt?: number;
  holdCount: number;
}

/** What a crossing at a bar has become by now; nothing when its closes stay on the level. */
function crossingEvent(
  { bars, ends }: FibonacciWindow,
  index: number,
  price: number,
  crossing: number,
  direction: number,
  buffer: number,
  holdBars: number,
): LevelEvent | undefined {
  const beyond = (at: number) => (bars[at].c - price) * crossing;
  const last = index + holdBars - 1;
  // The leading test keeps a zero weight at 0, because 0 times a crossing of -1 would give -0.
  const event = (state: FibonacciState, weight: number, at: number, holdCount: number): LevelEvent => ({
    state,
    vote: weight && weight * crossing,
    at,
    crossedAt: ends[index],
    holdCount,
  });
  // The crossing bar counts as the first close, so a hold of 2 needs that bar and the next one.
  let held = 0;
  for (let at = index; at <= Math.min(last, bars.length - 1); at++) {
    if (beyond(at) >= buffer) held++;
  }
  // Failure is tested before the window is known to be complete, so a quick return past the buffer
  // is reported at once and not as pending.
  for (let at = index; at <= Math.min(last, bars.length - 1); at++)
    if (beyond(at) < -buffer) return event('failed-cross', -0.65, at, held);
  if (last >= bars.length) return event('pending', 0, bars.length - 1, held);
  // A close inside the buffer neither counts nor fails: with a buffer of 1, closes 3 and then 0.5
  // beyond the level hold only once and give no event.
  if (held < holdBars) return undefined;
  // A completed hold stays open to failure up to the newest bar, and the event then moves to the
  // bar that broke it.
  for (let at = last + 1; at < bars.length; at++)
    if (beyond(at) < -buffer) return event('failed-hold', -0.75, at, held);
  return event(crossing === direction ? 'accepted' : 'lost-support', 0.8, last, held);
}

/**
 * On the same bar the stronger vote wins; on a full tie the event found first is kept.
 */
const isNewer = (event: LevelEvent, other: LevelEvent | undefined) =>
  !other || event.at > other.at || (event.at === other.at && Math.abs(event.vote) > Math.abs(other.vote));

/** The newest event of a level within the reaction window. */
function levelEvent(
  window: FibonacciWindow,
  from: number,
  price: number,
  direction: number,
  buffer: number,
  holdBars: number,
): LevelEvent | undefined {
  const { bars } = window;
  let newest: LevelEvent | undefined;
  for (let index = Math.max(1, from); index < bars.length; index++) {
    const { h, l, c } = bars[index];
    // Multiplying by the direction lets a falling swing be read with the same comparisons as a
    // rising one.
    const before = (bars[index - 1].c - price) * direction;
    const after = (c - price) * direction;
    const extreme = ((direction > 0 ? h : l) - price) * direction;
    const opposite = ((direction > 0 ? l : h) - price) * direction;
    let event: LevelEvent | undefined;
    // Both closes must clear the buffer. With a level of 100, a buffer of 1 and a rising swing,
    // closes of 98.5 then 101.5 cross, whereas 99.5 then 101.5 do not and become a defended retest
    // if the low reached 99. A crossing that yields no event still skips the wick tests.
    if (before <= -buffer && after >= buffer)
      event = crossingEvent(window, index, price, direction, direction, buffer, holdBars);
    else if (before >= buffer && after <= -buffer)
      event = crossingEvent(window, index, price, -direction, direction, buffer, holdBars);
    else if (extreme >= buffer && after <= -buffer)
      event = { state: 'wick-rejection', vote: -0.45 * direction, at: index, holdCount: 0 };
    else if (opposite <= -buffer && after >= buffer)
      event = { state: 'retest-held', vote: 0.45 * direction, at: index, holdCount: 1 };
    if (event && isNewer(event, newest)) newest = event;
  }
  return newest;
}

function readRetracement(closed: readonly Bar[], options: FibonacciOptions): FibonacciContext | Refusal {
  const settings = settingsOf(options);
  const { pivotWidth, holdBars, eventBars, atrPeriod, violentAtr, violentLeg } = settings;
  if (closed.length < 4 * pivotWidth + 1)
    return 'Deux pivots opposés et leurs bougies de confirmation sont requis.';
  if (options.asOf !== undefined && !Number.isFinite(options.asOf)) return 'Date d’analyse invalide.';
  let window: FibonacciWindow | Refusal;
  try {
    window = readFibonacciWindow(closed, options, settings);
  } catch {
    // The caller's calendar does not know the unit.
    return 'Fin de bougie non déterminée pour cette unité.';
  }
  if (typeof window === 'string') return window;
  const { bars, ends } = window;
  const newest = bars.length - 1;

  const swing = findSwing(bars, options.direction, settings);
  if (typeof swing === 'string') return swing;
  const { start, end, direction, basis } = swing;
  // A pivot is known only after the bars on its right have closed: an end at index 40 with a width
  // of 2 is confirmed at 42, and reactions count from 43.
  const confirmation = end.index + pivotWidth;
  const span = (end.price - start.price) * direction;
  // Later bars are left out so that the reaction being judged cannot widen its own buffer.
  const atr = wilderAtr(bars.slice(0, confirmation + 1), atrPeriod);
  const tick = Math.max(0, options.tickSize || 0);
  // The negated test also refuses a NaN span. With a tick of 0.25 and an ATR of 10 the swing must
  // cover at least 15 points; without an ATR only the tick sets the minimum.
  if (!(span > 0 && span >= Math.max(4 * tick, 1.5 * (atr ?? 0))))
    return 'Swing trop petit par rapport au tick ou à la volatilité avant sa confirmation.';
  // With a tick of 0.25, an ATR of 10, a span of 40 and an end at 5000, the candidates are 0.5,
  // 0.8, 0.2 and a tiny share of the price, so the buffer is 0.8.
  const buffer = Math.max(2 * tick, 0.08 * (atr ?? 0), 0.005 * span, Math.abs(end.price) * 1e-10);

  const { intervalMs = 0 } = options;
  // The parameters hide the swing's own start and end. A gap of at most 1 ms passes directly, any
  // other is left to the succession rule, and an unknown end counts as a break.
  const continues = (end: number | undefined, start: number) =>
    end !== undefined && (Math.abs(start - end) <= 1 || continuesRun(end, start, intervalMs));
  // When the swing was confirmed on the newest bar this lies past the last index, so neither the
  // continuity check nor the scan runs and each level stays at 'context'.
  const from = Math.max(confirmation + 1, bars.length - eventBars);
  for (let index = Math.max(1, from); index <= newest; index++)
    if (!continues(ends[index - 1], bars[index].time))
      return 'Continuité de la fenêtre de réaction non confirmée : maintien Fibonacci indisponible après une interruption de données.';

  const readings = fibonacci.map(ratio => {
    // For a swing from 100 to 140, a ratio of 0.5 lies at 120; for one from 140 to 100 it is 120
    // as well, measured upwards from the low.
    const price = end.price - direction * span * ratio;
    const event = levelEvent(window, from, price, direction, buffer, holdBars);
    const level: FibonacciLevelReading = {
      ratio,
      price,
      label: `Fibo ${fibLabel(100 * ratio)} %`,
      state: event?.state ?? 'context',
      vote: event?.vote ?? 0,
      crossedAt: event?.crossedAt,
      confirmationTime: event && ends[event.at],
      holdCount: event?.holdCount ?? 0,
    };
    return { level, event };
  });
  const events = readings
    .flatMap(({ level, event }) => (event ? [{ level, event }] : []))
    .sort((a, b) => b.event.at - a.event.at || Math.abs(b.event.vote) - Math.abs(a.event.vote));
  // The newest event, or the stronger one on a shared bar, supplies the state and label, while the
  // vote below is the mean of all events.
  const dominant = events.at(0);

  // The best close is sought over at most the four newest bars and never before the confirmation,
  // so only a sudden reversal counts.
  let best = bars[newest].c;
  for (let index = Math.max(confirmation, newest - 3); index <= newest; index++)
    if ((bars[index].c - best) * direction > 0) best = bars[index].c;
  const giveback = Math.max(0, (best - bars[newest].c) * direction);
  // With an ATR of 10 and a span of 40 the default limits are 15 and 9.44, so a fall from a best
  // close of 138 to 122 is violent.
  const threshold = Math.max(violentAtr * (atr ?? 0), violentLeg * span);
  const isViolent = threshold > 0 && giveback >= threshold;

  // Levels without an event do not dilute the mean, but a pending one enters as 0: votes of 0.8
  // and 0 give 0.4.
  let vote = events.length ? events.reduce((sum, { event }) => sum + event.vote, 0) / events.length : 0;
  // A violent give-back cuts a vote that follows the swing to a quarter, 0.8 to 0.2, and leaves an
  // opposing vote whole.
  if (isViolent && Math.sign(vote) === direction) vote *= 0.25;
  vote = Math.max(-1, Math.min(1, vote));
  const pending = events.some(({ event }) => event.state === 'pending');
  const state: FibonacciState = isViolent ? 'violent-giveback' : (dominant?.event.state ?? 'context');

  const reasons = [
    `Swing ${direction > 0 ? 'haussier' : 'baissier'} figé sur deux pivots confirmés (${pivotWidth} bougies à droite), ${basis}.`,
    `${holdBars} clôtures au-delà du niveau sont requises pour un maintien ; tampon ${buffer.toFixed(2)} pts.`,
    ...events
      .slice(0, 3)
      .map(
        ({ level, event }) => `${level.label} : ${stateNames[event.state]} (${event.holdCount} clôture(s)).`,
      ),
  ];
  if (isViolent)
    reasons.push(
      `Repli adverse de ${giveback.toFixed(2)} pts ; seuil heuristique max(${violentAtr} ATR, ${fibLabel(100 * violentLeg)} % du swing).`,
    );
  reasons.push(
    'Score technique heuristique ; ces ratios et seuils ne constituent pas des probabilités de réussite.',
  );

  const anchorOf = ({ bar, price, field, index }: StructurePivot): FibonacciAnchor => ({
    time: bar.time,
    price,
    field,
    confirmedAt: ends[index + pivotWidth] ?? bars[index + pivotWidth].time,
  });
  const anchors = [anchorOf(start), anchorOf(end)];
  const { confirmedAt } = anchors[1];
  const levels = readings.map(({ level }) => level);
  // The signature takes each level's ratio, state and time, so a change in its price or vote alone
  // does not alter it.
  const names = levels.flatMap(({ ratio, state: at, confirmationTime }) => [
    ratio,
    at,
    confirmationTime ?? '',
  ]);
  return {
    available: true,
    vote,
    direction: Math.sign(vote),
    state,
    label: ['Fibonacci', stateNames[state], ...(dominant ? [dominant.level.label] : [])].join(' · '),
    reasons,
    levels,
    anchors,
    anchor: { start: anchors[0], end: anchors[1], span, confirmedAt, basis },
    signature: [options.key ?? '', start.bar.time, end.bar.time, direction, state, ...names].join(':'),
    confirmationTime: dominant?.level.confirmationTime ?? confirmedAt,
    observedAt: ends[newest],
    pending,
    violentGiveback: isViolent,
    buffer,
    atr,
    thresholds: { holdBars, pivotWidth, violentAtr, violentLeg },
  };
}

/** Reads the retracements of the last confirmed swing of closed bars. */
export function analyzeFibonacciRetracement(
  closed: readonly Bar[],
  options: FibonacciOptions = {},
): FibonacciContext {
  // A string is a refusal; it becomes the only reason, and the vote stays absent instead of
  // reading as a neutral 0.
  const reading = readRetracement(closed, options);
  if (typeof reading !== 'string') return reading;
  return {
    available: false,
    state: 'unavailable',
    label: 'Fibonacci · historique insuffisant',
    reasons: [reading],
    levels: [],
    anchors: [],
    violentGiveback: false,
  };
}
