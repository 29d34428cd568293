/*
 * Replays a linear regression forecast over a minute archive and measures its errors on a sample
 * spread over the years. A first walk counts the eligible origins per year, quotas turn these
 * counts into positions, and a second walk scores the origins at those positions. That works only
 * if both walks hand out the same origins in the same order. Prices are rescaled to one reference
 * price, so errors from different price levels can be pooled. Cancellation is checked around the
 * progress messages and ends the run with an AbortError.
 */
import { minute } from '../../../market-time/time/clock';
import { whole } from '../../../shell/formats';
import { counted, plural } from '../../../shell/french';
import { rowsEndedBy } from '../../archive/storage/rows';
import type { ImportedNqArchive } from '../../archive/types';
import type { RecognitionFrame } from '../../search/frame';
import { withBand } from '../errors/band';
import { MAX_RECORDS } from '../errors/completed';
import { moments } from '../errors/distribution';
import { errorMetrics } from '../errors/metrics';
import { normalizeAuditRecord } from '../record';
import type {
  ArchiveAuditQuery,
  ArchiveAuditResult,
  AuditProgress,
  AuditYear,
  ForecastRecord,
  TimedClose,
} from '../types';
import { linearReferencePrediction } from './prediction';
import { spreadPositions, yearQuotas } from './quotas';
import { type Walk, walkOrigins } from './walk';

const model = 'Régression linéaire · référence archive 1 min';
const priceNormalization = 'origin-relative-current-price';
/**
 * The most earlier records that are handed over to calibrate a band.
 */
const calibrationWindow = 250;
/**
 * The frames, in minutes, that a query may ask for.
 */
const units = [1, 5, 15, 30, 60, 120, 240];

/** How the run tells where it is, lets others in and learns that it is no longer wanted. */
export interface RunControl {
  progress?(progress: AuditProgress): void;
  /**
   * Awaited after each progress message but the last; cancelled is asked again once it resolves.
   */
  pause?(): Promise<void>;
  cancelled?(): boolean;
}

const isWhole = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;
const yearOf = (time: number) => new Date(time).getUTCFullYear();

/** A query with its defaults; fails with the French reason where it can't be run. */
export function checkAuditQuery(query: ArchiveAuditQuery) {
  const {
    asOf,
    referencePrice,
    frameMinutes = 1,
    horizonMinutes = 10,
    period = 20,
    limit = 5000,
    phase = 0,
  } = query;
  // The sum is finite only if both numbers are, so one test catches a missing time as well as a
  // missing price.
  if (!Number.isFinite(asOf + referencePrice) || referencePrice <= 0)
    throw new Error(
      'Heure de référence et prix courant positif requis pour normaliser les erreurs de 2008 à 2026.',
    );
  // Number.isInteger refuses Infinity, so a limit must be a finite whole number; the cap of
  // MAX_RECORDS comes later.
  const isInRange =
    isWhole(horizonMinutes, 1, 1440) && isWhole(period, 2, 200) && isWhole(limit, 1, Infinity);
  if (!units.includes(frameMinutes) || !isInRange || !Number.isFinite(phase))
    throw new Error('Unité, horizon, période ou limite de l’audit historique invalide.');
  // The version carries period, frame, phase and reference price. As it is part of the group key,
  // runs that differ in one of them fall into different groups.
  return {
    asOf,
    referencePrice,
    frameMinutes,
    horizonMinutes,
    period,
    phase,
    sought: Math.min(limit, MAX_RECORDS),
    scope: query.scope || 'archive:NQ',
    modelVersion: `linear-reference-archive-normalized-close-${period}-v1:${frameMinutes}:${phase}:${referencePrice}`,
  };
}

type Run = ReturnType<typeof checkAuditQuery>;

