/*
 * Makes a calendar of economic publications out of a fixed table of series. For a range of times,
 * the periods of a series are listed, each is turned into a publication time, those outside the
 * range are dropped, and the rest get their figures. The figures come from random streams keyed by
 * series and period, so a publication shows the same numbers whatever range was asked for. Nothing
 * is kept between calls.
 */
import { calendarDay, dateText, inNewYork } from '../../src/market-time/time/clock';
import { Random } from '../random';

/** A figure that is published again and again. */
export interface Series {
  currency: string;
  /** Its name in the data service. */
  indicator: string;
  title: string;
  unit: string;
  impact: 'High' | 'Medium' | 'Low';
  /**
   * Sets the step between periods, and so which first day the function below is given.
   */
  rhythm: 'weekly' | 'monthly' | 'quarterly' | 'daily';
  /** The day of publication in the week, month, quarter or day that begins on a date value. */
  day(first: number): number;
  /** Minute of the New York day. */
  minute: number;
  /**
   * Actual figures scatter around this value.
   */
  level: number;
  /**
   * Scales the scatter of the figures and of the consensus; 0 makes a series constant, as the
   * policy rate is.
   */
  spread: number;
  decimals: number;
}

/** One publication of a series. */
export interface Release {
  series: Series;
  time: number;
  /** The first day of what is measured. */
  period: string;
  actual: number;
  /**
   * Equals the actual figure of the release before, because both are measured from the same
   * period.
   */
  previous: number;
  consensus: number;
}

const friday = 5;
/**
 * Counted in UTC, from 0 for Sunday to 6 for Saturday, so a remainder of 0 by 6 means a weekend.
 */
const weekday = (date: number) => new Date(date).getUTCDay();

/** The nth day of this name in a month. */
const nth = (name: number, count: number) => (first: number) =>
  first + (((name - weekday(first) + 7) % 7) + 7 * (count - 1)) * calendarDay;

/** The first working day from a day of the month on. */
const from = (day: number) => (first: number) => {
  // Days of the month count from 1, hence the minus one. If the 12th is a Saturday, the loop moves
  // on to Monday the 14th; near the end of a month it can run into the next one.
  let date = first + (day - 1) * calendarDay;
  while (weekday(date) % 6 === 0) date += calendarDay;
  return date;
};

/**
 * Builds a table row from short notation: "USD:ppi" splits into currency and indicator, and "8:30"
 * becomes minute 510. The extra fields are spread last, so they win over the usual unit, impact,
 * rhythm and decimals.
 */
function series(
  name: string,
  title: string,
  day: Series['day'],
  clock: string,
  [level, spread]: [number, number],
  more: Partial<Series> = {},
): Series {
  const [currency, indicator] = name.split(':');
  const [hours, minutes] = clock.split(':').map(Number);
  const impact = currency === 'USD' ? 'High' : 'Medium';
  const usual = { unit: '%', impact, rhythm: 'monthly', decimals: 1 } as const;
  return { ...usual, currency, indicator, title, day, minute: hours * 60 + minutes, level, spread, ...more };
}

const thousands = { unit: 'Thousand persons', decimals: 0 };
const overMonth = { unit: '% MoM' };
const overYear = { unit: '% YoY' };

/** What the simulated world publishes. */
export const publishedSeries: readonly Series[] = [
  series(
    'USD:non_farm_payrolls_change',
    'Non-Farm Payrolls Change',
    nth(friday, 1),
    '8:30',
    [152, 60],
    thousands,
  ),
  series('USD:unemployment', 'Unemployment Rate', nth(friday, 1), '8:30', [4.2, 0.12]),
  series(
    'USD:average_hourly_earnings',
    'Average Hourly Earnings m/m',
    nth(friday, 1),
    '8:30',
    [0.3, 0.12],
    overMonth,
  ),
  series('USD:inflation', 'CPI y/y', from(12), '8:30', [2.7, 0.2], overYear),
  series('USD:core_inflation', 'Core CPI y/y', from(12), '8:30', [3, 0.15], overYear),
  series('USD:ppi', 'PPI m/m', from(14), '8:30', [0.2, 0.2], { ...overMonth, impact: 'Medium' }),
  series('USD:retail_sales', 'Retail Sales m/m', from(16), '8:30', [0.3, 0.4], overMonth),
  series('USD:industrial_production', 'Industrial Production m/m', from(17), '9:15', [0.1, 0.4], {
    ...overMonth,
    impact: 'Medium',
  }),
  series('USD:core_pce', 'Core PCE Price Index y/y', from(27), '8:30', [2.8, 0.12], overYear),
  series('USD:gdp', 'GDP q/q', from(29), '8:30', [2.2, 0.9], { unit: '% QoQ SAAR', rhythm: 'quarterly' }),
  series('USD:policy_rate', 'Federal Funds Rate', nth(3, 3), '14:00', [3.75, 0], { decimals: 2 }),
  series('USD:initial_jobless_claims', 'Unemployment Claims', nth(4, 1), '8:30', [226, 9], {
    ...thousands,
    rhythm: 'weekly',
  }),
  series('USD:consumer_confidence', 'Consumer Confidence', nth(2, 4), '10:00', [97, 4], {
    unit: 'Index',
    impact: 'Medium',
  }),
  series('USD:housing_starts', 'Housing Starts', from(18), '8:30', [1.35, 0.05], {
    unit: 'Million units',
    impact: 'Low',
    decimals: 2,
  }),
  series('USD:effr', 'Effective Federal Funds Rate', date => date, '9:00', [3.63, 0.01], {
    impact: 'Low',
    rhythm: 'daily',
    decimals: 2,
  }),
  series('CAD:unemployment', 'Unemployment Rate', nth(friday, 1), '8:30', [6.8, 0.15]),
  series('CAD:inflation', 'CPI y/y', from(17), '8:30', [2.1, 0.2], overYear),
  series('EUR:inflation', 'CPI Flash Estimate y/y', from(2), '5:00', [2.1, 0.15], overYear),
  series('EUR:unemployment', 'Unemployment Rate', from(4), '5:00', [6.3, 0.08], { impact: 'Low' }),
  series('JPY:inflation', 'National CPI y/y', nth(4, 3), '18:30', [2.9, 0.25], overYear),
  series('CNY:inflation', 'CPI y/y', from(9), '20:30', [0.3, 0.3], overYear),
];

