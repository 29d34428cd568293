import { calendarDate } from '../../market-time/time/wall-time';
import { monthStart } from '../calendar/dates';
import type { Pillar } from '../model/horizons';

/** One of the four US series that every source is asked for. */
export interface SeriesDefinition {
  key: Pillar;
  function: 'REAL_GDP' | 'CPI' | 'UNEMPLOYMENT' | 'FEDERAL_FUNDS_RATE';
  interval: 'quarterly' | 'monthly';
  label: string;
}

/** The value of a period, dated by its first day. */
export interface Observation {
  date: string;
  value: number;
}

/** One series as it is kept: its periods, without times of publication and without a consensus. */
export interface MacroSeriesRecord extends Omit<SeriesDefinition, 'label'> {
  country: 'US';
  /** Absent for Alpha Vantage. */
  provider?: 'fred';
  source: string;
  sourceUrl?: string;
  publicationTimeKnown?: boolean;
  fetchedAt: number;
  /** By date, at least two. */
  observations: Observation[];
}

/** The series in the order in which they are loaded. */
export const macroDefinitions: readonly SeriesDefinition[] = [
  { key: 'growth', function: 'REAL_GDP', interval: 'quarterly', label: 'PIB réel trimestriel' },
  { key: 'inflation', function: 'CPI', interval: 'monthly', label: 'Indice des prix à la consommation' },
  { key: 'jobs', function: 'UNEMPLOYMENT', interval: 'monthly', label: 'Taux de chômage' },
  {
    key: 'rates',
    function: 'FEDERAL_FUNDS_RATE',
    interval: 'monthly',
    label: 'Taux des fonds fédéraux · moyenne mensuelle',
  },
];

/** The definition that a record agrees with in everything. */
export function definitionOf(
  record: Partial<Record<'country' | 'key' | 'function' | 'interval', unknown>>,
): SeriesDefinition | undefined {
  if (record.country !== 'US') return undefined;
  return macroDefinitions.find(
    one => one.function === record.function && one.key === record.key && one.interval === record.interval,
  );
}

/** The months of one period. */
export const monthsOf = ({ interval }: SeriesDefinition): number => (interval === 'quarterly' ? 3 : 1);

/** The plausible values of the periods that have ended at a time, by date; of one date the last counts. */
export function completePeriods(
  rows: readonly { date?: unknown; value?: unknown }[],
  definition: SeriesDefinition,
  time: number,
): Observation[] {
  const months = monthsOf(definition);
  const isLevel = definition.key === 'growth' || definition.key === 'inflation';
  const byDate = new Map<string, number>();
  for (const { date, value } of rows) {
    if (typeof date !== 'string' || typeof value !== 'number' || !Number.isFinite(value)) continue;
    const start = calendarDate(date);
    if (start === undefined || new Date(start).getUTCMonth() % months || monthStart(start, months) > time)
      continue;
    if (isLevel ? value > 0 : value >= 0 && value <= 100) byDate.set(date, value);
  }
  return [...byDate.keys()].sort().map(date => ({ date, value: byDate.get(date)! }));
}
