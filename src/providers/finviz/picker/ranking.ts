import {
  compareWeights,
  type NasdaqRow,
  ndxConstituents,
  ndxRosterDate,
} from '../../../market-time/nasdaq-roster';

/** The companies by weight, and when the weights were observed. */
export interface CompanyRanking {
  rows: readonly NasdaqRow[];
  time: number;
}

const rosterTime = Date.parse(`${ndxRosterDate}T12:00:00Z`);
/** With fewer observed weights the order would be wrong. */
const leastWeights = 95;

/** Ranks the companies by the observed weights, or by the built-in ones where those can't be used. */
export function rankCompanies(stored: unknown, now: number): CompanyRanking {
  const { time = Number.NaN, entries } = (stored ?? {}) as { time?: number; entries?: unknown };
  const isSound = time >= rosterTime && time <= now && Array.isArray(entries);
  const observed = new Map<unknown, number>(
    isSound ? entries.filter(entry => Array.isArray(entry) && entry[1] > 0 && entry[1] <= 100) : [],
  );
  const weighed = ndxConstituents.flatMap(([symbol, company]): NasdaqRow[] => {
    const weight = observed.get(symbol);
    return weight === undefined ? [] : [[symbol, company, weight]];
  });
  const isUsed = weighed.length >= leastWeights;
  const rows = isUsed ? weighed : ndxConstituents;
  return { rows: rows.toSorted(compareWeights), time: isUsed ? time : rosterTime };
}