/** The firsts of the weeks, months, quarters or days whose publications can lie between two times. */
function periodsBetween({ rhythm }: Series, start: number, end: number): number[] {
  const firsts: number[] = [];
  if (rhythm === 'daily' || rhythm === 'weekly') {
    const step = rhythm === 'daily' ? 1 : 7;
    // This day was a Monday, so steps of seven days from it land on Mondays, before it as well as
    // after.
    const monday = Date.UTC(2018, 0, 1);
    // Starts one step before the period that holds the start. For a weekly series and a start ten
    // days after the anchor, 10 / 7 - 1 floors to 0, the anchor itself. Periods that come too
    // early do no harm, since releasesOf checks the publication times.
    let first = monday + Math.floor((start - monday) / (step * calendarDay) - 1) * step * calendarDay;
    for (; first <= end; first += step * calendarDay)
      if (rhythm === 'weekly' || weekday(first) % 6 !== 0) firsts.push(first);
    return firsts;
  }
  const months = rhythm === 'quarterly' ? 3 : 1;
  const begin = new Date(start);
  // Goes back one period here too, because a publication can slip into the next month: when 27
  // February is a Saturday, a series due from the 27th appears on 1 March. A quarterly series
  // asked from May starts at month 0, January. A negative month, or one above 11, is carried into
  // the neighbouring year by Date.UTC.
  let month = Math.floor(begin.getUTCMonth() / months) * months - months;
  for (let first: number; (first = Date.UTC(begin.getUTCFullYear(), month, 1)) <= end; month += months)
    firsts.push(first);
  return firsts;
}

/**
 * A hash held to 32 bits by the "| 0". It seeds the figures, so changing it, or renaming an
 * indicator, changes the numbers of the series.
 */
const code = (text: string) => [...text].reduce((sum, sign) => (sum * 31 + sign.charCodeAt(0)) | 0, 7);

const round = (value: number, decimals: number) => Number(value.toFixed(decimals));

/**
 * Depends on nothing but the series and the day number of the period, which lets a period be
 * measured again later with the same result. With level 4.2, spread 0.12 and a draw of 1, the
 * figure is 4.2 + 0.084, rounded to 4.3.
 */
function measure({ currency, indicator, level, spread, decimals }: Series, first: number): number {
  const random = new Random(code(currency + indicator), Math.round(first / calendarDay));
  return round(level + spread * random.normal() * 0.7, decimals);
}

/** The first day of the period before the one that begins on a date value. */
function periodBefore({ rhythm }: Series, first: number): number {
  if (rhythm === 'weekly') return first - 7 * calendarDay;
  // Daily periods skip weekends, so Monday looks back three days to Friday.
  if (rhythm === 'daily') return first - (weekday(first) === 1 ? 3 : 1) * calendarDay;
  const day = new Date(first);
  return Date.UTC(day.getUTCFullYear(), day.getUTCMonth() - (rhythm === 'quarterly' ? 3 : 1), 1);
}

/** The publications of a series from a time to another one, by time. */
export function releasesOf(series: Series, start: number, end: number): Release[] {
  const { spread, decimals, minute, currency, indicator } = series;
  return periodsBetween(series, start, end).flatMap(first => {
    const time = inNewYork(series.day(first), minute);
    if (time < start || time > end) return [];
    // What is published in a period measures the one before: the March release tells February,
    // with January as the previous figure.
    const measured = periodBefore(series, first);
    const actual = measure(series, measured);
    const previous = measure(series, periodBefore(series, measured));
    // The swapped name and the additional key give the consensus a stream apart from the one
    // behind the actual figure.
    const random = new Random(code(indicator + currency), Math.round(first / calendarDay), 1);
    // Halfway between both figures plus some noise: 3.0 and 2.8 with spread 0.2 and a draw of 1
    // give 2.96, rounded to 3.0.
    const consensus = round((actual + previous) / 2 + spread * random.normal() * 0.3, decimals);
    return { series, time, period: dateText(measured), actual, previous, consensus };
  });
}

/** All publications from a time to another one, by time. */
export function releasesBetween(start: number, end: number): Release[] {
  // The lists arrive series by series, so they need sorting together. The sort is stable:
  // publications at the same time stay in the order of the table.
  return publishedSeries.flatMap(series => releasesOf(series, start, end)).sort((a, b) => a.time - b.time);
}
