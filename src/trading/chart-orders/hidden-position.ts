import { sizeText } from '../dangers/contract-holding';
import { providerOf } from './lines';
import type { ChartPosition } from './types';

/** What the live account of the chart holds. */
export interface LiveHolding {
  position?: ChartPosition;
  /** The contract that the chart shows. */
  contract?: string;
  /** It holds another contract, too. */
  elsewhere?: boolean;
}

function nameOf({ position, contract, elsewhere }: LiveHolding): string | undefined {
  if (!position?.quantity) return elsewhere ? 'autre contrat' : undefined;
  return [providerOf(position), sizeText(position.quantity), contract].filter(Boolean).join(' ');
}

/**
 * Says which open position the chart doesn't show: the account must not look flat. A replay (nothing is given then) reads
 * no account, so it goes by what was held before it.
 */
export function createHiddenPosition(): (live: LiveHolding | undefined) => string | undefined {
  let left: string | undefined;
  return live => {
    // Beside a simulated position the line may be cut: what is held comes first.
    if (!live) return left && `Réel : ${left} · position laissée ouverte`;
    left = nameOf(live);
    return live.elsewhere ? 'Position sur un autre contrat' : undefined;
  };
}
