/*
 * Picks a company's peers out of a pool of records and words in French where one of its figures
 * stands among them. peerGroups runs first, and its result can serve several calls of
 * ratioComparisons, each with a yardstick that reads one figure from a peer. A peer carries a flag
 * for the industry, for the sector or for both, and each flag feeds its own line with the median,
 * the gap and a verdict.
 */
import { medianOf } from '../../../journal/statistics/touch-odds';
import { calendarDay } from '../../../market-time/time/clock';
import { classificationKey, issuerKey, sectorMinimum } from '../peers';
import type { FundamentalsRecord } from '../record';
import { sectorOf, sectorTitle, unclassified } from '../sector';
import { annualReports, type FiscalYear, latestYear } from './fiscal-years';
import type { AnalysisRow } from './types';
import { type Meanings, share, sharePoints, signedFigure, times } from './wording';

/** A company that another one is set against. */
export interface PeerEntry {
  record: FundamentalsRecord;
  sameIndustry: boolean;
  sameSector: boolean;
  /** Its latest fiscal year, when that closed within half a year of the other's. */
  year?: FiscalYear;
}

/** A company with its peers. */
export interface PeerGroups {
  subject: FundamentalsRecord;
  peers: PeerEntry[];
}

/** How one figure is set against the peers. */
export interface Yardstick {
  read(peer: PeerEntry): number | undefined;
  style: 'percent' | 'multiple';
  meanings: Meanings;
  format?(value: number): string;
}

/** Chooses among usable records those of the same provider and business, one for each issuer. */
export function peerGroups(
  subject: FundamentalsRecord,
  candidates: readonly FundamentalsRecord[],
  now: number,
): PeerGroups {
  const industry = classificationKey(subject.industry);
  const sector = sectorOf(subject);
  // Without an annual report this is NaN. The distance test below is then false for each peer, so
  // none gets a year, though peers are still listed for snapshot figures.
  const close = Date.parse(annualReports(subject, now)[0]?.period);
  const taken = new Set([issuerKey(subject.symbol)]);
  const peers: PeerEntry[] = [];
  // Newest fetch first: the loop keeps the first record of an issuer, so an older copy or a second
  // share class is skipped. toSorted leaves the caller's array as it was.
  for (const record of candidates.toSorted((a, b) => b.fetchedAt - a.fetchedAt)) {
    if (!subject.source || record.source !== subject.source || taken.has(issuerKey(record.symbol))) continue;
    const sameIndustry = industry !== '' && classificationKey(record.industry) === industry;
    const sameSector = sector !== unclassified && sectorOf(record) === sector;
    if (!sameIndustry && !sameSector) continue;
    // Marked only once the record qualifies, so a record that fails the business test doesn't
    // block a later one of the same issuer.
    taken.add(issuerKey(record.symbol));
    const year = latestYear(annualReports(record, now));
    const isComparable = year && Math.abs(Date.parse(year.report.period) - close) <= 180 * calendarDay;
    peers.push({ record, sameIndustry, sameSector, year: isComparable ? year : undefined });
  }
  return { subject, peers };
}

function gapOf(value: number, median: number, style: Yardstick['style']): string {
  if (style === 'percent') return sharePoints(value - median);
  // A relative gap needs a positive median: 25 against 20 gives +25 %. With a median of zero or
  // below, the plain difference is shown as a multiple instead.
  return median > 0 ? `${signedFigure((value / median - 1) * 100)} %` : `${signedFigure(value - median)}×`;
}

/** Says where a figure stands among the industry and the sector, where enough peers have it. */
export function ratioComparisons(
  { subject, peers }: PeerGroups,
  value: number | undefined,
  { read, style, meanings: [above, below], format = style === 'percent' ? share : times }: Yardstick,
): AnalysisRow['peers'] {
  if (value === undefined) return {};
  // Peers without a finite figure drop out before the count, so the minimum applies to those that
  // really have it. Sorting by symbol makes the named examples stable.
  const measured = peers
    .map(peer => ({ ...peer, figure: read(peer)! }))
    .filter(({ figure }) => Number.isFinite(figure))
    .sort((a, b) => a.record.symbol.localeCompare(b.record.symbol));
  // With named at 0 the list of examples is an empty text, which the filter at the end removes
  // together with its separator.
  const line = (title: string, members: typeof measured, minimum: number, named: number) => {
    if (members.length < minimum) return undefined;
    const median = medianOf(members.map(({ figure }) => figure))!;
    const [word, noun] = members.length === 1 ? ['Repère', 'pair'] : ['Médiane', 'pairs'];
    return [
      `${title} · ${word} ${format(median)} (${members.length} ${noun} Nasdaq-100)`,
      `écart ${gapOf(value, median, style)}`,
      members
        .slice(0, named)
        .map(({ record, figure }) => `${record.symbol} ${format(figure)}`)
        .join(', '),
      value > median ? above : value < median ? below : 'Au niveau du repère.',
    ]
      .filter(Boolean)
      .join(' · ');
  };
  return {
    industry: line(
      `Pairs du groupe industriel ${subject.industry}`,
      measured.filter(peer => peer.sameIndustry),
      1,
      3,
    ),
    sector: line(
      sectorTitle(subject),
      measured.filter(peer => peer.sameSector),
      sectorMinimum,
      0,
    ),
  };
}
