import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { minute, sessionClock } from '../../market-time/time/clock';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { countedWeight, sectorGroups, sectorOf, unclassified } from '../../providers/fundamentals/sector';
import { type PeriodKey, rollingMinutes } from '../periods';
import { type NasdaqQuotes, nasdaqPeriodPerformance } from '../quotes/quote';

/** The change of one company of a sector. */
export interface SectorItem {
  symbol: string;
  name: string;
  weight: number;
  change: number;
  time: number;
}

/** How one sector does; changes are in per cent. */
export interface SectorRow {
  sector: string;
  rows: NasdaqRow[];
  weight: number;
  /** Its companies whose change is fresh. */
  items: SectorItem[];
  covered: number;
  coveredWeight: number;
  /** Share of the sector's weight that is covered, from 0 to 1. */
  coverage: number;
  performance?: number;
  /** Points of per cent that it adds to the index. */
  contribution?: number;
  /** Points of per cent by which it beats the index. */
  relative?: number;
  /** Enough is known to rank it. */
  comparable: boolean;
  /** How it reads, in words. */
  label: string;
  advancing: number;
  declining: number;
  /** The companies that move it most, up and down. */
  leaders: SectorItem[];
  laggards: SectorItem[];
}

/** How the sectors of the index do against the index that their companies make up. */
export interface SectorModel {
  sectors: SectorRow[];
  /** The change of that index in per cent. */
  benchmark?: number;
  benchmarkCoverage: number;
  covered: number;
  total: number;
  coveredWeight: number;
  /** Share of the weight whose sector is known. */
  classificationCoverage: number;
  classified: number;
  /** Time of the freshest change. */
  asOf?: number;
  stale: boolean;
}

const oldest = 7 * 24 * 60 * minute;
const tolerance = 2 * minute;
const staleAfter = 20 * minute;
const enough = 0.8;

/** What counts as a lead over the index, in points of per cent. */
export const leadPoints = 0.005;

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
const share = (part: number, whole: number) => (whole > 0 ? part / whole : 0);
const weigh = (items: readonly SectorItem[]) => sum(items.map(({ weight, change }) => weight * change));

/** The companies whose change over a period is as fresh as the freshest one. */
function freshItems(rows: readonly NasdaqRow[], quotes: NasdaqQuotes, period: PeriodKey, now: number) {
  const items = rows.flatMap((row): SectorItem[] => {
    const [symbol, name] = row;
    const { percent, end } = nasdaqPeriodPerformance(quotes.get(symbol), period) ?? {};
    const isKnown = Number.isFinite(percent) && end! <= now + minute && end! >= now - oldest;
    const weight = countedWeight(row);
    return weight && isKnown ? [{ symbol, name, weight, change: percent!, time: end! }] : [];
  });
  if (!items.length) return { items, asOf: undefined };
  const asOf = Math.max(...items.map(({ time }) => time));
  const today = sessionClock(asOf).date;
  const isRolling = rollingMinutes(period) !== undefined;
  const isFresh = ({ time }: SectorItem) =>
    asOf - time <= tolerance && (isRolling || sessionClock(time).date === today);
  return { items: items.filter(isFresh), asOf };
}

function labelOf({ sector, coveredWeight, comparable, relative = 0 }: Omit<SectorRow, 'label'>): string {
  if (!coveredWeight) return 'Données absentes';
  if (sector === unclassified) return 'Classification manquante';
  if (!comparable) return 'Provisoire · couverture partielle';
  if (relative >= leadPoints) return 'Surperforme';
  return relative <= -leadPoints ? 'Sous-performe' : 'En ligne avec le NDX';
}

/** Compares the sectors of the index over a period. `rows` is the whole index, whatever a view shows of it. */
export function sectorPerformance(
  rows: readonly NasdaqRow[],
  quotes: NasdaqQuotes,
  records: ReadonlyMap<string, FundamentalsRecord>,
  period: PeriodKey = 'regular',
  now = Date.now(),
): SectorModel {
  const { items, asOf } = freshItems(rows, quotes, period, now);
  const totalWeight = sum(rows.map(countedWeight));
  const coveredWeight = sum(items.map(({ weight }) => weight));
  const benchmark = coveredWeight ? weigh(items) / coveredWeight : undefined;
  const benchmarkCoverage = share(coveredWeight, totalWeight);
  const classified = rows.filter(([symbol]) => sectorOf(records.get(symbol)) !== unclassified);
  const classificationCoverage = share(sum(classified.map(countedWeight)), totalWeight);
  const bySymbol = new Map(items.map(item => [item.symbol, item]));

  const sectors = sectorGroups(rows, records).map((group): SectorRow => {
    const found = group.rows.flatMap(([symbol]) => bySymbol.get(symbol) ?? []);
    const known = sum(found.map(({ weight }) => weight));
    const performance = known ? weigh(found) / known : undefined;
    const relative =
      performance === undefined || benchmark === undefined ? undefined : performance - benchmark;
    const coverage = share(known, group.weight);
    const isCovered = Math.min(coverage, benchmarkCoverage, classificationCoverage) >= enough - 1e-9;
    const byImpact = found.toSorted((a, b) => b.change * b.weight - a.change * a.weight);
    const row = {
      ...group,
      items: found,
      covered: found.length,
      coveredWeight: known,
      coverage,
      performance,
      contribution: known ? weigh(found) / 100 : undefined,
      relative,
      comparable: group.sector !== unclassified && isCovered && relative !== undefined,
      advancing: found.filter(({ change }) => change > 0).length,
      declining: found.filter(({ change }) => change < 0).length,
      leaders: byImpact.filter(({ change }) => change > 0).slice(0, 3),
      laggards: byImpact
        .filter(({ change }) => change < 0)
        .reverse()
        .slice(0, 3),
    };
    return { ...row, label: labelOf(row) };
  });
  const rank = ({ performance = Number.NEGATIVE_INFINITY }: SectorRow) => performance;
  sectors.sort((a, b) => (rank(a) === rank(b) ? b.weight - a.weight : rank(b) - rank(a)));

  return {
    sectors,
    benchmark,
    benchmarkCoverage,
    covered: items.length,
    total: rows.length,
    coveredWeight,
    classificationCoverage,
    classified: classified.length,
    asOf,
    stale: asOf !== undefined && now - asOf > staleAfter,
  };
}
