/*
 * Rebuilds closed trades by replaying an account's executions, oldest first, contract by contract.
 * An execution whose result is null opens a lot; one with a finite result uses up lots of the
 * opposite side and becomes a closed trade. Lots are reduced in place as they are used, so each
 * closing sees just what earlier ones left over.
 */
import { contractNameOf } from '../../../feeds/contracts/contract-name';
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { zirivezTradeNet } from '../../../trading/open-pnl';
import type { ZirivezTrade } from '../../../trading/types';
import { dayKey } from '../figures/periods';
import type { ClosedTrade, ContractLookup } from './types';

/** The broker rounds its results: prices explain one when they come this close, in USD. */
const tolerance = 0.02;

type Execution = ZirivezTrade & { time: number };

interface Lot {
  side: number;
  remaining: number;
  price: number;
  time: number;
  /** USD a contract. */
  cost: number;
}

const isUsable = ({ voided, contractId, side, size, price, time }: Execution) =>
  !voided &&
  typeof contractId === 'string' &&
  (side === 0 || side === 1) &&
  Number.isInteger(size) &&
  size > 0 &&
  Number.isFinite(price) &&
  Number.isFinite(time);

/**
 * Uses up lots from the front and changes their `remaining`. Taking 2 from lots of 1 at 100 and 1
 * at 101 gives `paid` 201 and `missing` 0; `missing` stays above 0 when the lots run out.
 */
function take(lots: Lot[], size: number) {
  let [missing, paid, cost] = [size, 0, 0];
  for (const lot of lots) {
    const taken = Math.min(lot.remaining, missing);
    lot.remaining -= taken;
    missing -= taken;
    paid += lot.price * taken;
    cost += lot.cost * taken;
  }
  return { missing, paid, cost, time: lots[0]?.time };
}

function close(execution: Execution, lots: Lot[], lookup: ContractLookup): ClosedTrade {
  const { contractId, side, size, price, time } = execution;
  const contract = lookup(contractId);
  const [gross, factor] = [execution.profitAndLoss!, dollarsPerPoint(contract)];
  const direction = side === 1 ? 1 : -1;
  const pointsFrom = (paid: number) => (price * size - paid) * direction;
  // At 20 USD a point, a sale of 1 at 102 with a result of 20 is explained by 101 paid, not by
  // 100.
  const explains = (paid: number) => Math.abs(pointsFrom(paid) * factor! - gross) < tolerance;
  const opposite = lots.filter(lot => lot.side !== side);
  // The broker may close another lot than the oldest: its result tells which.
  const exact = factor && opposite.find(lot => lot.remaining >= size && explains(lot.price * size));
  // Without an exact lot the oldest are used up even if they don't explain the result, so that the
  // open quantity keeps in step.
  const taken = take(exact ? [exact] : opposite, size);
  const isFound = !taken.missing && (!factor || explains(taken.paid));
  return {
    id: String(execution.id),
    contract: contract?.name ?? contractNameOf(contractId),
    contractId,
    day: dayKey(time),
    direction,
    quantity: size,
    entry: isFound ? { time: taken.time, price: taken.paid / size } : {},
    exit: { time, price },
    net: zirivezTradeNet(execution) - (isFound ? taken.cost : 0),
    points: factor ? gross / factor : isFound ? pointsFrom(taken.paid) : undefined,
  };
}

/** One closed trade for each closing execution of an account, oldest first. The executions may come in any order. */
export function zirivezClosedTrades(
  executions: readonly ZirivezTrade[],
  lookup: ContractLookup,
): ClosedTrade[] {
  // Of repeated ids the last row counts. An unreadable timestamp becomes NaN, which `isUsable`
  // drops before it can upset the sort.
  const ordered = [...new Map(executions.map(row => [row.id, row])).values()]
    .map(row => ({ ...row, time: Date.parse(row.creationTimestamp ?? '') }))
    .filter(isUsable)
    .sort((a, b) => a.time - b.time || a.id - b.id);
  const open = new Map<string, Lot[]>();
  const trades: ClosedTrade[] = [];
  for (const execution of ordered) {
    const { contractId, side, size, price, time, profitAndLoss } = execution;
    const lots = (open.get(contractId) ?? []).filter(lot => lot.remaining);
    open.set(contractId, lots);
    // The opening's costs wait in the lot until a closing that finds its entry deducts them.
    if (profitAndLoss === null)
      lots.push({ side, remaining: size, price, time, cost: -zirivezTradeNet(execution) / size });
    else if (Number.isFinite(profitAndLoss)) trades.push(close(execution, lots, lookup));
  }
  return trades;
}
