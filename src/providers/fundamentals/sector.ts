import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import type { FundamentalsRecord } from './record';

/** The sector of companies that nobody has classified. */
export const unclassified = 'Non classés';

const names: Record<string, string> = {
  Technologie: 'TECHNOLOGIE, TECHNOLOGY, INFORMATION TECHNOLOGY',
  Communications: 'COMMUNICATIONS, COMMUNICATION SERVICES, TELECOMMUNICATIONS, TELECOMMUNICATION SERVICES',
  Industrie: 'INDUSTRIE, INDUSTRIALS',
  Santé: 'SANTÉ, HEALTHCARE, HEALTH CARE',
  'Services publics': 'SERVICES PUBLICS, UTILITIES',
  Matériaux: 'MATÉRIAUX, BASIC MATERIALS, MATERIALS',
  Énergie: 'ÉNERGIE, ENERGY',
  'Consommation discrétionnaire': 'CONSOMMATION DISCRÉTIONNAIRE, CONSUMER CYCLICAL, CONSUMER DISCRETIONARY',
  'Consommation de base': 'CONSOMMATION DE BASE, CONSUMER DEFENSIVE, CONSUMER STAPLES',
  Immobilier: 'REAL ESTATE',
  'Services financiers': 'FINANCIAL SERVICES, FINANCIALS',
};

const aliases = new Map(
  Object.entries(names).flatMap(([name, known]) => known.split(', ').map(alias => [alias, name] as const)),
);

/** The French name of a company's sector, however its source writes it. */
export function sectorOf(record: Pick<FundamentalsRecord, 'sector'> | undefined): string {
  const text = typeof record?.sector === 'string' ? record.sector.trim() : '';
  if (/^(?:none|null|n\/a|na|unknown|non class[eé]s?)?$/i.test(text)) return unclassified;
  const key = text
    .replace(/[_\s-]+/g, ' ')
    .trim()
    .toUpperCase();
  return aliases.get(key) ?? text.slice(0, 80);
}

/** The sector of one company in a sentence of its own: "Secteur Énergie". */
export function sectorTitle(record: Pick<FundamentalsRecord, 'sector'> | undefined): string {
  const sector = sectorOf(record);
  return sector === unclassified ? 'Secteur non classé' : `Secteur ${sector}`;
}

/** The companies of one sector with the sum of their weights. */
export interface SectorGroup {
  sector: string;
  rows: NasdaqRow[];
  weight: number;
}

/** The weight that a company adds to a sum. */
export const countedWeight = ([, , weight]: NasdaqRow) => (weight > 0 && weight < Infinity ? weight : 0);

/** Groups companies by sector, the heaviest sector first. */
export function sectorGroups(
  rows: readonly NasdaqRow[],
  records: ReadonlyMap<string, FundamentalsRecord>,
): SectorGroup[] {
  const groups = new Map<string, SectorGroup>();
  for (const row of rows) {
    const sector = sectorOf(records.get(row[0]));
    let group = groups.get(sector);
    if (!group) groups.set(sector, (group = { sector, rows: [], weight: 0 }));
    group.rows.push(row);
    group.weight += countedWeight(row);
  }
  return [...groups.values()].sort((a, b) => b.weight - a.weight || a.sector.localeCompare(b.sector));
}
