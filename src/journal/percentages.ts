/**
 * Whole numbers in the proportion of some weights that add up to exactly `total`: what rounding down leaves goes to the
 * largest remainders, among equal ones to the first.
 */
export function percentages(
  rows: Iterable<readonly [key: string, weight: number]>,
  total = 100,
): Record<string, number> {
  const list = [...rows];
  const sum = list.reduce((all, [, weight]) => all + weight, 0);
  const shares = list.map(([key, weight]) => {
    const exact = sum > 0 ? (total * weight) / sum : 0;
    const whole = Math.floor(exact);
    return { key, whole, rest: exact - whole };
  });
  const given = shares.reduce((all, { whole }) => all + whole, 0);
  const byRest = [...shares].sort((a, b) => b.rest - a.rest);
  if (sum > 0) for (const share of byRest.slice(0, total - given)) share.whole++;
  return Object.fromEntries(shares.map(({ key, whole }) => [key, whole]));
}
