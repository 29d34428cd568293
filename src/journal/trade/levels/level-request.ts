import { tickPrice } from '../../../market-time/levels/price-grid';
import type { Bar } from '../../../market-time/types';
import type { ManualTarget, TradeSide } from '../types';

/** How levels are found where nothing else is asked for. */
interface LevelOptions {
  /** Least reward for one of risk. */
  rewardRisk: number;
  /** Newest bars behind whose extreme the stop stands, and the least ticks between both. */
  wickLookback: number;
  bufferTicks: number;
  /** Fewest past windows that may set the levels; 30 at the least. */
  minSamples: number;
  maxBars: number;
  /** Share of the past windows that the first stop would have outlived. */
  stopQuantile: number;
  /** False gives the levels also where they miss the wanted ratio. */
  enforceRewardRisk: boolean;
}

interface LevelEntry {
  entry: number;
  side: TradeSide;
  /** How long the trade may last, and the length of a bar, in ms. */
  horizonMs: number;
  frameMs: number;
  asOf: number;
  /** Bars of the same unit in which past moves are measured, in place of the others. */
  historyBars?: readonly Bar[];
  /** The stop stands beyond this price, no target beyond that one. */
  invalidationPrice?: number;
  targetLimit?: number;
  manualTarget?: ManualTarget;
  usdPerPoint?: number;
  /** The bars are whole futures trading days, or those of a future within its day. */
  globexDaily?: boolean;
  globexIntraday?: boolean;
}

/** An entry that wants a stop and a target. */
export interface LevelRequest extends LevelEntry, Partial<LevelOptions> {
  tickSize?: number;
}

/** A checked request. Its prices are counted in ticks, too. */
export interface CheckedRequest extends LevelEntry, LevelOptions {
  tickSize: number;
  entryTicks: number;
  /** Most ticks that a target may be away. */
  targetCap: number;
  /** Ticks to the trader's own target. */
  manualTicks?: number;
}

/** Takes away what binary fractions leave of a whole number of ticks. */
export const dust = 1e-9;

const maximumBars = 50_000;

const isWhole = (value: number, least: number) => Number.isSafeInteger(value) && value >= least;
const isPrice = (value: number) => value > 0 && value < Infinity;

function manualDistance(
  { value, unit }: ManualTarget,
  { entry, side, usdPerPoint = 0 }: Pick<LevelRequest, 'entry' | 'side' | 'usdPerPoint'>,
): number {
  if (unit === 'price') return (value - entry) * side;
  if (unit === 'percent') return (entry * value) / 100;
  return unit === 'usd' ? value / usdPerPoint : value;
}

function refusedNumbers(request: CheckedRequest): string | undefined {
  const { entry, side, tickSize, asOf, rewardRisk, frameMs, horizonMs, globexDaily, stopQuantile } = request;
  const isRatio = rewardRisk >= 1 && rewardRisk < Infinity;
  const isSide = side === 1 || side === -1;
  if (!isPrice(entry) || !isPrice(tickSize) || !Number.isFinite(asOf) || !isRatio || !isSide)
    return 'Prix, sens, tick, heure de référence et ratio rendement/risque valides requis.';
  const isHorizon = isWhole(horizonMs, 1) && (globexDaily || horizonMs % frameMs === 0);
  if (!isWhole(frameMs, 1000) || !isHorizon)
    return 'L’horizon doit être un multiple entier de l’unité des bougies clôturées.';
  const { wickLookback, bufferTicks, maxBars, minSamples } = request;
  const areCounts = isWhole(wickLookback, 1) && isWhole(maxBars, 1) && isWhole(minSamples, 1);
  if (!areCounts || wickLookback > 1000 || !isWhole(bufferTicks, 0))
    return 'Paramètres de mèches, de buffer ou d’historique invalides.';
  if (!(stopQuantile >= 0.5 && stopQuantile <= 0.95))
    return 'Le quantile du stop doit être compris entre 0,50 et 0,95.';
  return undefined;
}

/** Counts the trader's target in ticks; a French text when it can't be placed. */
function manualTicks(request: CheckedRequest, target: ManualTarget): number | string {
  const { entryTicks, side, tickSize, usdPerPoint = 0, targetCap } = request;
  const { value, unit } = target;
  if (!isPrice(value) || !['points', 'percent', 'usd', 'price'].includes(unit))
    return 'TP personnalisé invalide.';
  if (unit === 'usd' && !isPrice(usdPerPoint))
    return 'La valeur du point en dollars US est indisponible pour ce contrat.';
  const ticks = Math.floor(manualDistance(target, request) / tickSize + dust);
  if (!isWhole(ticks, 1) || !(entryTicks + side * ticks > 0))
    return 'Le TP choisi doit être à au moins un tick du bon côté de l’entrée.';
  if (ticks > targetCap) return 'Le TP choisi dépasse la borne de prise de profit de ce scénario.';
  return ticks;
}

/** Checks what a request asks for and puts its entry on the grid; a French text when levels can't be made from it. */
export function checkLevelRequest(request: LevelRequest): CheckedRequest | string {
  const {
    entry,
    side,
    tickSize = 0,
    rewardRisk = 1.5,
    wickLookback = 3,
    bufferTicks = 10,
    minSamples = 30,
    maxBars = maximumBars,
    stopQuantile = 0.5,
    enforceRewardRisk = true,
    invalidationPrice,
    targetLimit,
    manualTarget,
  } = request;
  const entryTicks = Math.round(entry / tickSize);
  const checked: CheckedRequest = {
    ...request,
    tickSize,
    rewardRisk,
    wickLookback,
    bufferTicks,
    minSamples,
    maxBars,
    stopQuantile,
    enforceRewardRisk,
    entryTicks,
    targetCap: Infinity,
  };
  const refusal = refusedNumbers(checked);
  if (refusal) return refusal;

  const rounded = tickPrice(entryTicks, tickSize);
  if (!isPrice(rounded)) return 'Prix d’entrée arrondi au tick invalide.';
  const isBeyond = (price: number, direction: number) => isPrice(price) && (price - rounded) * direction > 0;
  if (invalidationPrice !== undefined && !isBeyond(invalidationPrice, -side))
    return 'Borne d’invalidation structurelle incompatible avec le sens du trade.';
  if (targetLimit !== undefined && !isBeyond(targetLimit, side))
    return 'Borne de prise de profit incompatible avec le sens du trade.';
  checked.entry = rounded;
  checked.maxBars = Math.min(maxBars, maximumBars);
  if (targetLimit !== undefined)
    checked.targetCap = Math.floor(((targetLimit - rounded) * side) / tickSize + dust);
  if (!manualTarget) return checked;
  const ticks = manualTicks(checked, manualTarget);
  return typeof ticks === 'string' ? ticks : { ...checked, manualTicks: ticks };
}
