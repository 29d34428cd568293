/*
 * Turns a stored US series into one scored piece of evidence, for the medium and long horizons.
 * The ended periods are put in a map by month, levels become percentage changes where the pillar
 * has a lag, and the latest value is compared with a baseline that depends on the horizon. The
 * signal then gets its correction for growth or deflation and a text that tells what it was
 * compared with. Stale, sparse or ill-fitting data gives undefined instead of a weaker signal.
 */
import { calendarDay } from '../../market-time/time/clock';
import { decimal } from '../../shell/formats';
import { dateValue, monthStart } from '../calendar/dates';
import { completePeriods, definitionOf, type MacroSeriesRecord, monthsOf } from '../series/definitions';
import type { MacroHorizon, Pillar } from './horizons';
import { compareValues, decayAt, withDeflation, withLevel } from './signal';
import type { MacroEvidence } from './types';

/** `lag` is the number of months over which a level is turned into a change. */
const readings: Record<Pillar, { title: string; polarity: 1 | -1; floor: number; lag?: number }> = {
  growth: { title: 'PIB réel · croissance trimestrielle non annualisée', polarity: 1, floor: 0.5, lag: 3 },
  inflation: { title: 'IPC · inflation sur un an', polarity: -1, floor: 0.2, lag: 12 },
  jobs: { title: 'Taux de chômage', polarity: -1, floor: 0.2 },
  rates: { title: 'Taux des fonds fédéraux · moyenne mensuelle', polarity: -1, floor: 0.25 },
};

const twoDecimals = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

interface Period {
  date: string;
  time: number;
  value: number;
}

interface ComparedPeriod extends Period {
  /** The month a year before, where it was never published and its neighbours stand in for it. */
  bridged?: string;
}

/** The level of a month; between two known ones it is taken as half-way. */
function levelOf(
  byMonth: ReadonlyMap<number, Period>,
  month: number,
): Omit<ComparedPeriod, 'time'> | undefined {
  const known = byMonth.get(month);
  if (known) return known;
  // Both neighbours must be there, so a gap of two months stays open. Quarterly levels have no
  // entries one month away, and a missing quarter is therefore not bridged.
  const [before, after] = [byMonth.get(monthStart(month, -1)), byMonth.get(monthStart(month, 1))];
  if (!before || !after) return undefined;
  const date = new Date(month).toISOString().slice(0, 7);
  // The geometric mean assumes equal growth in both months: 100 and 121 give 110.
  return { date, value: Math.sqrt(before.value * after.value), bridged: date };
}

function comparedValues(byMonth: ReadonlyMap<number, Period>, lag: number | undefined): ComparedPeriod[] {
  return [...byMonth.values()].flatMap(period => {
    if (!lag) return [period];
    // The first periods of a series have no level to compare with and drop out here, which is why
    // more levels are needed than changes.
    const earlier = levelOf(byMonth, monthStart(period.time, -lag));
    if (!earlier) return [];
    // A level of 309 over 300 a year before gives 3, in percent and not as a fraction.
    return [{ ...period, value: (period.value / earlier.value - 1) * 100, bridged: earlier.bridged }];
  });
}

/** What a US series says by its periods; nothing on the short horizon, which needs a consensus. */
export function structuralEvidence(
  record: MacroSeriesRecord,
  horizon: MacroHorizon,
  now: number,
): MacroEvidence | undefined {
  const definition = definitionOf(record);
  // The negated comparison also refuses a fetchedAt that is no number. A record fetched after the
  // given time is not used for it.
  if (horizon === 'short' || !definition || !(record.fetchedAt <= now)) return undefined;
  const { key: pillar } = definition;
  const reading = readings[pillar];
  const months = monthsOf(definition);
  // Growth over a year needs two years of levels; some series reach back a century.
  const periods = completePeriods(record.observations.slice(-60), definition, now).map(period => ({
    ...period,
    time: dateValue(period.date),
  }));
  const last = periods.at(-1);
  // The age counts from the first day of the period, so the limits of 210 and 90 days include the
  // length of the period itself.
  if (!last || now - last.time > (months === 3 ? 210 : 90) * calendarDay) return undefined;
  // The periods come sorted by date and a Map keeps that order, on which the positions taken from
  // the values below rely.
  const byMonth = new Map(periods.map(period => [monthStart(period.time), period]));
  const isLong = horizon === 'long';
  // 366 days keep the same month of the year before even across a leap day, so a monthly series
  // gives up to 13 values.
  const values = comparedValues(byMonth, reading.lag).filter(
    ({ time }) => !isLong || last.time - time <= 366 * calendarDay,
  );
  const latest = values.at(-1);
  // If the last period has no earlier level, the change before it would otherwise pass for the
  // current one.
  if (values.length < 2 || latest?.time !== last.time) return undefined;
  const baseline = values.at(isLong ? 0 : -2)!;
  const spanDays = (latest.time - values[0].time) / calendarDay;
  const isPrevious = monthStart(baseline.time) === monthStart(latest.time, -months);
  // On the medium horizon, November may be compared with September when October is missing, but
  // not with August.
  const isFit = isLong
    ? values.length >= 3 && spanDays >= 90
    : // One period may never have been published.
      baseline.time >= monthStart(latest.time, -2 * months);
  if (!isFit) return undefined;

  const compared = compareValues(latest.value, baseline.value, reading);
  // Growth of 0.8 after 0.5 has a signal of 0.6 by its change; with the level it becomes 0.6 × 0.8
  // + 0.4 × 0.6 = 0.72.
  if (pillar === 'growth') compared.signal = withLevel(compared.signal, latest.value);
  if (pillar === 'inflation') compared.signal = withDeflation(compared.signal, latest.value);
  const provider = record.provider ?? 'alpha';
  const earlier = isPrevious
    ? 'la période précédente'
    : `la dernière période publiée (${baseline.date.slice(0, 7)})`;
  const against = isLong ? 'la première période disponible' : earlier;
  // Only the two compared values are looked at, and one month is named. Bridged values between
  // them on the long horizon go unmentioned.
  const bridged = latest.bridged ?? baseline.bridged;
  const bridge = bridged ? ` ; ${bridged}, jamais publié, est comblé par ses deux mois voisins` : '';
  // The title and the closing % sign are what macroSeriesIdentity reads, so both providers'
  // records of one series get the same identity.
  return {
    ...compared,
    country: 'US',
    key: `${provider}:${record.function}`,
    pillar,
    title: reading.title,
    time: latest.time,
    observationPeriod: latest.date.slice(0, 7),
    timeBasis: 'observation',
    source: record.source || 'Alpha Vantage · séries économiques États-Unis',
    sourceUrl: record.sourceUrl,
    provider,
    fetchedAt: record.fetchedAt,
    publicationTimeKnown: record.publicationTimeKnown ?? false,
    impact: 'High',
    importance: 1,
    decay: decayAt(now - latest.time, horizon),
    actual: `${twoDecimals(latest.value)} %`,
    baseline: `${twoDecimals(baseline.value)} %`,
    observations: values.length,
    spanDays,
    basis: `Tendance structurelle contre ${against} ; dates d’observation, sans consensus ni heure de publication${bridge}`,
  };
}
