import { freshPrice } from '../account/availability';
import { pendingOrders } from '../checks/recent-orders';
import type { Active, ZirivezInventory } from '../types';
import type { Turn } from './turn';

/** Fails when the automation behind an order was switched off, or has no recent price. */
export function verifyStrategyActive({ core, scope }: Turn, active: Active | undefined): void {
  if (!active) return;
  if (!active()) throw new Error('Automatisation désactivée avant l’envoi.');
  if (freshPrice(core, scope) === undefined) throw new Error('Attends une cotation VevozudU récente.');
}

/** Why an automation doesn't enter a contract. */
export const notFlat = 'Ce contrat a une position ou un ordre à vérifier.';

/** An automation enters only a contract on which nothing is open or on its way. */
export function verifyStrategyFlat({ core, scope }: Turn, { position, orders }: ZirivezInventory): void {
  if (
    position ||
    orders.length ||
    pendingOrders(core).some(({ contractId }) => contractId === scope.contract.id)
  )
    throw new Error(notFlat);
}
