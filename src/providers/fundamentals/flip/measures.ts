/*
 * Judges a company's financial record by six weighted measures and sums them into one signal with
 * its coverage. Records are first checked for age, then the usable ones yield sector medians, and
 * each company is read against the medians of its own sector. A measure that cannot be read gives
 * nothing, which lowers the coverage instead of counting as bad news. The same list of measures
 * also drives the written explanation, which matches reasons to measures by label.
 */
import { medianOf } from '../../../journal/statistics/touch-odds';
import { calendarDay } from '../../../market-time/time/clock';
import { of } from '../../../shell/french';
import { clamp } from '../../../shell/values/clamp';
import { sectorMinimum } from '../peers';
import { fundamentalValue } from '../reading';
import type { FundamentalsRecord } from '../record';
import { sectorOf, unclassified } from '../sector';
import type { FlipEvidence } from './types';

interface Median {
  median: number;
  count: number;
}

/** The multiples of a sector, each where enough companies have one. */
export interface SectorMedians {
  pe?: Median;
  peg?: Median;
}

interface Measure {
  label: string;
  /** All add up to 1. */
  weight: number;
  /**
   * Returns the raw signal, which may exceed 1 and is bounded by the caller, or undefined where
   * the record lacks what the measure needs.
   */
  read(record: FundamentalsRecord, sector: SectorMedians): [signal: number, detail: string] | undefined;
}

const points = (fraction: number) => (fraction * 100).toFixed(2);
const peOf = (record: FundamentalsRecord) => fundamentalValue(record, 'pe').value;
/**
 * Needs growing earnings, as the ratio has no useful meaning when growth is zero or negative. A
 * missing growth fails the comparison as well.
 */
const pegOf = (record: FundamentalsRecord) =>
  record.values.earningsGrowth > 0 ? fundamentalValue(record, 'peg').value : undefined;

/** The six arguments that a company's record gives. */
export const structuralMeasures: readonly Measure[] = [
  {
    label: 'Croissance des bénéfices YoY',
    weight: 0.3,
    // Growth counts only on positive earnings per share, since a percentage on a loss misleads.
    // Growth of 10 % gives 0.4, and 25 % reaches the full signal.
    read: ({ values: { earningsGrowth: growth, eps } }) =>
      Number.isFinite(growth) && eps > 0
        ? [growth / 0.25, `Croissance ${points(growth)} % · BPA publié positif`]
        : undefined,
  },
  {
    label: 'Croissance du chiffre d’affaires YoY',
    weight: 0.2,
    read: ({ values: { revenueGrowth: growth } }) =>
      Number.isFinite(growth) ? [growth / 0.2, `Croissance ${points(growth)} %`] : undefined,
  },
  {
    label: 'BPA / EPS publié',
    weight: 0.1,
    read({ values: { eps }, currency }) {
      if (!Number.isFinite(eps)) return undefined;
      const detail = `BPA ${eps} ${currency || 'devise non fournie'} · signe utilisé, pas comparaison des montants absolus`;
      // Only the sign matters, because amounts per share depend on the number of shares. A loss
      // weighs four times as much as a profit, and exactly zero lies between them.
      return [eps > 0 ? 0.25 : eps < 0 ? -1 : -0.5, detail];
    },
  },
  {
    label: 'Marge bénéficiaire',
    weight: 0.1,
    read: ({ values: { profitMargin: margin } }) =>
      Number.isFinite(margin) ? [margin / 0.25, `Marge ${points(margin)} %`] : undefined,
  },
  {
    label: 'P/E relatif au secteur',
    weight: 0.2,
    read(record, { pe: peers }) {
      const pe = peOf(record);
      // A zero multiple is refused along with a missing one, as it would be a divisor below.
      if (!pe || !peers) return undefined;
      const { median, count } = peers;
      // The logarithm makes half and double the median equally strong: with a median of 20, a P/E
      // of 10 gives 1, 40 gives -1 and 20 gives 0.
      return [
        Math.log2(median / pe),
        `P/E ${pe} · médiane ${median.toFixed(2)} sur ${count} titres ${of(sectorOf(record))}`,
      ];
    },
  },
  {
    label: 'PEG relatif au secteur',
    weight: 0.1,
    read(record, { peg: peers }) {
      const peg = pegOf(record);
      if (!peg || !peers) return undefined;
      const { median, count } = peers;
      return [
        Math.log2(median / peg),
        `PEG ${peg} · médiane ${median.toFixed(2)} sur ${count} titres du secteur`,
      ];
    },
  },
];

/** A filed report holds until the next one is overdue, whatever the trader's age limit. */
const cadenceDays = { annual: 460, quarterly: 150 };

/** Whether a record may be used at a time. */
export function eligibleRecord(
  { fetchedAt, historicalReport }: FundamentalsRecord,
  now: number,
  maxAgeDays: number,
): boolean {
  // The longer span wins: with a limit of 30 days an annual report still holds for 460. A record
  // that is not a filed report has only the trader's limit.
  const days = Math.max(maxAgeDays, historicalReport ? cadenceDays[historicalReport] : 0);
  // Refuses a record fetched after the given time, which keeps a replay from seeing ahead.
  return fetchedAt <= now && now - fetchedAt <= days * calendarDay;
}

function medianOfEnough(values: number[]): Median | undefined {
  return values.length < sectorMinimum ? undefined : { median: medianOf(values)!, count: values.length };
}

/** The multiples of each sector among some records. */
export function sectorMedians(records: readonly FundamentalsRecord[]): Map<string, SectorMedians> {
  const medians = new Map<string, SectorMedians>();
  const sectors = records.map(sectorOf);
  for (const sector of new Set(sectors)) {
    // Companies without a known sector have nothing in common, so they get no median.
    if (sector === unclassified) continue;
    const members = records.filter((_, place) => sectors[place] === sector);
    // Each multiple is counted on its own, so a sector may have a P/E median but too few PEG
    // values. A company's own multiple is part of the median it is compared with.
    medians.set(sector, {
      pe: medianOfEnough(members.flatMap(record => peOf(record) ?? [])),
      peg: medianOfEnough(members.flatMap(record => pegOf(record) ?? [])),
    });
  }
  return medians;
}

/** What a usable record says of its company. A measure that it lacks weighs as no signal. */
export function companyFundamentals(
  record: FundamentalsRecord | undefined,
  sector: SectorMedians = {},
): FlipEvidence {
  if (!record)
    return {
      signal: 0,
      coverage: 0,
      reasons: [],
      missing: 'Relevé absent, périmé ou postérieur à cet instant',
    };
  const { source, fetchedAt: time, latestQuarter, periodLabel } = record;
  const reasons = structuralMeasures.flatMap(({ label, weight, read }) => {
    const found = read(record, sector);
    if (!found) return [];
    const detail = periodLabel ? `${found[1]} · ${periodLabel}` : found[1];
    // Bounding each measure before the sum keeps one extreme ratio from using more than its own
    // weight.
    return { label, weight, signal: clamp(found[0], -1, 1), detail, source, time };
  });
  // Not divided by the coverage: full earnings growth and a positive EPS give 0.3 + 0.025 = 0.325
  // at a coverage of 0.4.
  return {
    signal: reasons.reduce((sum, { signal, weight }) => sum + signal * weight, 0),
    coverage: reasons.reduce((sum, { weight }) => sum + weight, 0),
    reasons,
    source,
    asOf: time,
    latestQuarter,
    missing: reasons.length ? '' : 'Ratios insuffisants ou non significatifs',
  };
}
