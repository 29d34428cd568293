import { tickPrice } from '../../../market-time/levels/price-grid';
import type { Bar } from '../../../market-time/types';
import type {
  AdaptiveLevels,
  ExcursionReading,
  LevelBasis,
  RewardRiskShortfall,
  TouchFrequency,
  TradeLevel,
  WickBoundary,
} from '../types';
import { type ExcursionSample, quantile, readExcursions, touchFrequency } from './excursions';
import { type CheckedRequest, checkLevelRequest, dust, type LevelRequest } from './level-request';
import { type PreparedBar, prepareBars } from './prepared-bars';

const fewestWindows = 30;
/** The shares of past windows from which a target may come, the nearest first. */
const targetQuantiles = [0.5, 0.65, 0.8];
const ratioDust = 1e-12;

/** The present market of a trade: its ATR, where its stop must stand and how far such trades went. */
interface TradeMarket {
  request: CheckedRequest;
  atr: number;
  wick: WickBoundary;
  /** Points from the entry to the price that the stop must not be nearer than. */
  wickDistance: number;
  /** How far past windows went for and against the trade, in ATR; each list in rising order. */
  favorable: readonly number[];
  adverse: readonly number[];
  /** There are enough past windows to go by. */
  isEmpirical: boolean;
  /** How far the market may go without them: the ATR grows with the root of the time. */
  reach: number;
}

/** Stops in ticks, as the market asks for them. */
interface Stops {
  ticks: readonly number[];
  /** The least distance, and the largest of the terms that make it. */
  risk: number;
  source: string;
}

/** Targets in ticks. */
interface Targets {
  ticks: readonly number[];
}

/** The farthest target in ticks, where none is far enough for the risk. */
interface Shortfall {
  most: number;
  source: keyof typeof shortfallReasons;
}

const shortfallReasons = {
  'TP choisi': 'Le TP choisi est trop proche pour respecter le ratio et le stop protégé.',
  borne: 'La borne de prise de profit ne permet pas le ratio rendement/risque du stop requis.',
  'P80 historique': 'Le TP historique jusqu’au P80 ne permet pas le ratio rendement/risque demandé.',
};

/** The extreme of the latest bars behind which the stop stands, with the room that it needs. */
function wickBoundary(bars: readonly PreparedBar[], atr: number, request: CheckedRequest): WickBoundary {
  const { side, wickLookback, bufferTicks, tickSize, invalidationPrice } = request;
  const { segment } = bars[bars.length - 1];
  const recent = bars.slice(-wickLookback).filter(bar => bar.segment === segment);
  const prices = recent.map(({ h, l }) => (side > 0 ? l : h));
  if (invalidationPrice !== undefined) prices.push(invalidationPrice);
  return {
    count: recent.length,
    lastTime: recent[recent.length - 1].time,
    anchor: side > 0 ? Math.min(...prices) : Math.max(...prices),
    bufferPoints: Math.max(bufferTicks * tickSize, 0.1 * atr),
  };
}

function placeStops(market: TradeMarket): Stops {
  const { request, atr, wick, wickDistance, isEmpirical, reach } = market;
  const { tickSize, stopQuantile: first, invalidationPrice } = request;
  const adverse = (share: number) => quantile(market.adverse, share) * atr;
  const floor = isEmpirical ? Math.max(0.5 * atr, adverse(0.5)) : 0.5 * reach;
  const risk = Math.max(floor, wickDistance, isEmpirical ? adverse(first) : 0, tickSize);
  const [second, third] = first >= 0.8 ? [0.9, 0.95] : [0.65, 0.8];
  const quantiles = [first, Math.max(first, second), Math.max(first, third)];
  const distances = isEmpirical
    ? quantiles.map(share => Math.max(risk, adverse(share)))
    : [risk, Math.max(1.25 * risk, 0.75 * reach), Math.max(1.5 * risk, reach)];

  let source = 'excursion défavorable historique';
  if (risk === wickDistance)
    source =
      wick.anchor === invalidationPrice
        ? 'invalidation structurelle et marge de sécurité'
        : 'mèches récentes et marge de sécurité';
  else if (risk === floor) source = 'plancher ATR';
  else if (risk === tickSize) source = 'pas de cotation';
  return {
    ticks: distances.map(distance => Math.max(1, Math.ceil(distance / tickSize - dust))),
    risk,
    source,
  };
}

