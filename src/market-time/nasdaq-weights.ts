import { compareWeights, type NasdaqRow } from './nasdaq-roster';

const fewestMembers = 95;
const mostMembers = 110;

/** The ten heaviest of some companies, the heaviest first. */
export function topWeightedNasdaqRows(rows: readonly NasdaqRow[]): NasdaqRow[] {
  return rows
    .filter(([, , weight]) => Number.isFinite(weight))
    .sort(compareWeights)
    .slice(0, 10);
}

/** Observed weights by symbol; fails with a message for the trader unless they make up a whole index. */
export function weightMap(entries: unknown): Map<string, number> {
  if (!Array.isArray(entries) || entries.length < fewestMembers || entries.length > mostMembers)
    throw new Error('Tableau Slickcharts incomplet.');
  const weights = new Map<string, number>();
  let total = 0;
  for (const entry of entries) {
    const [symbol, weight] = Array.isArray(entry) ? entry : [];
    const isSymbol = typeof symbol === 'string' && /^[A-Z\d][A-Z\d.-]{0,11}$/.test(symbol);
    const isWeight = typeof weight === 'number' && weight >= 0 && weight <= 100;
    if (!isSymbol || !isWeight || weights.has(symbol)) throw new Error('Pondérations Slickcharts invalides.');
    weights.set(symbol, weight);
    total += weight;
  }
  // The weights are rounded: their sum is a little more or less than 100.
  if (Math.abs(total - 100) > 2 + 1e-9) throw new Error('Total des pondérations Slickcharts invalide.');
  return weights;
}
