import type { Contract } from '../types';

/** The two index products that are always offered: choosing one means the contract active at the time. */
export const nasdaqIndexChoices: readonly Contract[] = [
  { id: 'MNQ', name: 'MNQ', symbolId: 'F.US.MNQ', tickSize: 0.25, tickValue: 0.5 },
  { id: 'NQ', name: 'NQ', symbolId: 'F.US.ENQ', tickSize: 0.25, tickValue: 5 },
];

const byName = new Intl.Collator('en', { numeric: true });

/** The key of a favourite: the product where there is one, so that it outlives the expiry. */
export function contractFavoriteKey(contract: Pick<Contract, 'id' | 'symbolId'>): string {
  return contract.symbolId || contract.id;
}

/** The usable contracts of a catalogue in the order of the picker, favourites first. */
export function availableContracts(
  contracts: readonly (Contract | null | undefined)[],
  favourites: ReadonlySet<string>,
): Contract[] {
  const rank = (contract: Contract) => (favourites.has(contractFavoriteKey(contract)) ? 0 : 1);
  return contracts
    .filter((contract): contract is Contract => Boolean(contract?.id && contract.name))
    .sort((a, b) => rank(a) - rank(b) || byName.compare(a.name, b.name));
}

/** The contract to show for a choice. An index choice never falls back to another product. */
export function selectContract(contracts: readonly Contract[], preference: string): Contract | undefined {
  const index = nasdaqIndexChoices.find(({ id, symbolId }) => preference === id || preference === symbolId);
  const active = (symbolId?: string) =>
    contracts.find(contract => contract.activeContract === true && contract.symbolId === symbolId);
  if (index) return active(index.symbolId);
  return (
    contracts.find(({ id }) => id === preference) ??
    active(preference) ??
    contracts.find(({ symbolId }) => symbolId === preference) ??
    active('F.US.MNQ') ??
    contracts[0]
  );
}

/**
 * The expiry to stay on when an index choice would go on to the next one: its open position needs its price. Nothing
 * when the chosen one is right.
 */
export function heldExpiry(
  contracts: readonly Contract[],
  preference: string,
  chosen: Contract | undefined,
  open: readonly string[],
): Contract | undefined {
  const isIndexChoice = nasdaqIndexChoices.some(
    ({ id, symbolId }) => preference === id || preference === symbolId,
  );
  if (!chosen || !isIndexChoice || open.includes(chosen.id)) return undefined;
  return contracts.find(({ id, symbolId }) => symbolId === chosen.symbolId && open.includes(id));
}

/** The product's name as the trader knows it, empty when nothing is known. */
export function contractDisplayName(contract?: Pick<Contract, 'symbolId' | 'description'>): string {
  const product = contract?.symbolId?.split('.').at(-1)?.toUpperCase();
  if (product === 'MNQ') return 'E-micro NQ 100';
  if (product === 'ENQ' || product === 'NQ') return 'E-mini Nasdaq-100';
  return contract?.description?.trim() ?? '';
}
