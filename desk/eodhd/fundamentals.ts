/*
 * Makes up a company's fundamentals from its quarters. fundamentalsOf sums them into years and
 * into the last four quarters and derives ratios and earnings from these; statements lays the same
 * quarters and years out as three financial sections. The quarters have to run from oldest to
 * newest, and byPeriod turns them round for the reply.
 */
import { calendarDay, dateText, newYorkDate } from '../../src/market-time/time/clock';
import { type Quarter, quartersOf, sharesOf } from '../providers/company-reports';
import { type Company, dayOf } from '../providers/finviz-companies';
import { Random } from '../random';

/** One company keeps its books in euros. */
const booksOf = ({ symbol }: Company) => (symbol === 'ASML' ? 'EUR' : 'USD');

/**
 * Adds up three amounts and takes everything else, such as end and filed, from the last quarter,
 * so a year carries that quarter's dates. The list must be in time order and not empty.
 */
function sumOf(quarters: readonly Quarter[]): Quarter {
  const sum = (field: 'revenue' | 'netIncome' | 'operatingIncome') =>
    quarters.reduce((total, quarter) => total + quarter[field], 0);
  return {
    ...quarters.at(-1)!,
    revenue: sum('revenue'),
    netIncome: sum('netIncome'),
    operatingIncome: sum('operatingIncome'),
  };
}

/**
 * Keys each period by its end date, newest first; date texts as keys keep this order in JSON.
 */
const byPeriod = (periods: readonly Quarter[], fields: (period: Quarter) => object) =>
  Object.fromEntries(
    periods
      .toReversed()
      .map(period => [dateText(period.end), { date: dateText(period.end), ...fields(period) }]),
  );

function statements(company: Company, quarters: Quarter[], years: Quarter[]) {
  // Lays out one statement for quarters and years alike, with the amounts as text of two decimals:
  // 55 becomes 55.00.
  const section = (fields: (period: Quarter) => Record<string, number>) => {
    const filed = (period: Quarter) => ({
      filing_date: dateText(period.filed),
      ...Object.fromEntries(Object.entries(fields(period)).map(([name, value]) => [name, value.toFixed(2)])),
    });
    return {
      currency_symbol: booksOf(company),
      quarterly: byPeriod(quarters, filed),
      yearly: byPeriod(years, filed),
    };
  };
  return {
    Income_Statement: section(({ revenue, netIncome, operatingIncome }) => ({
      totalRevenue: revenue,
      netIncome,
      operatingIncome,
      grossProfit: revenue * 0.55,
    })),
    Balance_Sheet: section(({ end }) => {
      // A balance is a state at one date and no sum, so a year's row looks up the quarter with the
      // same end. If that quarter's revenue is 100, both rows show assets of 900, equity of 400
      // and liabilities of 500.
      const { revenue } = quarters.find(quarter => quarter.end === end)!;
      const [assets, equity] = [revenue * 9, revenue * 4];
      return {
        totalAssets: assets,
        totalStockholderEquity: equity,
        totalLiab: assets - equity,
        totalCurrentAssets: assets / 3,
        totalCurrentLiabilities: assets / 5,
        netDebt: assets / 10,
      };
    }),
    Cash_Flow: section(({ revenue, netIncome }) => ({
      totalCashFromOperatingActivities: netIncome + revenue * 0.08,
      capitalExpenditures: revenue * -0.06,
    })),
  };
}

/** EODHD's fundamentals of a company: the reports that it has filed by now, and the ratios that follow from them. */
export function fundamentalsOf(company: Company, now: number): object {
  const today = newYorkDate(now);
  const quarters = quartersOf(company, today);
  // Years are groups of four counted from the oldest quarter. Of ten quarters, those at index 3
  // and 7 close a year, and the last two belong to none.
  const years = quarters.flatMap((_, index) =>
    index % 4 === 3 ? sumOf(quarters.slice(index - 3, index + 1)) : [],
  );
  // The fifth quarter from the end is the latest one's counterpart a year before, so at least five
  // are needed. The year here is the last four quarters: of ten, indexes 6 to 9, while the last
  // group above is 4 to 7.
  const [latest, prior, year] = [quarters.at(-1)!, quarters.at(-5)!, sumOf(quarters.slice(-4))];
  const shares = sharesOf(company);
  const price = dayOf(company, now).previousClose;
  const epsOf = ({ netIncome }: Quarter) => Math.round((netIncome / shares) * 100) / 100;
  const eps = epsOf(year);
  const result = (period: Quarter) => ({
    reportDate: dateText(period.filed),
    currency: booksOf(company),
    epsActual: epsOf(period),
    epsEstimate: Number(
      (
        epsOf(period) *
        (0.98 + 0.05 * new Random(64, company.place, period.end / calendarDay).normal())
      ).toFixed(2),
    ),
  });
  const random = new Random(65, company.place);
  // Each call takes the next number from the same random that Beta draws on first, so a draw put
  // in between changes the fields after it.
  const count = (most: number) => Math.floor(most * random.next());
  return {
    General: {
      Code: company.symbol,
      Name: company.name,
      Exchange: 'NASDAQ',
      CurrencyCode: 'USD',
      Sector: company.sector,
      Industry: company.industry,
      UpdatedAt: dateText(today),
    },
    Highlights: {
      MostRecentQuarter: dateText(latest.end),
      MarketCapitalization: Math.round(shares * price),
      PERatio: eps > 0 ? price / eps : null,
      DilutedEpsTTM: eps,
      DividendYield: company.dividend ? (company.dividend * 4) / price : null,
      RevenueTTM: year.revenue,
      ProfitMargin: year.netIncome / year.revenue,
      OperatingMarginTTM: year.operatingIncome / year.revenue,
      QuarterlyRevenueGrowthYOY: latest.revenue / prior.revenue - 1,
      QuarterlyEarningsGrowthYOY: prior.netIncome > 0 ? latest.netIncome / prior.netIncome - 1 : null,
    },
    Valuation: { PriceSalesTTM: (shares * price) / year.revenue },
    SharesStats: { SharesOutstanding: shares },
    Technicals: { Beta: 0.7 + random.next() },
    AnalystRatings: {
      Rating: 4,
      TargetPrice: company.level * 1.1,
      StrongBuy: count(20),
      Buy: count(15),
      Hold: count(12),
      Sell: count(3),
      StrongSell: 0,
    },
    InsiderTransactions: {
      0: {
        date: dateText(latest.filed),
        transactionDate: dateText(latest.filed - 2 * calendarDay),
        ownerName: 'Vane, Isolde',
        transactionCode: 'S',
        transactionAmount: 500 + count(9000),
        transactionPrice: company.level,
      },
    },
    Earnings: { History: byPeriod(quarters, result), Annual: byPeriod(years, result) },
    Financials: statements(company, quarters, years),
  };
}