/** One case, brought to the reference price so that the errors of all years can be pooled. */
function scoreCase(run: Run, window: TimedClose[], originalActual: number): ForecastRecord | undefined {
  const { scope, modelVersion, referencePrice, frameMinutes, horizonMinutes, period } = run;
  const { endTime: originTime, c: originalAnchor } = window.at(-1)!;
  // The window ends at the origin, so its last close is the anchor. A missing or zero prediction,
  // or a price that is not positive, yields no record.
  const originalPredicted = linearReferencePrediction(window, frameMinutes, horizonMinutes);
  if (!originalPredicted || !(originalAnchor > 0 && originalActual > 0)) return undefined;
  // With a reference of 20 000 and an anchor of 2000 the scale is 10: a prediction of 2010 and an
  // outcome of 2005 become 20 100 and 20 050, and the error of -5 becomes -50.
  const normalizationScale = referencePrice / originalAnchor;
  const targetTime = originTime + horizonMinutes * minute;
  // normalizeAuditRecord keeps an outcome only if it was observed at or after the target, hence
  // observedAt equal to targetTime. It also derives the id, from the group key and forecastAsOf.
  return normalizeAuditRecord({
    scope,
    model,
    modelVersion,
    horizonMinutes,
    period,
    originTime,
    targetTime,
    originalAnchor,
    originalPredicted,
    originalActual,
    referencePrice,
    normalizationScale,
    priceNormalization,
    symbol: 'NQ · archive continue',
    source: 'archive1m',
    frame: `${frameMinutes}m`,
    reference: true,
    forecastAsOf: originTime,
    observedAt: targetTime,
    anchor: referencePrice,
    predicted: originalPredicted * normalizationScale,
    actual: originalActual * normalizationScale,
    archiveYear: yearOf(originTime),
    originLabel:
      'Référence OLS chronologique sur clôtures antérieures ; points remis à l’échelle du prix de référence, distincte du Journal et de Chart Recognition',
  });
}

async function countOrigins(walk: Walk) {
  const years: AuditYear[] = [];
  const bars = await walkOrigins(walk, (origin, outcome) => {
    const year = yearOf(origin);
    // A new row starts whenever the year changes, so origins must come in order of time, or a year
    // would get several rows.
    if (years.at(-1)?.year !== year) years.push({ year, eligible: 0, sampled: 0, missing: 0 });
    years.at(-1)![outcome === undefined ? 'missing' : 'eligible']++;
    return false;
  });
  return { years, ...bars };
}

/** The places of the sample among all eligible origins. */
function chooseOrigins(years: readonly AuditYear[], sought: number): Set<number> {
  // Years without an eligible origin are left out; they take up no positions, so the offsets stay
  // right.
  const counts = years.map(({ eligible }) => eligible).filter(Boolean);
  const chosen = new Set<number>();
  let before = 0;
  for (const [index, quota] of yearQuotas(counts, sought).entries()) {
    // Positions count on through the years: after a first year of 100 eligible origins, position 4
    // of the next is 104.
    for (const position of spreadPositions(counts[index], quota)) chosen.add(before + position);
    before += counts[index];
  }
  return chosen;
}

async function scoreOrigins(walk: Walk, run: Run, chosen: ReadonlySet<number>): Promise<ForecastRecord[]> {
  const records: ForecastRecord[] = [];
  let position = 0;
  await walkOrigins(walk, (_, outcome, window) => {
    // The order of the two tests matters: position advances only for origins with an outcome, just
    // as the eligible count of the first walk does. Counting a missing one would shift every later
    // choice.
    if (outcome === undefined || !chosen.has(position++)) return false;
    const record = scoreCase(run, window(), walk.data.c[outcome] / walk.data.scale);
    // The record joins the list after its band is made, so the band gets at most the 250 records
    // scored before it.
    if (record) records.push(withBand(record, records.slice(-calibrationWindow)));
    return true;
  });
  return records;
}

function yearRow(counted: AuditYear, records: readonly ForecastRecord[]): AuditYear {
  const own = records.filter(({ archiveYear }) => archiveYear === counted.year);
  // A year without records keeps its counts, with sampled at 0 and no error figures.
  if (!own.length) return counted;
  const { rmse, mse, mae } = moments(own.map(({ actual, predicted }) => actual! - predicted));
  return {
    ...counted,
    sampled: own.length,
    rmse,
    mse,
    mae,
  };
}

/**
 * Needs an available of at least 1, which the caller has checked; the times of the archive are in
 * seconds.
 */
