/** Shares a sample out among years by their number of origins, one at least for each where there is room. */
export function yearQuotas(eligible: readonly number[], sought: number): number[] {
  const total = eligible.reduce((sum, count) => sum + count, 0);
  const size = Math.min(sought, total);
  const base = size >= eligible.length ? 1 : 0;
  const shares = eligible.map(count => ((size - base * eligible.length) * count) / total);
  const quotas = shares.map((share, year) => Math.min(eligible[year], base + Math.floor(share)));
  const turns = [...eligible.keys()].sort((a, b) => (shares[b] % 1) - (shares[a] % 1) || a - b);
  let left = size - quotas.reduce((sum, quota) => sum + quota, 0);
  while (left > 0)
    for (const year of turns) {
      if (!left || quotas[year] === eligible[year]) continue;
      quotas[year]++;
      left--;
    }
  return quotas;
}

/** The places of a quota among a year's origins, evenly spread. */
export function spreadPositions(eligible: number, quota: number): number[] {
  if (quota === 1) return [Math.floor(eligible / 2)];
  return Array.from({ length: quota }, (_, index) => Math.round((index * (eligible - 1)) / (quota - 1)));
}
