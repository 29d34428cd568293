/*
 * Words the coverage of an archive audit for the page, with one row of cells per year. It
 * separates three cases: no audit yet, an audit made up to the shown date or earlier, and one made
 * later than a replay now stands, whose counts must be drawn again from the records.
 */
import { missing, sessionDate } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import { filterCompletedRecords } from '../audit/errors/completed';
import type { ArchiveAuditResult } from '../audit/types';
import { count, dateTime } from './formats';

const spread =
  ', réparties dans les années disponibles. Les erreurs portent sur ces prévisions, pas sur toutes les minutes sources.';

/** What an archive run covered: three sentences by the name of their place, and the cells of its years. */
export function archiveLines(
  audit: ArchiveAuditResult | undefined,
  asOf: number,
): { lines: Record<string, string>; years: string[][] } {
  if (!audit) {
    const source = 'Archive NQ 1 min : lance l’analyse pour connaître les périodes réellement évaluées.';
    return { lines: { source, sample: '', cutoff: '' }, years: [] };
  }
  const { coverage, records, sampledCases, eligibleCases, byYear } = audit;
  const [start, end] = [coverage.start, coverage.end].map(text => sessionDate(Date.parse(text)));
  const source = `Archive source NQ 1 min : ${start} → ${end} · ${count(coverage.bars)} bougies de 1 minute.`;
  // The earlier of the two dates, so that a replay moved back is never told of data after its own
  // moment.
  const limit = Math.min(coverage.asOf, asOf);
  const usableEnd = Math.min(Date.parse(coverage.availableEnd), limit);
  const cutoff = `Date limite de l’audit : ${dateTime(limit)} NY. Données utilisables jusqu’au ${dateTime(usableEnd)} NY.`;
  // The audit knew nothing later than the shown date, so its own counts can stand.
  if (coverage.asOf <= asOf) {
    const sample = `${counted(sampledCases, 'prévision')} de référence échantillonnée${plural(sampledCases)} sur ${counted(eligibleCases, 'origine éligible')}${spread}`;
    const years = byYear.map(({ year, eligible, sampled }) => [
      String(year),
      count(eligible),
      count(sampled),
    ]);
    return { lines: { source, sample, cutoff }, years };
  }
  // Forecasts not completed by the shown date are taken out before counting. The eligible origins
  // cannot be counted from these records, which is why their cell is marked as missing.
  const usable = filterCompletedRecords(records, { asOf });
  const sampled = new Map<number | undefined, number>();
  for (const { archiveYear } of usable) sampled.set(archiveYear, (sampled.get(archiveYear) ?? 0) + 1);
  return {
    lines: {
      source,
      sample: `${counted(usable.length, 'prévision')} de référence échantillonnée${plural(usable.length)}${spread}`,
      cutoff: `${cutoff} Replay revenu avant la date de cet audit : résultats filtrés à cette date ; relance l’analyse pour actualiser la couverture et les décomptes.`,
    },
    years: [...sampled].map(([year, cases]) => [String(year), missing, count(cases)]),
  };
}
