/*
 * Converts Finviz profiles and screener rows into fundamentals records, and profiles into
 * published earnings. The horizon picks the figures: trailing twelve months for short, the latest
 * quarter for medium, the latest fiscal year for long. Both exports take the time now and leave
 * out what was fetched after it, so they can answer for a past moment.
 */
import { calendarDay, sessionClock } from '../../../market-time/time/clock';
import { growthOf } from '../../fundamentals/fiscal';
import type { FlipEarnings } from '../../fundamentals/flip/types';
import { finiteValues, type Horizon } from '../../fundamentals/horizon';
import type { FundamentalsRecord } from '../../fundamentals/record';
import type { FinvizScreenerRow, FinvizScreenerSnapshot } from '../screener';
import type { CompanyProfile, CompanyProfiles } from './profile';

type Entry = FinvizScreenerRow &
  Pick<CompanyProfile, 'fetchedAt'> & { source: string; history?: CompanyProfile['history'] };

interface PeriodFigures {
  values: Record<string, number | undefined>;
  periodLabel: string;
}

/**
 * Screener rows may come without values, hence the default. Points become fractions, 25 to 0.25,
 * and a ratio that is missing turns into NaN, so the result has to pass finiteValues before it
 * enters a record.
 */
function trailingFigures({ ratios, values: { eps, revenue, netIncome } = {} }: Entry): PeriodFigures {
  const shares = ['profitMargin', 'operatingMargin', 'dividendYield', 'roa', 'roe'];
  return {
    values: {
      eps,
      revenue,
      netIncome,
      earningsGrowth: ratios.epsGrowthTtm / 100,
      revenueGrowth: ratios.salesGrowthTtm / 100,
      ...Object.fromEntries(shares.map(key => [key, ratios[key] / 100])),
    },
    periodLabel: 'Données sur 12 mois glissants et ratios au relevé courant',
  };
}

function reportedFigures({ history }: Entry, horizon: Horizon): PeriodFigures | undefined {
  const rows = (horizon === 'long' ? history?.annual : history?.quarterly) ?? [];
  // Rows run oldest first with TTM and MRQ at the end; asking for a year skips these two, and a
  // row with only a share count is passed over too.
  const latest = rows.findLast(({ year, eps, revenue }) => year && Number.isFinite(eps ?? revenue));
  if (!latest) return undefined;
  const { name, year, quarter, eps, revenue, shares } = latest;
  // T4 2025 is set against T4 2024. Annual rows have no quarter on either side, so the same
  // comparison matches them by year alone.
  const prior = rows.find(row => row.year === year! - 1 && row.quarter === quarter);
  return {
    values: {
      eps,
      revenue,
      shares,
      earningsGrowth: growthOf(eps, prior?.eps),
      revenueGrowth: growthOf(revenue, prior?.revenue),
    },
    periodLabel: `${horizon === 'long' ? 'Exercice' : 'Trimestre'} ${name} · Ratios au relevé courant`,
  };
}

function recordFor(entry: Entry, horizon: Horizon): FundamentalsRecord | undefined {
  // Screener rows carry no history, so they can yield a record only at the short horizon.
  const period = horizon === 'short' ? trailingFigures(entry) : reportedFigures(entry, horizon);
  if (!period) return undefined;
  const { symbol, source, sector, industry, fetchedAt } = entry;
  const { pe, forwardPE, peg, evEbitda, ps, pb } = entry.ratios;
  const { marketCap, shares, eps } = entry.values ?? {};
  // The period's figures come second and win: a share count from the history replaces the one of
  // the snapshot.
  const values = {
    ...finiteValues({ pe, forwardPE, peg, evEbitda, priceSales: ps, priceBook: pb, marketCap, shares }),
    ...finiteValues(period.values),
  };
  // Multiples alone make no record, so whatever the map already holds for the symbol stays.
  if (!['eps', 'earningsGrowth', 'revenueGrowth', 'profitMargin'].some(key => key in values))
    return undefined;
  // valuationEps is the snapshot's eps at each horizon, whereas values.eps belongs to the chosen
  // period, such as a single quarter at medium.
  return {
    schema: 1,
    symbol,
    source,
    currency: 'USD',
    valuationEps: eps,
    sector,
    industry,
    sectorSource: source,
    fetchedAt,
    sectorFetchedAt: fetchedAt,
    values,
    periodLabel: period.periodLabel,
  };
}

/** Lays what Finviz tells over the records of another source: a profile wins over a row of the screener. */
export function withFinvizRecords(
  base: ReadonlyMap<string, FundamentalsRecord>,
  profiles: CompanyProfiles,
  elite: FinvizScreenerSnapshot | undefined,
  horizon: Horizon,
  now: number,
  maxAgeDays = 30,
): Map<string, FundamentalsRecord> {
  // An age of exactly maxAgeDays still counts.
  const isUsable = ({ fetchedAt }: { fetchedAt: number }) =>
    fetchedAt > 0 && fetchedAt <= now && now - fetchedAt <= maxAgeDays * calendarDay;
  const source = elite?.via === 'csv' ? 'Finviz · CSV' : 'Finviz Elite';
  const screened =
    horizon === 'short' && elite && isUsable(elite)
      ? elite.rows.map(row => ({ ...row, source, fetchedAt: elite.fetchedAt }))
      : [];
  // A copy, so the caller's map keeps its own records.
  const records = new Map(base);
  for (const entry of [...screened, ...[...profiles.values()].filter(isUsable)]) {
    const record = recordFor(entry, horizon);
    if (record) records.set(entry.symbol, record);
  }
  return records;
}

/** The published results that the profiles had told by a time. */
export function finvizCompanyEarnings(profiles: CompanyProfiles, now: number): FlipEarnings[] {
  const today = sessionClock(now).date;
  return [...profiles.values()].flatMap(({ symbol, fetchedAt, earnings }) =>
    earnings.flatMap(({ date, time: told, timePrecision, epsActual, epsEstimate, currency }) => {
      // Without a stated time, 19:00 UTC of the day is assumed, but not later than the fetch: a
      // page read at 15:00 UTC that day gives 15:00.
      const time = told ?? Math.min(Date.parse(`${date}T19:00:00Z`), fetchedAt);
      // Written as a negation so that a date that cannot be parsed, whose time is NaN, is dropped
      // as well.
      if (fetchedAt > now || !date || date > today || !(time <= now)) return [];
      return {
        symbol,
        actual: epsActual,
        consensus: epsEstimate,
        currency,
        time,
        timePrecision: timePrecision ?? 'day',
        publicationDate: date,
        knownAt: fetchedAt,
        timeBasis: timePrecision ? 'Heure fournie par Finviz' : 'Date de publication sans heure',
        source: 'Finviz',
      };
    }),
  );
}