function coverageOfRun({ time, metadata }: ImportedNqArchive, available: number, asOf: number) {
  return {
    start: metadata.start,
    end: metadata.end,
    bars: time.length,
    asOf,
    availableEnd: new Date(time[available - 1] * 1000).toISOString(),
  };
}

/** Scores the regression line at origins spread over the years of the archive that had closed at the query's time. */
export async function backtestArchiveRegressionReference(
  data: ImportedNqArchive,
  frame: RecognitionFrame,
  query: ArchiveAuditQuery,
  { progress, pause, cancelled }: RunControl = {},
): Promise<ArchiveAuditResult> {
  const run = checkAuditQuery(query);
  const { asOf, referencePrice, frameMinutes, horizonMinutes, period, modelVersion } = run;
  if (!data.time.length || !(data.scale > 0) || frame.minutes !== frameMinutes)
    throw new Error('Archive NQ 1 min et unité historique décodées requises.');
  function check(): void {
    if (cancelled?.()) throw new DOMException('Analyse de l’archive annulée.', 'AbortError');
  }
  // Checks twice, because the run may be cancelled while it pauses.
  async function tell(message: AuditProgress): Promise<void> {
    check();
    progress?.(message);
    await pause?.();
    check();
  }
  check();
  const available = rowsEndedBy(data.time, asOf);
  if (!available) throw new Error('Aucune minute de l’archive n’est clôturée avant la date de référence.');
  const walk = (phase: string, label: string, from: number): Walk => ({
    data,
    frame,
    available,
    asOf,
    horizonMinutes,
    period,
    // Each walk fills half of the progress: halfway through the second one the fraction is 0.5 +
    // 0.25 = 0.75.
    breathe(done) {
      const text = `${label} · ${Math.round((done / available) * 100)} % de l’archive disponible`;
      return tell({ phase, done, total: available, fraction: from + done / available / 2, text });
    },
  });

  const { years, complete, incomplete } = await countOrigins(
    walk('archive-scan', 'Repérage des origines', 0),
  );
  const sum = (field: 'eligible' | 'missing') => years.reduce((total, year) => total + year[field], 0);
  const chosen = chooseOrigins(years, run.sought);
  if (!chosen.size)
    throw new Error(
      'Aucune origine complète avec clôture exacte à l’échéance dans l’archive avant cette date.',
    );
  const records = await scoreOrigins(
    walk('archive-sample', 'Calcul des prévisions de référence', 0.5),
    run,
    chosen,
  );
  // May be below chosen.size, since scoreCase can refuse an origin.
  const done = records.length;
  const text = `Mesure des erreurs de ${whole(done)} prévisions de référence réparties sur l’archive`;
  await tell({ phase: 'archive-metrics', done, total: run.sought, fraction: 0.99, text });

  const byYear = years.map(year => yearRow(year, records));
  const status = `${counted(done, 'prévision')} de référence échantillonnée${plural(done)} parmi ${counted(sum('eligible'), 'origine')} non chevauchante${plural(sum('eligible'))}, répartie${plural(done)} sur ${counted(byYear.filter(year => year.sampled).length, 'année')}. Archive source : ${whole(data.time.length)} minutes ; seules ${whole(available)} minutes clôturées avant la date de référence sont utilisées. ${counted(sum('missing'), 'échéance')} sans clôture exacte et ${counted(incomplete, 'agrégat incomplet')} sont exclus. Les erreurs en points sont normalisées au prix ${referencePrice}. Ce test ne valide ni le Journal, ni Chart Recognition, ni les données fondamentales ou les nouvelles.`;
  // Called without tell, so a finished run is neither paused nor cancelled here.
  progress?.({ phase: 'done', done, total: done, fraction: 1, text: status });
  return {
    records,
    byYear,
    status,
    model,
    modelVersion,
    referencePrice,
    frameMinutes,
    horizonMinutes,
    period,
    priceNormalization,
    metrics: errorMetrics(records, { asOf }),
    coverage: coverageOfRun(data, available, asOf),
    eligibleCases: sum('eligible'),
    sampledCases: done,
    missing: sum('missing'),
    incompleteFrames: incomplete,
    historyBars: complete,
    method: 'chronological-year-stratified-nonoverlapping-reference-regression',
  };
}
