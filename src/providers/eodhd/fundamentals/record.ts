/*
 * Builds a company's fundamentals record from one EODHD answer, as it could be known at a given
 * time. The answer is first checked to be about the right company; its latest filed statements and
 * its ratios are then renamed into an overview, which the shared overview parser turns into the
 * base record. Reports, past earnings, insider trades and ratings are added to that base. The same
 * `now` bounds the statements, the earnings and the insider trades, so a past time gives no later
 * ones.
 */
import { parseAddress } from '../../../shell/net/parse-address';
import { ServiceError } from '../../../shell/net/service-error';
import { fieldsOf } from '../../../shell/values/records';
import { fundamentalNumber } from '../../fundamental-number';
import { parseCompanyOverview } from '../../fundamentals/overview';
import type { FundamentalsRecord, InsiderTrade, ReportedEarnings } from '../../fundamentals/record';
import { dayOf, type Fields, present, textOf } from '../answers';
import { utcDay } from '../news/articles';
import { currencyOf, type Dated, datedEntries, latestReport, reportsFor } from './statements';

const exchanges = ['NASDAQ', 'NYSE', 'NYSE ARCA', 'NYSE MKT', 'BATS', 'US'];
const ratings = ['Rating', 'TargetPrice', 'StrongBuy', 'Buy', 'Hold', 'Sell', 'StrongSell'];
const secSites = ['https://sec.gov', 'https://www.sec.gov'];

function secLink(value: unknown): string | undefined {
  const link = parseAddress(value);
  return link && secSites.includes(link.origin) ? link.href : undefined;
}

/**
 * Gives EODHD's figures the names that `parseCompanyOverview` is handed. The highlights are spread
 * first, so the members named after them win. Sector and industry also fall back when the first
 * text is empty, whereas EPS and PERatio do so only when it is missing: an EPS of 0 stands.
 */
function overviewOf(payload: Fields, balance?: Dated, income?: Dated): Fields {
  const { General, Highlights, Valuation, Technicals, SharesStats } = payload;
  const [general, highlights, valuation] = [General, Highlights, Valuation].map(fieldsOf);
  // Statement amounts are taken only when their currency is that of the listing; otherwise euros
  // would stand beside a price in dollars. A failed comparison spreads `false`, which adds
  // nothing.
  const listed = textOf(general.CurrencyCode);
  return {
    ...highlights,
    Symbol: general.Code,
    Currency: listed,
    LatestQuarter: highlights.MostRecentQuarter,
    Sector: general.GicSector || general.Sector,
    Industry: general.GicIndustry || general.Industry,
    EPS: highlights.DilutedEpsTTM ?? highlights.EarningsShare,
    ForwardPE: valuation.ForwardPE,
    PriceToSalesRatioTTM: valuation.PriceSalesTTM,
    PriceToBookRatio: valuation.PriceBookMRQ,
    EVToEBITDA: valuation.EnterpriseValueEbitda,
    PERatio: highlights.PERatio ?? valuation.TrailingPE,
    Beta: fieldsOf(Technicals).Beta,
    SharesOutstanding: fieldsOf(SharesStats).SharesOutstanding,
    ...(currencyOf(payload, 'Balance_Sheet') === listed && {
      TotalAssets: balance?.totalAssets,
      ShareholderEquity: balance?.totalStockholderEquity,
    }),
    ...(currencyOf(payload, 'Income_Statement') === listed && { NetIncome: income?.netIncome }),
  };
}

/**
 * Keeps the twelve latest earnings reports, newest first. Sorting comes before the cut, so the
 * order of the answer doesn't decide which ones stay.
 */
function earningsHistory({ Earnings }: Fields, today: string): ReportedEarnings[] {
  return datedEntries(fieldsOf(Earnings).History)
    .flatMap(entry => {
      const reportDate = dayOf(entry.reportDate);
      // Dates written as YYYY-MM-DD compare correctly as text. A report dated today counts; one
      // announced for a later day is dropped.
      if (!reportDate || reportDate > today) return [];
      const [actual, consensus] = [entry.epsActual, entry.epsEstimate].map(fundamentalNumber);
      return present({ period: entry.date, reportDate, actual, consensus, currency: textOf(entry.currency) });
    })
    .sort((a, b) => b.reportDate.localeCompare(a.reportDate))
    .slice(0, 12);
}

