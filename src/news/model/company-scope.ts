/** Whose company news are wanted, and how far back. */
export interface CompanyScope {
  scope: 'ndx' | 'ndx-top10';
  minutes: number;
}

/** What one view wants, and from which source. */
export interface CompanyWish extends CompanyScope {
  source?: string;
}

/** The wish of a view whose category is one of the Nasdaq-100. */
export function companyWish(category: string, minutes: number, source: string): CompanyWish | undefined {
  return category === 'ndx' || category === 'ndx-top10' ? { scope: category, minutes, source } : undefined;
}

/** The widest of the wishes that a provider can serve. */
export function companyScopeFor(
  provider: string,
  wishes: readonly (CompanyWish | undefined)[],
): CompanyScope | undefined {
  const served = wishes.flatMap(wish =>
    wish && ['', 'all', provider].includes(wish.source?.toLowerCase() ?? '') ? wish : [],
  );
  if (!served.length) return undefined;
  return {
    scope: served.some(({ scope }) => scope === 'ndx') ? 'ndx' : 'ndx-top10',
    minutes: Math.max(...served.map(({ minutes }) => minutes)),
  };
}
