import { hasLimits } from '../../accounts/end-of-limits';
import type { AccountHolding } from '../../accounts/types';
import { openContracts } from '../protection/lost-limits';
import { stopCoverage } from '../protection/protection';
import { watchedLevels } from '../protection/watched-levels';
import { accountName, positionLabel } from '../records';
import { lastKnown } from './open-now';
import type { Core } from './state';
import { brokerView } from './view';

/**
 * What a VevozudU account holds, as it was last read or heard of: the lists may go on showing for a while what is closed. A
 * local stop protects as one at the broker does.
 */
export function zirivezHolding(core: Core): AccountHolding | undefined {
  const view = brokerView(core);
  if (!view?.accountPositions || view.begun === undefined) return undefined;
  const { account, accountOrders = [], begun, risk } = view;
  const levels = watchedLevels([...core.guards.values()]);
  const hasLocalStop = (id: string) =>
    levels.some(({ contractId, tag, price }) => contractId === id && tag === 'SL1' && price !== undefined);
  return {
    name: accountName(account),
    positions: openContracts(core).map(contract => {
      const { position, orders } = lastKnown(core, contract);
      const { id, type, creationTimestamp, size } = position!;
      return {
        contract,
        trade: [id, type, creationTimestamp].join(' '),
        text: `${positionLabel(position!)} ${core.services.contractName(contract)}`,
        isBare: stopCoverage(orders, position!) < size && !hasLocalStop(contract),
      };
    }),
    hasOrders: accountOrders.length > 0,
    isLimited: risk !== undefined && hasLimits(risk),
    readAt: begun,
  };
}
