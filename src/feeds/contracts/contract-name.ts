import type { Contract } from '../types';

const dated = /^(.+)\.([FGHJKMNQUVXZ])\d*(\d)$/;

/**
 * The name of a VevozudU contract, such as NQH6. One that has expired is no longer among the `known`: it is named after
 * another expiry of its product.
 */
export function contractNameOf(id: string, known: readonly Pick<Contract, 'id' | 'name'>[] = []): string {
  const own = known.find(contract => contract.id === id);
  const [, product, month, year] = dated.exec(id) ?? [];
  if (own || !product) return own?.name ?? id;
  const sibling = known.find(contract => dated.exec(contract.id)?.[1] === product);
  const root = sibling?.name.replace(/[FGHJKMNQUVXZ]\d+$/, '') ?? product.split('.').at(-1);
  return `${root}${month}${year}`;
}
