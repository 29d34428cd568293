import { stillOpen } from '../../accounts/still-open';
import { positionLabel } from '../records';
import { toldClosed } from './open-now';
import type { Core } from './state';

/**
 * Ends a sentence that calls a contract flat: what is still open on the account's other contracts follows, so that it
 * never passes for the whole account.
 */
export function onThisContract(core: Core, contractId: string): { text: string; isFlat: boolean } {
  const others = (core.known?.read.accountPositions ?? []).filter(
    position => position.contractId !== contractId && position.size && !toldClosed(core, position),
  );
  const held = others.map(other => `${positionLabel(other)} ${core.services.contractName(other.contractId)}`);
  return { text: ` sur ce contrat.${held.length ? ` ${stillOpen(held)}` : ''}`, isFlat: !held.length };
}
