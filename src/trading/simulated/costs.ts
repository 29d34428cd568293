import type { ReplayCosts } from './types';

type Named = { symbolId?: string; name?: string } | undefined;

/** The symbol under which a contract's costs are kept, whatever its expiry. */
export function replayCostSymbol(contract: Named): string {
  const symbol = contract?.symbolId?.split('.').at(-1);
  if (symbol) return symbol.toUpperCase();
  const name = (contract?.name ?? '').toUpperCase().replace(/^\//, '');
  return /^([A-Z0-9]+?)[FGHJKMNQUVXZ]\d{1,4}$/.exec(name)?.[1] ?? name;
}

/** The costs that the trader saved for a contract, else the usual ones. */
export function replayCosts(contract: Named, profiles: ReadonlyMap<string, ReplayCosts>): ReplayCosts {
  const symbol = replayCostSymbol(contract);
  const saved = profiles.get(symbol);
  if (saved && [saved.commission, saved.fee].every(cost => Number.isFinite(cost) && cost >= 0)) return saved;
  return symbol === 'MNQ' ? { commission: 0.5, fee: 0.72 } : { commission: 0, fee: 0 };
}
