import {
  normalizeTradeBiasSelection,
  supportsTradeBiasSignal,
  type TradeBiasSelection,
} from '../../journal/bias-table/trade-bias-table';
import { isCondition } from '../../tables-alerts/conditions/composite-rules';
import type { AlertCondition } from '../../tables-alerts/conditions/types';
import { directionOf, type Side } from '../../trading/sides';
import type { StrategyOrder } from '../accounts/types';

/** The trader's own strategy, as it is stored. */
export interface ChartStrategy {
  name: string;
  /** Contracts of an entry. */
  quantity: number;
  mode: 'long' | 'short' | 'both';
  buy: readonly AlertCondition[];
  sell: readonly AlertCondition[];
  biasSelection: TradeBiasSelection;
  /** The bias opens positions; the conditions then only close them. */
  biasEntryEnabled: boolean;
}

/** Both sides, in the order in which they are looked at. */
export const sides: readonly Side[] = ['buy', 'sell'];

const allows = (mode: ChartStrategy['mode'], side: Side) =>
  mode === 'both' || mode === (side === 'buy' ? 'long' : 'short');
const isQuantity = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 1;

/** The sides on which the bias may open a position. */
export function biasSides({ biasEntryEnabled, biasSelection, mode }: ChartStrategy): Side[] {
  return sides.filter(
    side => biasEntryEnabled && allows(mode, side) && supportsTradeBiasSignal(biasSelection, side),
  );
}

/** Why a strategy can't be saved, in French. */
export function strategyProblem(strategy: ChartStrategy): string | undefined {
  const { name, quantity, biasEntryEnabled, buy, sell } = strategy;
  if (!name || !isQuantity(quantity)) return 'Indique un nom et un nombre entier de contrats.';
  if (biasEntryEnabled && !biasSides(strategy).length)
    return 'Coche une combinaison de biais directionnels compatible avec les positions autorisées.';
  if (!biasEntryEnabled && !buy.length && !sell.length)
    return 'Ajoute une condition BUY ou SELL, ou active le déclenchement par le biais.';
  return undefined;
}

/** A stored strategy. A damaged one raises: half of it must not trade. */
export function storedStrategy(stored: Partial<ChartStrategy>): ChartStrategy {
  const { name = '', quantity = 1, mode = 'long', buy = [], sell = [] } = stored;
  if (!isQuantity(quantity) || ![...buy, ...sell].every(isCondition)) throw new Error('Damaged strategy');
  const biasSelection = normalizeTradeBiasSelection(stored.biasSelection);
  return {
    name,
    quantity,
    mode,
    buy,
    sell,
    biasSelection,
    biasEntryEnabled: stored.biasEntryEnabled === true,
  };
}

/** The order for a signal: it opens a position or closes all of it, and never adds or reverses. */
export function strategyOrder(
  side: Side,
  mode: ChartStrategy['mode'],
  entryQuantity: number,
  position: number,
): StrategyOrder | undefined {
  if (position * directionOf(side) > 0) return undefined;
  if (position) return { side, quantity: Math.abs(position), close: true };
  return allows(mode, side) ? { side, quantity: entryQuantity, close: false } : undefined;
}
