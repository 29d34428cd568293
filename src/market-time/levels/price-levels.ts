import type { ChartLevel } from '../types';
import { tickPrice } from './price-grid';

/** An open position as far as its break-even stop needs it; `quantity` is negative for a short. */
export interface OpenPosition {
  average: number;
  quantity: number;
  lastPrice: number;
  tickSize: number;
}

export type BreakEvenStop = { price: number; error?: undefined } | { error: string; price?: undefined };

/** The stop that closes a position without loss, `offset` ticks in its favour; or why there can be none. */
export function breakEvenStop(
  { average, quantity, lastPrice, tickSize }: OpenPosition,
  offset: number,
): BreakEvenStop {
  if (!quantity || ![average, lastPrice, tickSize].every(Number.isFinite) || tickSize <= 0) {
    return { error: 'Une position ouverte et un dernier prix sont requis.' };
  }
  if (!Number.isSafeInteger(offset) || offset < 0) {
    return { error: 'Choisis un nombre entier positif ou nul de ticks.' };
  }
  const direction = Math.sign(quantity);
  // The margin keeps an average that lies on the grid on its own tick.
  const stopTick = Math.ceil((direction * average) / tickSize - 1e-8) + offset;
  const price = tickPrice(direction * stopTick, tickSize);
  if (!Number.isSafeInteger(stopTick) || !Number.isFinite(price)) {
    return { error: 'Ce décalage dépasse la plage de prix du contrat.' };
  }
  if (direction * (lastPrice - price) <= 0) {
    return { error: 'Le cours doit dépasser ce niveau dans le sens de la position.' };
  }
  return { price };
}

/** A take-profit or stop-loss setting, as far as its price needs it. */
export interface BracketSetting {
  tag: string;
  value: number;
  unit: string;
  /** Set where a level belongs to one entry of the plan. */
  key?: string;
  entryPrice?: number;
  entryOrderId?: string | number;
}

export interface BracketPlan {
  contractId?: string | number | null;
  side: string;
  entry: number;
  contracts: number;
  levels: readonly BracketSetting[];
}

/** A take-profit or stop-loss price of a plan. */
export interface TargetStopLevel extends ChartLevel {
  kind: 'target-stop';
  /** Distance from the plan's entry for all its contracts; null where the value of a tick is unknown. */
  dollars: number | null;
  key?: string;
  entryPrice?: number;
  entryOrderId?: string | number;
}

interface TickedContract {
  id?: string | number;
  tickSize: number;
  tickValue?: number;
}

/**
 * The prices of a plan's levels on the contract's grid. A level that has none is left out: a plan is sound when as many
 * levels come back as it has.
 */
export function targetStopLevels(
  plan: BracketPlan | null | undefined,
  contract: TickedContract | null | undefined,
): TargetStopLevel[] {
  if (!plan || !contract || !Number.isFinite(contract.tickSize) || contract.tickSize <= 0) return [];
  if (plan.contractId && plan.contractId !== contract.id) return [];
  const { side, entry, contracts } = plan;
  if (!Number.isSafeInteger(contracts) || contracts < 1 || !Number.isFinite(entry)) return [];
  if (side !== 'long' && side !== 'short') return [];

  const { tickSize } = contract;
  const tickValue = contract.tickValue && contract.tickValue > 0 ? contract.tickValue : null;
  const entryTick = Math.round(entry / tickSize);
  return plan.levels.flatMap(level => {
    if (!Number.isFinite(level.value) || !/^(TP|SL)[123]$/.test(level.tag)) return [];
    const target = level.tag.startsWith('TP');
    const direction = target === (side === 'long') ? 1 : -1;
    const tick =
      level.unit === 'price'
        ? Math.round(level.value / tickSize)
        : entryTick + direction * distanceInTicks(level, entry, contracts, tickSize, tickValue);
    const price = tickPrice(tick, tickSize);
    if (!Number.isSafeInteger(tick) || !Number.isFinite(price)) return [];
    return {
      tag: level.tag,
      label: level.tag,
      price,
      color: target ? '#79e4ba' : '#ff7d90',
      kind: 'target-stop',
      dollars: tickValue && Math.abs(tick - entryTick) * tickValue * contracts,
      ...(level.key && { key: level.key, entryPrice: level.entryPrice, entryOrderId: level.entryOrderId }),
    };
  });
}

/** A level's distance from the entry, at least one tick; NaN when the setting gives none. */
function distanceInTicks(
  { value, unit }: BracketSetting,
  entry: number,
  contracts: number,
  tickSize: number,
  tickValue: number | null,
): number {
  const distances: Record<string, number> = {
    points: value / tickSize,
    ticks: value,
    percent: (value * Math.abs(entry)) / (100 * tickSize),
    usd: tickValue ? value / (contracts * tickValue) : Number.NaN,
  };
  const distance = Math.round(distances[unit]);
  return value > 0 && Number.isSafeInteger(distance) ? Math.max(1, distance) : Number.NaN;
}