/** Targets that past windows reached, the first one far enough for the risk. They are never stretched for its sake. */
function empiricalTargets({ request, favorable, atr }: TradeMarket, stop: number): Targets | Shortfall {
  const { tickSize, targetCap, rewardRisk, enforceRewardRisk } = request;
  const reached = (share: number) => Math.floor((quantile(favorable, share) * atr) / tickSize + dust);
  const ticksOf = (share: number) => Math.min(targetCap, reached(share));
  const fitting = targetQuantiles.find(share => ticksOf(share) / stop + ratioDust >= rewardRisk);
  if (fitting === undefined && enforceRewardRisk)
    return { most: ticksOf(0.8), source: targetCap < reached(0.8) ? 'borne' : 'P80 historique' };
  const first = fitting ?? 0.8;
  return { ticks: [first, (first + 0.8) / 2, 0.8].map(ticksOf) };
}

/** Targets that are only as far away as the risk and the time ask for. */
function heuristicTargets({ request, reach }: TradeMarket, stops: readonly number[]): Targets | Shortfall {
  const { tickSize, targetCap, rewardRisk, enforceRewardRisk } = request;
  const ticksOf = (distance: number) => Math.min(targetCap, Math.floor(distance / tickSize + dust));
  const farthest = enforceRewardRisk ? targetCap : Math.min(targetCap, Math.max(1, ticksOf(1.5 * reach)));
  const ticks = [0.75, 1, 1.5].map((share, index) =>
    Math.min(farthest, Math.max(Math.ceil(stops[index] * rewardRisk - dust), ticksOf(share * reach))),
  );
  if (enforceRewardRisk && ticks[0] / stops[0] + ratioDust < rewardRisk)
    return { most: ticks[0], source: 'borne' };
  return { ticks };
}

function placeTargets(market: TradeMarket, stops: readonly number[], mostRisk: number): Targets | Shortfall {
  const { manualTicks, enforceRewardRisk } = market.request;
  if (manualTicks === undefined)
    return market.isEmpirical ? empiricalTargets(market, stops[0]) : heuristicTargets(market, stops);
  if (enforceRewardRisk && stops[0] > mostRisk) return { most: manualTicks, source: 'TP choisi' };
  return { ticks: [manualTicks, manualTicks, manualTicks] };
}

function describeBasis({ request, isEmpirical }: TradeMarket): LevelBasis {
  const { rewardRisk, targetLimit, manualTarget, stopQuantile } = request;
  let description =
    'Historique insuffisant : repli heuristique ATR × racine de la durée, mèches récentes et buffer. Les cibles géométriques ne sont pas des quantiles et aucune probabilité n’est inventée.';
  if (manualTarget)
    description =
      'TP personnalisé arrondi au tick vers l’entrée. Le SL protège les mèches récentes et la structure avec le buffer et le plancher de volatilité.';
  else if (isEmpirical)
    description = `Stop au-delà des mèches récentes et du buffer, avec plancher ATR et quantile MAE historique P${Math.round(100 * stopQuantile)} choisi. Cibles issues des excursions favorables historiques entre P50 et P80, sans étirement pour imposer le ratio.`;
  return {
    method: isEmpirical ? 'historical-atr-wick' : 'atr-wick-horizon-heuristic',
    description,
    rewardRisk,
    targetLimit,
    manualTarget,
  };
}

