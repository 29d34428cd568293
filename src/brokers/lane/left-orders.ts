import type { AccountKey } from '../../trading/accounts/account-key';
import { restingExits } from '../venue/order-rules';
import type { ContractHolding } from './contract-holding';
import type { Dangers } from './dangers';

/** A contract as its trader knows it. */
export interface NamedContract {
  account: AccountKey;
  contract: string;
  /** The account and the contract in words. */
  about: string;
}

/**
 * Follows the orders of a position of which a part has left: a stop for more contracts than remain would open the other
 * side. No order is cancelled by itself, so a line stays until they fit, or have opened what is told for itself.
 */
export function watchExcessOrders(
  { watch }: Pick<Dangers, 'watch'>,
  { account, contract, about }: NamedContract,
  held: () => ContractHolding,
): void {
  const side = Math.sign(held().position?.quantity ?? 0);
  watch(
    {
      account,
      name: `excess ${contract}`,
      whileBusy: true,
      text: `${about} · Les ordres de sortie ouverts dépassent la position : ils peuvent en ouvrir une dans l’autre sens. Ajuste-les.`,
      stands() {
        const { position, orders } = held();
        const left = (position?.quantity ?? 0) * side;
        return left >= 0 && restingExits(orders, side > 0 ? 'SELL' : 'BUY') > left;
      },
      looms: () => true,
    },
    0,
  );
}
