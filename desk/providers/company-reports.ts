/*
 * Makes up the quarterly reports of the companies and tells them in two forms: as Alpha Vantage's
 * overview and as the SEC's directory and company facts. Both forms draw on quartersOf and
 * sharesOf, so their revenue, income and share counts agree. The date passed in decides what is
 * known: a quarter appears once its filing date is reached. Nothing is stored between calls; the
 * figures are worked out anew from the company's place and weight.
 */
import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { Random } from '../random';
import { type Company, companies } from './finviz-companies';

/** One fiscal quarter of a company, in dollars. */
export interface Quarter {
  /**
   * Times in milliseconds UTC; `end` is midnight at the start of the quarter's last day, not the
   * moment after it.
   */
  start: number;
  end: number;
  filed: number;
  revenue: number;
  netIncome: number;
  operatingIncome: number;
}

/**
 * A quarter that ends on 31 March is thus filed on 3 May.
 */
const filingDelay = 33 * calendarDay;

const companyOf = (symbol: string) => companies.find(one => one.symbol === symbol);
/** How many shares a company has issued. */
export const sharesOf = ({ weight, level }: Company) => Math.round((weight * 3e11) / level);

/** The quarters whose reports had been filed by a date, rising. */
export function quartersOf({ place, weight }: Company, today: number): Quarter[] {
  // Margin and growth come from one generator in this order; another draw before or between them
  // would change the figures of the companies.
  const random = new Random(61, place);
  // A few companies lose money.
  const margin = (place % 17 === 16 ? -1 : 1) * (0.04 + 0.3 * random.next());
  // Growth is per year: the power index / 4 below reaches one full factor after four quarters.
  const growth = 1 + 0.05 * random.normal();
  const quarters: Quarter[] = [];
  // The loop ends only through the return below, so `today` must be a real number; no comparison
  // with NaN would ever end it.
  for (let index = 0; ; index++) {
    const start = Date.UTC(2021, index * 3, 1);
    // Date.UTC carries months beyond December into later years, and day 0 is the last day of the
    // month before: index 0 ends on 31 March 2021, index 5 starts on 1 April 2022.
    const end = Date.UTC(2021, index * 3 + 3, 0);
    const filed = end + filingDelay;
    if (filed > today) return quarters;
    // A generator of its own for this quarter keeps its figures the same however many quarters are
    // asked for.
    const revenue = Math.round(
      weight * 8e9 * growth ** (index / 4) * (1 + 0.05 * new Random(62, place, index).normal()),
    );
    const netIncome = Math.round(revenue * margin * (1 + 0.2 * new Random(63, place, index).normal()));
    quarters.push({ start, end, filed, revenue, netIncome, operatingIncome: Math.round(netIncome * 1.25) });
  }
}

/** What Alpha Vantage tells of a company; an empty answer when it doesn't know it. */
export function companyOverview(symbol: string, today: number): object {
  const company = companyOf(symbol);
  if (!company) return {};
  // The last four filed quarters. At least one must exist, because LatestQuarter reads the end of
  // the last one.
  const year = quartersOf(company, today).slice(-4);
  const sum = (field: 'revenue' | 'netIncome') => year.reduce((total, quarter) => total + quarter[field], 0);
  const eps = sum('netIncome') / sharesOf(company);
  return {
    Symbol: symbol,
    Name: company.name,
    Currency: 'USD',
    Sector: company.sector.toUpperCase(),
    Industry: company.industry.toUpperCase(),
    LatestQuarter: dateText(year.at(-1)!.end),
    MarketCapitalization: String(sharesOf(company) * company.level),
    PERatio: eps > 0 ? (company.level / eps).toFixed(2) : 'None',
    EPS: eps.toFixed(2),
    DividendYield: company.dividend ? ((company.dividend * 4) / company.level).toFixed(4) : 'None',
    ProfitMargin: (sum('netIncome') / sum('revenue')).toFixed(3),
    RevenueTTM: String(sum('revenue')),
    SharesOutstanding: String(sharesOf(company)),
  };
}

/** The number under which a company files its reports. */
export const cikOf = ({ place }: Company): number => 700_000 + place * 137;

/** All issuers as the official directory lists them. */
export function issuerDirectory(): object {
  return Object.fromEntries(
    companies.map((company, index) => [
      index,
      { cik_str: cikOf(company), ticker: company.symbol, title: company.name },
    ]),
  );
}

/** The facts that a company has filed by a date; undefined for an unknown number. */
export function companyFacts(cik: number, today: number): object | undefined {
  // An unknown number, NaN included, matches no company.
  const company = companies.find(one => cikOf(one) === cik);
  if (!company) return undefined;
  const shares = sharesOf(company);
  const quarters = quartersOf(company, today);
  // A year closes with every fourth quarter: index 3 takes quarters 0 to 3. It keeps the end and
  // filing date of the last quarter and takes the start of the first.
  const years = quarters.flatMap((quarter, index) => {
    const year = quarters.slice(index - 3, index + 1);
    return index % 4 === 3 ? [{ ...quarter, start: year[0].start, quarters: year }] : [];
  });
  const formOf = (index: number) => (index % 4 === 3 ? '10-K' : '10-Q');
  // The accession number joins the padded CIK, the year of filing and the day number of the
  // filing: 700137 filed on 3 May 2021 gives 0000700137-21-18750.
  const fact = (
    { start, end, filed }: Omit<Quarter, 'revenue' | 'netIncome' | 'operatingIncome'>,
    val: number,
    form: string,
  ) => ({
    start: dateText(start),
    end: dateText(end),
    val,
    accn: `${String(cik).padStart(10, '0')}-${dateText(filed).slice(2, 4)}-${String(filed / calendarDay).slice(-6)}`,
    form,
    filed: dateText(filed),
  });
  // Amounts over a period: quarters first, then years. A fourth quarter and its year share end,
  // form and filing date, so only `start` tells them apart. A year adds up the figures of its
  // quarters, which for earnings per share means a sum of rounded values.
  const flow = (figure: (quarter: Quarter) => number, unit = 'USD') => ({
    units: {
      [unit]: [
        ...quarters.map((quarter, index) => fact(quarter, figure(quarter), formOf(index))),
        ...years.map(year =>
          fact(
            year,
            year.quarters.reduce((sum, one) => sum + figure(one), 0),
            '10-K',
          ),
        ),
      ],
    },
  });
  // Amounts at a moment have no period, so `start` is taken out.
  const balance = (figure: (quarter: Quarter) => number, unit = 'USD') => ({
    units: {
      [unit]: quarters.map((quarter, index) => {
        const { start, ...held } = fact(quarter, figure(quarter), formOf(index));
        return held;
      }),
    },
  });
  return {
    cik,
    entityName: company.name,
    facts: {
      dei: { EntityCommonStockSharesOutstanding: balance(() => shares, 'shares') },
      'us-gaap': {
        Revenues: flow(({ revenue }) => revenue),
        NetIncomeLoss: flow(({ netIncome }) => netIncome),
        OperatingIncomeLoss: flow(({ operatingIncome }) => operatingIncome),
        EarningsPerShareDiluted: flow(
          ({ netIncome }) => Math.round((netIncome / shares) * 100) / 100,
          'USD/shares',
        ),
        Assets: balance(({ revenue }) => revenue * 9),
        StockholdersEquity: balance(({ revenue }) => revenue * 4),
      },
    },
  };
}