function describeExcursions({ favorable, adverse, isEmpirical, request }: TradeMarket): ExcursionReading {
  const n = favorable.length;
  const quantiles = (values: readonly number[], shares: readonly number[]) =>
    Object.fromEntries(shares.map(share => [`p${Math.round(100 * share)}`, quantile(values, share)]));
  return {
    available: isEmpirical,
    n,
    reason: isEmpirical
      ? `${n} fenêtres clôturées sans chevauchement ; excursions normalisées par l’ATR connu à chaque origine.`
      : `Historique comparable insuffisant : ${n}/${Math.max(fewestWindows, request.minSamples)} fenêtres complètes. Aucune probabilité de touche n’est fournie.`,
    quantilesATR: n
      ? { mfe: quantiles(favorable, targetQuantiles), mae: quantiles(adverse, [0.5, 0.65, 0.8, 0.9, 0.95]) }
      : undefined,
  };
}

function successReason({ request, isEmpirical }: TradeMarket, meetsRatio: boolean): string {
  if (!meetsRatio) return 'R/R sous l’objectif choisi. Les niveaux TP et SL restent disponibles.';
  if (request.manualTarget) return 'TP choisi compatible avec le ratio et la protection du stop.';
  return isEmpirical
    ? 'Niveaux empiriques compatibles avec le ratio primaire demandé.'
    : 'Niveaux heuristiques indicatifs ; historique insuffisant pour une probabilité.';
}

/** What a list of bars tells of its past at one time. */
interface KnownHistory extends ExcursionSample {
  question: string;
  asOf: number;
  /** The newest bar of the list had closed by then: later times read the same. */
  isSettled: boolean;
  bars: readonly PreparedBar[];
}

const histories = new WeakMap<readonly Bar[], KnownHistory>();

/** Reads the past of some bars once, until another one has closed: each pass asks several times. */
function readHistory(bars: readonly Bar[], request: CheckedRequest): KnownHistory | undefined {
  const { asOf, horizonMs, frameMs, maxBars, globexDaily, globexIntraday } = request;
  const last = bars[bars.length - 1];
  const length = bars.length;
  const question = [length, last?.time, horizonMs, frameMs, maxBars, globexDaily, globexIntraday].join();
  const known = histories.get(bars);
  const holds = known && (known.isSettled ? asOf >= known.asOf : asOf === known.asOf);
  if (holds && known.question === question) return known;
  const prepared = prepareBars(bars, request);
  if (!prepared) return undefined;
  const isSettled = last !== undefined && prepared.at(-1)?.time === last.time;
  const excursions = readExcursions(prepared, horizonMs, frameMs);
  const history = { question, asOf, isSettled, bars: prepared, ...excursions };
  histories.set(bars, history);
  return history;
}

/** Reads the market of a trade at its time; a French text when its bars don't reach that time. */
function readTradeMarket(bars: readonly Bar[], request: CheckedRequest): TradeMarket | string {
  const { entry, side, horizonMs, frameMs, asOf, minSamples, historyBars = bars } = request;
  const present = readHistory(bars, request);
  if (!present) return 'Horodatage historique invalide.';
  const latest = present.bars.at(-1);
  const nextClose = latest && (latest.day?.nextClose ?? latest.end + frameMs);
  // A later bar has closed that nobody has shown us.
  if (!latest?.atr || asOf >= nextClose!)
    return request.globexDaily
      ? 'ATR 14 indisponible : au moins 15 séances Daily clôturées et un relevé récent sont requis.'
      : 'ATR 14 indisponible : au moins 15 bougies clôturées continues et récentes sont requises.';

  const { atr } = latest;
  const wick = wickBoundary(present.bars, atr, request);
  const { up = [], down = [] } = readHistory(historyBars, request) ?? {};
  return {
    request,
    atr,
    wick,
    wickDistance: Math.max(0, (entry - (wick.anchor - side * wick.bufferPoints)) * side),
    favorable: side > 0 ? up : down,
    adverse: side > 0 ? down : up,
    isEmpirical: up.length >= Math.max(fewestWindows, minSamples),
    reach: atr * Math.sqrt(horizonMs / frameMs),
  };
}

