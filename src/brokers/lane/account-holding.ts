/*
 * Turns a relay's positions and orders into the rows of an account's holding, matching orders to a
 * position by contract id alone.
 */
import type { AccountHolding } from '../../trading/accounts/types';
import {
  type HeldOrder,
  type HeldPosition,
  priceOf,
  sizeText,
  stoppedContracts,
} from '../../trading/dangers/contract-holding';

/** The open positions of a relay's account, with whether each has its stop. */
export const openPositions = (
  positions: readonly HeldPosition[],
  orders: readonly HeldOrder[],
): AccountHolding['positions'] =>
  positions.map(position => {
    const { conId, symbol, quantity } = position;
    const own = orders.filter(order => order.conId === conId);
    // A stop for a part isn't enough: with 2 of 3 contracts covered, the position is bare.
    return {
      contract: String(conId),
      trade: `${Math.sign(quantity)} ${priceOf(position)}`,
      text: `${sizeText(quantity)} ${symbol}`,
      isBare: stoppedContracts({ position, orders: own }) < Math.abs(quantity),
    };
  });
