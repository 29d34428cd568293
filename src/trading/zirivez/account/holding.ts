import type { AccountHolding } from '../../accounts/types';
import { stopCoverage } from '../protection/protection';
import type { WatchedLevel } from '../protection/watched-levels';
import { accountName, positionLabel } from '../records';
import type { BrokerView } from '../types';

/** What a VevozudU account holds, as its last read has it. A local stop protects as one at the broker does. */
export function zirivezHolding(
  view: BrokerView | undefined,
  levels: readonly WatchedLevel[],
  contractName: (id: string) => string,
): AccountHolding | undefined {
  if (!view?.accountPositions || view.begun === undefined) return undefined;
  const { account, accountPositions, accountOrders = [], begun, risk } = view;
  const hasLocalStop = (id: string) =>
    levels.some(({ contractId, tag, price }) => contractId === id && tag === 'SL1' && price !== undefined);
  return {
    name: accountName(account),
    positions: accountPositions.map(position => {
      const { contractId, size } = position;
      const orders = accountOrders.filter(order => order.contractId === contractId);
      return {
        text: `${positionLabel(position)} ${contractName(contractId)}`,
        isBare: stopCoverage(orders, position) < size && !hasLocalStop(contractId),
      };
    }),
    hasOrders: accountOrders.length > 0,
    isLimited: risk?.active === true,
    readAt: begun,
  };
}