/**
 * Three targets and three stops for an entry, from the closed bars of one unit that were known at a time. The stops
 * stand behind the latest wicks, the targets where past windows of the same length went; with too few windows the ATR
 * and the duration set both and no frequency is told.
 */
export function adaptiveTradeLevels(bars: readonly Bar[], request: LevelRequest): AdaptiveLevels {
  const { side, horizonMs, frameMs, asOf } = request;
  const facts = { side, horizonMs, frameMs, asOf };
  const checked = checkLevelRequest(request);
  if (typeof checked === 'string') return { ...facts, ready: false, entry: request.entry, reason: checked };
  const { entry, entryTicks, tickSize, rewardRisk, enforceRewardRisk, manualTicks } = checked;
  const market = readTradeMarket(bars, checked);
  if (typeof market === 'string') return { ...facts, ready: false, entry, reason: market };

  const { atr, wick, favorable, adverse, isEmpirical } = market;
  const basis = describeBasis(market);
  const volatility = describeExcursions(market);
  const known = { ...facts, entry, atr, wick, volatility, basis };
  const stops = placeStops(market);
  const mostRisk = manualTicks === undefined ? Infinity : Math.floor(manualTicks / rewardRisk + dust);
  const targets = placeTargets(market, stops.ticks, mostRisk);
  if ('most' in targets) {
    const { most, source } = targets;
    const rewardRiskShortfall: RewardRiskShortfall = {
      best: most / stops.ticks[0],
      required: rewardRisk,
      stopDistance: tickPrice(stops.ticks[0], tickSize),
      targetDistance: tickPrice(most, tickSize),
      stopSource: stops.source,
      targetSource: source,
    };
    return { ...known, ready: false, reason: shortfallReasons[source], rewardRiskShortfall };
  }

  const stopTicks = enforceRewardRisk ? stops.ticks.map(ticks => Math.min(ticks, mostRisk)) : stops.ticks;
  if (!targets.ticks.every(ticks => ticks >= 1) || ![...targets.ticks, ...stopTicks].every(Number.isFinite))
    return { ...known, ready: false, reason: 'Distances insuffisantes ou invalides après arrondi au tick.' };

  const levelOf = (kind: TradeLevel['kind'], index: number): TradeLevel => {
    const isTarget = kind === 'target';
    const ticks = isTarget ? targets.ticks[index] : stopTicks[index];
    const distance = tickPrice(ticks, tickSize);
    return {
      tag: `${isTarget ? 'TP' : 'SL'} ${index + 1}`,
      kind,
      index: index + 1,
      price: tickPrice(entryTicks + (isTarget ? side : -side) * ticks, tickSize),
      distance,
      probTouch: isEmpirical ? touchFrequency(isTarget ? favorable : adverse, distance, atr) : undefined,
      meetsRewardRisk: targets.ticks[index] / stopTicks[index] + ratioDust >= rewardRisk,
    };
  };
  const levels = [0, 1, 2]
    .map(index => levelOf('target', index))
    .concat([0, 1, 2].map(index => levelOf('stop', index)));
  if (!levels.every(({ price }) => price > 0 && price < Infinity))
    return {
      ...known,
      ready: false,
      reason: 'Un niveau calculé est nul, négatif ou hors de l’échelle de prix.',
    };

  const touches = (kind: TradeLevel['kind']) =>
    levels.flatMap(({ kind: own, probTouch }): TouchFrequency[] =>
      own === kind && probTouch ? [probTouch] : [],
    );
  const { meetsRewardRisk } = levels[0];
  return {
    ...known,
    ready: true,
    reason: successReason(market, meetsRewardRisk),
    stop: levels[3].price,
    target: levels[0].price,
    levels,
    volatility: { ...volatility, probTouchTP: touches('target'), probTouchSL: touches('stop') },
    basis: {
      ...basis,
      actualRewardRisk: targets.ticks[0] / stopTicks[0],
      rewardRiskMet: meetsRewardRisk,
    },
  };
}
