import { medianOf } from '../../../journal/statistics/touch-odds';
import { calendarDay } from '../../../market-time/time/clock';
import { classificationKey, issuerKey, sectorMinimum } from '../../fundamentals/peers';
import type { FinvizScreenerRow, FinvizScreenerSnapshot } from '../screener';
import { type ComparedRatio, comparedRatios } from './compared-ratios';

/** Companies of one and the same reading. */
export type ComparedCompanies = Pick<FinvizScreenerSnapshot, 'source' | 'fetchedAt' | 'rows'>;

/** The middle of a company's peers in one ratio. */
export interface MedianSummary {
  median: number;
  count: number;
  /** The company's value minus the median. */
  delta: number;
  /** The first few of them. */
  peers: { symbol: string; value: number }[];
}

/** One ratio of a company beside those of its industry and its sector. */
export interface BenchmarkRow extends ComparedRatio {
  value: number;
  industry?: MedianSummary;
  sector?: MedianSummary;
}

/** All ratios of a company beside its peers, or why there are none. */
export interface FinvizBenchmarkReport {
  status: 'unavailable' | 'stale' | 'symbol-missing' | 'ratios-missing' | 'ready';
  /** The distinct tickers of the reading. */
  universeSize: number;
  industry?: string;
  sector?: string;
  rows: BenchmarkRow[];
}

/** A multiple of a company, also beside the peers that Finviz lists for it. */
export interface FinvizValuation extends BenchmarkRow {
  peers: { symbol: string; value: number; marketCap?: number; growth?: number }[];
  comparison?: MedianSummary;
}

interface Age {
  now: number;
  maxAgeDays?: number;
}

interface IndexedRow extends FinvizScreenerRow {
  /** What tells that two tickers are one company. */
  identities: string[];
  sectorKey: string;
  industryKey: string;
}

const peerExamples = 4;

function tickerOf(text: string): string {
  const ticker = String(text).trim().toUpperCase().replace(/[./]/g, '-');
  return /^[A-Z][A-Z\d]*(?:-[A-Z\d]+)*$/.test(ticker) ? ticker : '';
}

const keyOf = (text: string) =>
  classificationKey(text).replace(/^(?:other|uncategorized|not available|unclassified)$/, '');

function sourceRows(rows: readonly FinvizScreenerRow[]): Map<string, IndexedRow> {
  const index = new Map<string, IndexedRow>();
  for (const row of rows) {
    const symbol = tickerOf(row.symbol);
    if (!symbol || index.has(symbol)) continue;
    const name = keyOf(row.company).replace(/ (?:class|cl) [\p{L}\p{N}]+(?: common stock)?$/u, '');
    const identities = [issuerKey(symbol), ...(name ? [`name:${name}`] : [])];
    index.set(symbol, {
      ...row,
      symbol,
      identities,
      sectorKey: keyOf(row.sector),
      industryKey: keyOf(row.industry),
    });
  }
  return index;
}

function distinctPeers(candidates: readonly IndexedRow[], subject: IndexedRow): IndexedRow[] {
  const seen = new Set(subject.identities);
  return candidates.filter(({ identities }) => {
    if (identities.some(identity => seen.has(identity))) return false;
    for (const identity of identities) seen.add(identity);
    return true;
  });
}

function isUsable({ ratios }: IndexedRow, { key, bound }: ComparedRatio): boolean {
  const value = ratios[key];
  return (
    Number.isFinite(value) && (bound === 'signed' || value > 0 || (bound === 'nonnegative' && value === 0))
  );
}

function benchmark(
  candidates: readonly IndexedRow[],
  subject: IndexedRow,
  ratio: ComparedRatio,
  minimum: number,
): MedianSummary | undefined {
  const peers = distinctPeers(
    candidates.filter(row => isUsable(row, ratio)),
    subject,
  ).map(({ symbol, ratios }) => ({ symbol, value: ratios[ratio.key] }));
  if (peers.length < minimum) return undefined;
  const median = medianOf(peers.map(({ value }) => value))!;
  return {
    median,
    count: peers.length,
    delta: subject.ratios[ratio.key] - median,
    peers: peers.slice(0, peerExamples),
  };
}

/** Sets the ratios of a company against the medians of its industry and its sector within one reading. */
export function finvizBenchmarks(
  symbol: string,
  snapshot: ComparedCompanies | undefined,
  { now, maxAgeDays = 30 }: Age,
): FinvizBenchmarkReport {
  if (
    snapshot?.source !== 'finviz' ||
    !snapshot.rows?.length ||
    !(snapshot.fetchedAt > 0 && snapshot.fetchedAt <= now)
  )
    return { status: 'unavailable', universeSize: 0, rows: [] };
  if (now - snapshot.fetchedAt > (maxAgeDays > 0 ? maxAgeDays : 30) * calendarDay)
    return { status: 'stale', universeSize: 0, rows: [] };
  const index = sourceRows(snapshot.rows);
  const subject = index.get(tickerOf(symbol));
  if (!subject) return { status: 'symbol-missing', universeSize: index.size, rows: [] };

  const { sectorKey, industryKey } = subject;
  const related = [...index.values()]
    .filter(row => !sectorKey || row.sectorKey === sectorKey)
    .sort((a, b) => a.symbol.localeCompare(b.symbol));
  const industry = related.filter(row => industryKey && row.industryKey === industryKey);
  const rows = comparedRatios
    .filter(ratio => isUsable(subject, ratio))
    .map(ratio => ({
      ...ratio,
      value: subject.ratios[ratio.key],
      industry: benchmark(industry, subject, ratio, 1),
      sector: benchmark(sectorKey ? related : [], subject, ratio, sectorMinimum),
    }));
  return {
    status: rows.length ? 'ready' : 'ratios-missing',
    universeSize: index.size,
    industry: industryKey && subject.industry,
    sector: sectorKey && subject.sector,
    rows,
  };
}

/** Sets one multiple of a company against its listed peers; nothing when it has no usable value of it. */
export function finvizValuation(
  symbol: string,
  metric: string,
  snapshot: ComparedCompanies,
  peerSymbols: readonly string[],
  age: Age,
): FinvizValuation | undefined {
  const row = finvizBenchmarks(symbol, snapshot, age).rows.find(({ key }) => key === metric);
  if (!row) return undefined;
  const index = sourceRows(snapshot.rows);
  const subject = index.get(tickerOf(symbol))!;
  const listed = peerSymbols.flatMap(peer => index.get(tickerOf(peer)) ?? []);
  const peers = distinctPeers(listed, subject).filter(({ ratios }) => ratios[metric] > 0);
  return {
    ...row,
    peers: peers.map(({ symbol, ratios, values }) => ({
      symbol,
      value: ratios[metric],
      marketCap: values?.marketCap,
      growth: ratios.epsGrowthTtm,
    })),
    comparison: benchmark(peers, subject, row, 1),
  };
}
