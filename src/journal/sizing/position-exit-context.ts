/*
 * Decides whether an opposite bias may close an open position, from the one-minute bars of its
 * contract. `positionExitContext` checks its inputs, then the stop, and only then asks for a
 * recent unbroken run of closed bars, since a reached stop needs no history. The run yields a
 * short trend and the false breaks of a twelve-bar range, which `judgeStructure` weighs into a
 * verdict. Price differences are multiplied by the side, 1 or -1, so that the same comparisons
 * serve long and short positions.
 */
import { isWholeBar } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

/** An open position and the minutes of its contract, which may go on after `now`. */
export interface ExitQuestion {
  positionSide: number;
  price: number;
  /**
   * In ascending time, since the closed ones are found by binary search.
   */
  bars: readonly Bar[];
  now: number;
  tickSize?: number;
  average?: number;
  /** A stop that the broker was seen to hold. */
  stop?: number;
}

/** The move of the last four closes; its direction is 0 unless it is confirmed. */
export interface ShortTrend {
  direction: number;
  slope?: number;
  /** The newest bar extends the move. */
  structure?: boolean;
  from?: number;
  time?: number;
}

/** The twelve minutes before a false break. */
export interface ShortRange {
  high: number;
  low: number;
  mid: number;
  /** Of the price: 0 at the low, 1 at the high. */
  location: number;
}

/** A bound that was broken against the position and taken back. */
export interface Reclaim {
  /**
   * The side of the position, not the way of the break.
   */
  direction: number;
  level: number;
  /**
   * The worst price from the breaking bar through the one that took the bound back.
   */
  extreme: number;
  /**
   * The bar whose close took the bound back; `time` is that of the breaking bar, which can be the
   * same one.
   */
  bar: Bar;
  time: number;
  /**
   * Start of the newest bar of the run, not of the bar that took the bound back.
   */
  confirmedAt: number;
  /** It still holds. */
  active: boolean;
}

/** Whether the market's own structure lets an opposite bias close a position. */
export interface ExitContext {
  allowed: boolean;
  code:
    | 'unavailable'
    | 'stop-reached'
    | 'reclaim-holds'
    | 'structure-lost'
    | 'reclaim-invalidated'
    | 'await-confirmation';
  /** French sentence. */
  message: string;
  shortTrend?: ShortTrend;
  /** Gross points since the average entry. */
  profitPoints?: number;
  range?: ShortRange;
  reclaim?: Reclaim;
  /** Of a lost structure: the direction of the break and the price that was lost. */
  direction?: number;
  reference?: number;
}

const rangeBars = 12;
const isPrice = (value: number | undefined): value is number => value! > 0 && value! < Infinity;
const trendWord = (side: number) => (side > 0 ? 'haussière' : 'baissière');
/**
 * The price furthest against the position. Calls with 1 and -1 on the same bars give their low and
 * their high.
 */
const worstOf = (bars: readonly Bar[], side: number) =>
  side > 0 ? Math.min(...bars.map(({ l }) => l)) : Math.max(...bars.map(({ h }) => h));

function isClosedMinute(bar: Bar): boolean {
  const { time, endTime, o, h, l, c } = bar;
  const isSound = [o, h, l, c].every(isPrice) && h >= Math.max(o, c) && l <= Math.min(o, c);
  return isSound && isWholeBar(bar) && time % minute === 0 && (endTime ?? time + minute) === time + minute;
}

/** The latest unbroken run of closed minutes of one contract. */
function recentClosed(bars: readonly Bar[], now: number): Bar[] {
  // Halves the list to count the bars that have ended by `now`; one that ends exactly then is
  // included.
  let [count, beyond] = [0, bars.length];
  while (count < beyond) {
    const middle = (count + beyond) >> 1;
    if (bars[middle].time + minute <= now) count = middle + 1;
    else beyond = middle;
  }
  let run: Bar[] = [];
  for (const bar of bars.slice(Math.max(0, count - 80), count).filter(isClosedMinute)) {
    const last = run.at(-1);
    // A bar that was filtered out leaves a gap in time, so it breaks the run just as a missing
    // minute, a repeated one or another contract does.
    if (last && (bar.time !== last.time + minute || bar.contractCode !== last.contractCode)) run = [];
    run.push(bar);
  }
  return run.slice(-60);
}

function readShortTrend(run: readonly Bar[], tick: number): ShortTrend {
  const bars = run.slice(-4);
  const [first, second, previous, newest] = bars;
  // Least-squares slope through four equally spaced closes, in points a minute: 100.25, 100.5,
  // 100.75 and 101 give (1.5 × 0.75 + 0.5 × 0.25) / 5 = 0.25.
  const slope = (1.5 * (newest.c - first.c) + 0.5 * (previous.c - second.c)) / 5;
  const side = Math.sign(slope);
  // `at` counts from the second bar, so `bars[at]` is the one before `bar`.
  const aligned = bars.slice(1).filter((bar, at) => (bar.c - bars[at].c) * side > 0).length;
  const structure =
    side > 0
      ? newest.l >= previous.l && newest.h > previous.h
      : side < 0 && newest.h <= previous.h && newest.l < previous.l;
  const hasMoved = (newest.c - first.c) * side >= tick && (newest.c - previous.c) * side >= tick / 2;
  const isConfirmed = Math.abs(slope) >= tick / 4 && hasMoved && aligned >= 2 && structure;
  return { direction: isConfirmed ? side : 0, slope, structure, from: first.time, time: newest.time };
}

