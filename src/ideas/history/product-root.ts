/** The two sizes of the Nasdaq-100 future. */
export type ProductRoot = 'NQ' | 'MNQ';

/** The product that the name of a file or a contract tells. */
export function productRoot(name: string): ProductRoot | undefined {
  const [, root] = /(?:^|[^A-Z\d])(MNQ|ENQ|NQ)(?:[HMUZ]\d|[^A-Z\d]|$)/.exec(name.toUpperCase()) ?? [];
  if (!root) return undefined;
  return root === 'MNQ' ? root : 'NQ';
}
