/*
 * Assembles the written analysis of one company from its stored record and those of its peers.
 * Dated annual reports supply the main rows and the verdicts; ratios from the record itself are
 * added only while it is fresh. The rows are made as one flat list, then sorted into titled
 * groups, and the same list tells which notes on missing data are due. Peers are chosen before any
 * row is built, since the comparisons are written into the rows.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { marginOf } from '../fiscal';
import { ageLimitDays, type RecordsBySymbol } from '../horizon';
import type { FiledReport, FundamentalsRecord } from '../record';
import { sectorOf, unclassified } from '../sector';
import { annualRows } from './annual-rows';
import { peerGroups } from './comparison';
import { annualReports, cashFree, latestYear } from './fiscal-years';
import { snapshotRows, valuationRows } from './snapshot-rows';
import type { AnalysisGroupKey, CompanyAnalysisReport, PeriodSummary, PlacedRow } from './types';
import { verdictsOf } from './verdicts';
import { amount, share } from './wording';

/** What a company is analysed with. */
export interface AnalysisOptions {
  /**
   * Includes the company under study, which is looked up here by its symbol.
   */
  records: RecordsBySymbol;
  /** Only these serve as peers, unless there are none. */
  companies?: readonly { symbol: string; name: string }[];
  /**
   * In milliseconds, on the same clock as `fetchedAt`; it also bounds which reports are
   * considered.
   */
  now: number;
  maxAgeDays?: number;
}

/**
 * The order here is the order of the groups in the result. A group without rows stays in the list,
 * which is how missingNotes finds it.
 */
const titles: [AnalysisGroupKey, string][] = [
  ['growth', 'Croissance'],
  ['profit', 'Rentabilité et rendement'],
  ['balance', 'Bilan et liquidité'],
  ['cash', 'Flux de trésorerie'],
  ['valuation', 'Valorisation'],
];

const grouped = (rows: readonly PlacedRow[]) =>
  titles.map(([key, title]) => ({ key, title, rows: rows.filter(({ group }) => group === key) }));

function summaryOf(report: FiledReport): PeriodSummary {
  const { period, filingDate, currency } = report;
  // A missing or non-finite figure stays undefined, so it is not written as an amount.
  const money = (value?: number) => (Number.isFinite(value) ? amount(value!, currency) : undefined);
  const margin = marginOf(report.operatingIncome, report.revenue);
  return {
    period,
    filingDate,
    currency,
    revenue: money(report.revenue),
    netIncome: money(report.netIncome),
    eps: money(report.eps),
    freeCashFlow: money(cashFree(report)),
    operatingMargin: margin === undefined ? undefined : share(margin),
  };
}

function missingNotes(
  record: FundamentalsRecord,
  rows: readonly PlacedRow[],
  hasYear: boolean,
  isFresh: boolean,
): string[] {
  // A condition that doesn't hold leaves false in the list, and the filter at the end removes it.
  // An undefined EPS compares as false against 0, so an unknown figure isn't reported as zero or
  // negative.
  return [
    !hasYear && 'Aucun exercice annuel exploitable dans les relevés reçus.',
    isFresh &&
      (record.valuationEps ?? record.values.eps) <= 0 &&
      'P/E TTM non significatif avec le BPA du relevé nul ou négatif.',
    !isFresh &&
      'Relevé de ratios hors du seuil de fraîcheur choisi. Les exercices datés restent consultables.',
    ...grouped(rows).map(group => !group.rows.length && `${group.title} · données comparables non fournies.`),
    !rows.some(({ peers }) => peers.industry) &&
      'Pairs du même groupe industriel indisponibles pour les ratios documentés.',
    !rows.some(({ peers }) => peers.sector) &&
      'Médiane du secteur indisponible. Elle exige cinq pairs comparables pour le ratio étudié.',
  ].filter(note => note !== false);
}

/** Writes the general analysis of a company from its record and those of its peers. */
export function fundamentalCompanyAnalysis(
  symbol: string,
  { records, companies = [], now, maxAgeDays }: AnalysisOptions,
): CompanyAnalysisReport {
  const names = new Map(companies.map(company => [company.symbol, company.name]));
  const name = names.get(symbol) ?? symbol;
  const record = records.get(symbol);
  // Negated so that a missing or NaN time also counts as no record, as does one later than `now`.
  if (!record || !(record.fetchedAt <= now)) {
    const conclusion =
      'Aucun relevé disponible pour cette entreprise. Charge ses données fondamentales pour lancer l’analyse.';
    return {
      symbol,
      name,
      sector: unclassified,
      conclusion,
      groups: grouped([]),
      strengths: [],
      watch: [],
      missing: [],
      periods: [],
    };
  }

  // The age is inclusive: with a limit of 7 days, a record exactly 7 days old is fresh. The first
  // test is needed because a record from the future would have a negative age and pass the second.
  const isFresh = ({ fetchedAt }: FundamentalsRecord) =>
    fetchedAt <= now && now - fetchedAt <= ageLimitDays(maxAgeDays) * calendarDay;
  // An empty list of companies lets every fresh record through; otherwise a peer must be both
  // fresh and listed.
  const candidates = [...records.values()].filter(
    one => isFresh(one) && (!names.size || names.has(one.symbol)),
  );
  const groups = peerGroups(record, candidates, now);
  const reports = annualReports(record, now);
  const year = latestYear(reports);
  // Annual rows don't depend on the record's freshness, so an old record still shows its dated
  // years. Snapshot rows stand in only when there is no year, while valuation rows follow either
  // kind, both only from a fresh record.
  const rows = year ? annualRows(year, groups) : [];
  if (isFresh(record)) rows.push(...(year ? [] : snapshotRows(groups)), ...valuationRows(groups));

  const { strengths, watch } = year ? verdictsOf(year) : { strengths: [], watch: [] };
  // The conclusion opens with the first strength, or with a neutral sentence, and adds at most the
  // first point to watch. Slicing an empty list adds nothing, so no stray space is left.
  const opening =
    strengths[0] ??
    (year ? `Lecture de l’exercice clos le ${year.report.period}.` : 'Lecture des ratios fournis.');
  return {
    symbol,
    name,
    sector: sectorOf(record),
    industry: record.industry,
    source: record.source,
    asOf: record.fetchedAt,
    conclusion: rows.length
      ? [opening, ...watch.slice(0, 1)].join(' ')
      : 'Les relevés reçus ne suffisent pas pour analyser cette entreprise.',
    groups: grouped(rows),
    strengths,
    watch,
    missing: missingNotes(record, rows, year !== undefined, isFresh(record)),
    periods: reports.map(summaryOf),
  };
}