/** The recent breaks against the position that were taken back, oldest first. */
function falseBreaks(run: readonly Bar[], side: number, price: number, tick: number) {
  const found: { range: ShortRange; reclaim: Reclaim }[] = [];
  const edge = tick / 2;
  const newest = run.length - 1;
  // Leaves room for twelve bars before the break: a run of 16 is searched from index 12 to 14. The
  // newest bar can neither break the bound nor take it back here, so a reclaim has a later bar
  // behind it.
  for (let at = Math.max(rangeBars, run.length - rangeBars); at < newest; at++) {
    const before = run.slice(at - rangeBars, at);
    const [low, high] = [worstOf(before, 1), worstOf(before, -1)];
    const level = side > 0 ? low : high;
    const isBeyond = (reached: number) => (level - reached) * side > edge;
    // A range narrower than four ticks is skipped, which also keeps the divisor of `location`
    // above zero.
    if (high - low < 4 * tick || !isBeyond(worstOf([run[at]], side))) continue;
    // The close may come in the breaking bar itself, giving 0, or in one of the next three. It
    // must pass the bound by more than half a tick.
    const delay = run.slice(at, Math.min(at + 4, newest)).findIndex(({ c }) => (c - level) * side > edge);
    if (delay < 0) continue;
    const bar = run[at + delay];
    const location = (price - low) / (high - low);
    found.push({
      range: { high, low, mid: (high + low) / 2, location },
      reclaim: {
        direction: side,
        level,
        bar,
        extreme: worstOf(run.slice(at, at + delay + 1), side),
        time: run[at].time,
        confirmedAt: run[newest].time,
        active: !isBeyond(price) && !run.slice(at + delay + 1).some(({ c }) => isBeyond(c)),
      },
    });
  }
  return found;
}

function judgeStructure(
  run: readonly Bar[],
  side: number,
  price: number,
  tick: number,
  trend: number,
): ExitContext {
  const close = run.at(-1)!.c;
  const breaks = falseBreaks(run, side, price, tick);
  // The price may have slipped back from the last close by a tick, or by the move since the
  // fourth-last close if that is larger.
  const isCarried =
    trend === side && (close - price) * side <= Math.max(tick, Math.abs(close - run.at(-4)!.c));
  const holding = breaks.find(
    ({ reclaim }) => isCarried && reclaim.active && (close - reclaim.bar.c) * side >= tick,
  );
  if (holding)
    return {
      ...holding,
      allowed: false,
      code: 'reclaim-holds',
      message: `Fausse cassure ${side > 0 ? 'basse' : 'haute'} réintégrée, puis structure courte ${trendWord(side)} confirmée. Le niveau repris tient encore : surveiller son maintien et les protections, sans fermer sur le seul biais opposé.`,
    };
  const lost = breaks.find(({ reclaim }) => !reclaim.active);
  // Without a lost reclaim, the reference is the worst price of the six bars before the last two,
  // so the closes being tested don't set it.
  const reference = lost?.reclaim.level ?? worstOf(run.slice(-8, -2), side);
  // With a reference of 100 and ticks of 0.25, a long position's closes of 99.5 and 99.25 and a
  // price of 99.25 pass, being more than 0.125 below it. One such close isn't enough.
  if (
    trend === -side &&
    [run.at(-2)!.c, close, price].every(reached => (reference - reached) * side > tick / 2)
  )
    return {
      ...lost,
      direction: -side,
      reference,
      allowed: true,
      code: 'structure-lost',
      message: `Structure courte perdue : deux clôtures et le prix confirment une rupture ${trendWord(-side)}. Une fermeture peut être proposée si le biais reste opposé.`,
    };
  if (lost)
    return {
      ...lost,
      allowed: false,
      code: 'reclaim-invalidated',
      message:
        'Le niveau réintégré a été reperdu. Surveiller l’invalidation et les protections; attendre deux clôtures et une structure opposée pour une fermeture sur changement de biais.',
    };
  return {
    allowed: false,
    code: 'await-confirmation',
    message:
      trend === side
        ? `La structure courte reste ${trendWord(side)} dans le sens de la position. Surveiller les protections; le biais opposé seul ne confirme pas une sortie.`
        : 'Un biais opposé seul ne justifie pas une fermeture; attendre une confirmation de perte de structure.',
  };
}

/** An opposite bias alone closes nothing: the stop must be reached, or the short structure lost. */
export function positionExitContext(question: Partial<ExitQuestion> = {}): ExitContext {
  // The defaults of 0 and NaN fail the checks below, so an empty question is answered as
  // unavailable.
  const {
    positionSide: side = 0,
    price,
    bars = [],
    now = Number.NaN,
    tickSize = 0.25,
    average,
    stop,
  } = question;
  const unavailable = (message: string): ExitContext => ({ allowed: false, code: 'unavailable', message });
  if (Math.abs(side) !== 1 || !isPrice(price) || !Number.isFinite(now) || !(tickSize > 0))
    return unavailable('Suivi de position indisponible : cotation, sens ou horodatage manquant.');
  if (isPrice(stop) && (price - stop) * side <= 0)
    return {
      allowed: true,
      code: 'stop-reached',
      message: 'Le stop vérifié est atteint : le contexte de range ne suspend pas la protection.',
    };
  const run = recentClosed(bars, now);
  // Sixteen bars also cover the places counted back from the end that later steps read without a
  // check. The newest may have closed up to two minutes ago.
  if (run.length < 16 || now - run.at(-1)!.time - minute > 2 * minute)
    return unavailable(
      'Confirmation de sortie en attente : au moins 16 clôtures 1 min consécutives et récentes sont nécessaires.',
    );
  const shortTrend = readShortTrend(run, tickSize);
  return {
    ...judgeStructure(run, side, price, tickSize, shortTrend.direction),
    shortTrend,
    profitPoints: isPrice(average) ? (price - average) * side : undefined,
  };
}
