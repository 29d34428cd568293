/*
 * Tells from a file name which kind of minute file fits a contract month, and shifts an adjusted
 * series onto that month's real prices. The shift is worked out per Globex session: minutes found
 * in both series vote for an offset, and a session without a clear winner gives no bars.
 */
import { roundToTick } from '../../market-time/levels/price-grid';
import { globexSession } from '../../market-time/time/clock';
import { tickFileContract } from '../../replay/data/ticks/tick-line';
import type { SourceBar } from '../types';
import { isNamedFor } from './rithmic-expiry';

const tick = 0.25;
const leastPairs = 8;
const leastShare = 0.9;
const prices = ['o', 'h', 'l', 'c'] as const;

/** What the name of a minute file says it holds; nothing when that is of no use to a contract month. */
export function firstRateKind(
  file: Pick<File, 'name'>,
  contract: string,
): 'contract' | 'continuous' | 'absolute' | undefined {
  const name = file.name.toUpperCase().replace(/\.ZIP$/, '');
  if (tickFileContract(name)) return isNamedFor(name, contract) ? 'contract' : undefined;
  // Cutting year and month turns NQ2026Z into NQ. Whole words are compared, so an MNQ file isn't
  // taken for NQ.
  if (!name.split(/[^A-Z\d]/).includes(contract.slice(0, -5))) return undefined;
  if (/CONTINUOUS.*UNADJUSTED/.test(name)) return 'continuous';
  return /CONTINUOUS.*ABSOLUTE[_ -]?ADJUSTED/.test(name) ? 'absolute' : undefined;
}

function provenOffset(counts: ReadonlyMap<number, number>): number | undefined {
  const all = [...counts.values()].reduce((sum, count) => sum + count, 0);
  // Of 20 votes the winner needs 18; of 8, all 8. As the share is above one half, two offsets
  // can't both pass.
  return [...counts].find(([, count]) => count >= leastPairs && count >= leastShare * all)?.[0];
}

/** Moves an adjusted series onto an expiry's own prices, session by session; those without proof are left out. */
export function alignedFirstRate(
  fallback: readonly SourceBar[],
  reference: ReadonlyMap<number, SourceBar>,
): SourceBar[] {
  const sessions = new Map<number, Map<number, number>>();
  for (const bar of fallback) {
    const real = reference.get(bar.time);
    if (!real) continue;
    // A real close of 1001 against an adjusted 1216.5 votes for -215.5. The minute counts only if
    // all four prices agree with that to within a tick.
    const offset = roundToTick(real.c - bar.c, tick);
    if (!prices.every(price => Math.abs(real[price] - bar[price] - offset) <= tick)) continue;
    const { date } = globexSession(bar.time);
    const counts = sessions.get(date) ?? new Map<number, number>();
    sessions.set(date, counts.set(offset, (counts.get(offset) ?? 0) + 1));
  }
  const offsets = new Map([...sessions].map(([date, counts]) => [date, provenOffset(counts)]));
  return fallback.flatMap(({ time, o, h, l, c, v }) => {
    const offset = offsets.get(globexSession(time).date);
    if (offset === undefined || !(l + offset > 0)) return [];
    return { time, o: o + offset, h: h + offset, l: l + offset, c: c + offset, v };
  });
}