function insiders({ InsiderTransactions }: Fields, symbol: string, today: string): InsiderTrade[] {
  // Future dates are removed before the cut to 100, so they take no places from trades already
  // published.
  return datedEntries(InsiderTransactions)
    .filter(({ date }) => date <= today)
    .slice(0, 100)
    .map(entry =>
      present({
        symbol,
        publicationDate: entry.date,
        transactionDate: textOf(entry.transactionDate),
        code: textOf(entry.transactionCode),
        executive: textOf(entry.ownerName),
        shares: fundamentalNumber(entry.transactionAmount),
        price: fundamentalNumber(entry.transactionPrice),
        source: 'EODHD · SEC Form 4',
        link: secLink(entry.secLink),
      }),
    );
}

function analystRatings({ AnalystRatings: given }: Fields): Record<string, number> | undefined {
  if (!given || typeof given !== 'object') return undefined;
  // `fundamentalNumber` may give undefined despite the `!`; `present` then drops that rating. With
  // no usable rating the result is an empty record, not undefined.
  return present(Object.fromEntries(ratings.map(name => [name, fundamentalNumber(fieldsOf(given)[name])!])));
}

/** The record of a company in EODHD's answer, with the statements that had been filed by `now`. */
export function parseEodhdFundamentals(
  answer: unknown,
  symbol: string,
  now = Date.now(),
): FundamentalsRecord {
  const payload = fieldsOf(answer);
  const general = fieldsOf(payload.General);
  // The code must match exactly, while the exchange may be in any case: "Nasdaq" passes as NASDAQ.
  // A missing exchange becomes "UNDEFINED" and is refused. The collector takes the kind `invalid`
  // as a company without data and goes on to the next.
  if (general.Code !== symbol || !exchanges.includes(String(general.Exchange).toUpperCase()))
    throw new ServiceError(
      'invalid',
      'Données EODHD absentes ou symbole américain différent. Les relevés précédents sont conservés.',
    );
  // Each statement is looked up on its own, so the two may end on different dates; the label and
  // `fieldPeriods` therefore name each date separately.
  const balance = latestReport(payload, 'Balance_Sheet', now);
  const income = latestReport(payload, 'Income_Statement', now);
  const overview = overviewOf(payload, balance, income);
  const record = parseCompanyOverview(overview, symbol, now, 'EODHD Fundamentals v1.1');
  const quarter = record.latestQuarter;
  // Missing parts are falsy and are filtered out before joining, so the label has no empty places
  // between its dots.
  const periods = [
    'Ratios et résultats TTM fournisseur',
    quarter && `dernier trimestre ${quarter}`,
    balance && `bilan ${balance.date}`,
    income && `bénéfice net trimestriel ${income.date}`,
  ];
  // The parsed overview is spread first, so the members set here replace its own. `present` looks
  // only at the top level: `reports` stays even when one of its two lists is undefined.
  return present({
    ...record,
    analysisFieldsVersion: 1,
    periodLabel: periods.filter(Boolean).join(' · '),
    providerUpdatedDate: dayOf(general.UpdatedAt),
    fieldPeriods: {
      ...(quarter && { eps: `TTM au ${quarter}`, revenue: `TTM au ${quarter}` }),
      ...(balance && { assets: balance.date, equity: balance.date }),
      ...(income && { netIncome: income.date }),
    },
    reports: { quarterly: reportsFor(payload, 'quarterly', now), annual: reportsFor(payload, 'yearly', now) },
    earningsHistory: earningsHistory(payload, utcDay(now)),
    insiders: insiders(payload, symbol, utcDay(now)),
    analystRatings: analystRatings(payload),
  });
}
