/** What the page writes where a value is missing. */
export const missing = '—';

type Value = number | null | undefined;

/** Numbers whose text is kept by each format. */
const writtenLimit = 5000;

/** Makes a number format of the French pages. */
export function decimal(options: Intl.NumberFormatOptions): (value: Value) => string {
  let format: Intl.NumberFormat | undefined;
  const written = new Map<number, string>();
  return value => {
    if (!Number.isFinite(value)) return missing;
    // The tables write the same prices many times a second.
    let text = written.get(value!);
    if (text === undefined) {
      if (written.size >= writtenLimit) written.clear();
      // Made when it is first needed: all formats together would hold up the opening page.
      format ??= new Intl.NumberFormat('fr-CA', options);
      text = format.format(value! + 0);
      written.set(value!, text);
    }
    return text;
  };
}

/** Makes a date format on New York time. */
export function moment(options: Intl.DateTimeFormatOptions, locale = 'fr-CA'): (time: Value) => string {
  let format: Intl.DateTimeFormat | undefined;
  // Every frame names the same few times again, and formatting one costs more than drawing it.
  const texts = new Map<number, string>();
  return time => {
    if (!Number.isFinite(time)) return missing;
    let text = texts.get(time!);
    if (text !== undefined) return text;
    format ??= new Intl.DateTimeFormat(locale, {
      timeZone: 'America/New_York',
      ...(options.hour && { hourCycle: 'h23' as const }),
      ...options,
    });
    // French counts the days of a month, but for the first.
    text = format.format(time!).replace(/(?<!\d)1(?=\s\p{L}{3})/u, '1er');
    if (texts.size >= 300) texts.clear();
    texts.set(time!, text);
    return text;
  };
}

const clock = { hour: '2-digit', minute: '2-digit', second: '2-digit' } as const;
const numericDate = { year: 'numeric', month: '2-digit', day: '2-digit' } as const;

let price: (value: Value) => string;
let signedPrice: (value: Value) => string;

/** Makes all prices follow the decimals of the shown contract's tick. */
export function setPricePrecision(tickSize = 0.25): void {
  const [coefficient, exponent = '0'] = String(tickSize).split('e');
  const decimals = (coefficient.split('.')[1]?.length ?? 0) - Number(exponent);
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: Math.min(12, Math.max(2, decimals)) };
  price = decimal({ ...digits, signDisplay: 'negative' });
  signedPrice = decimal({ ...digits, signDisplay: 'exceptZero' });
}
setPricePrecision();

/** A price, a distance in points or a statistic, with the decimals of the shown contract. */
export function number(value: Value): string {
  return price(value);
}

/** Like `number`, with a sign except for zero. */
export function sign(value: Value): string {
  return signedPrice(value);
}

/** A value in per cent, with a sign when asked. */
export function pct(value: Value, signed = false): string {
  return Number.isFinite(value) ? `${signed ? sign(value) : number(value)} %` : missing;
}

/** A multiple of the usual value: 1,82×. */
export function ratio(value: Value): string {
  return Number.isFinite(value) ? `${number(value)}×` : missing;
}

/** A count or a volume. */
export const whole = decimal({ maximumFractionDigits: 0 });

/** A traded volume, which some feeds give in fractions. */
export const tradedVolume = decimal({ maximumFractionDigits: 2 });

/** The per cents of a Fibonacci level: 23,6 or 50. */
export const fibLabel = decimal({ maximumFractionDigits: 1 });

/** The slope of an average, always with its sign. */
export const smallSlope = decimal({ maximumFractionDigits: 4, signDisplay: 'always' });

/** An amount of profit or loss in US dollars, with the currency code and a sign except for zero. */
export const pnlUSD = decimal({
  style: 'currency',
  currency: 'USD',
  currencyDisplay: 'code',
  signDisplay: 'exceptZero',
});

/** A balance, a limit or a margin in US dollars. */
export const replayBalanceUSD = decimal({ style: 'currency', currency: 'USD' });

/** Signed points with exactly two decimals, whatever the contract. */
export const replaySignedNumber = decimal({
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  signDisplay: 'exceptZero',
});

/** Day, short month and clock in New York, in words. */
export const timeFormat = moment({ month: 'short', day: 'numeric', ...clock });

/** Numeric date and clock in New York. */
export const quoteDateTime = moment({ ...numericDate, ...clock });

/** Clock in New York to the millisecond: 09:30:00.250. */
export const extremeClock = moment({ ...clock, fractionalSecondDigits: 3 }, 'en-GB');

/** Clock in New York to the second: 09:30:00. */
export const preciseClock = moment(clock, 'en-GB');

/** Clock in New York to the minute: 09:30. */
export const minuteClock = moment({ hour: '2-digit', minute: '2-digit' }, 'en-GB');

/** Clock in New York, in words. */
export const newsClock = moment(clock);

/** Day, short month, hours and minutes in New York. */
export const tradeDayClock = moment({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });

/** Day and short month in New York. */
export const replaySessionDate = moment({ month: 'short', day: 'numeric' });

/** Numeric date in New York: 2025-03-14. */
export const alertDate = moment(numericDate);

/** Numeric date of a trading date, which is held as a UTC midnight. */
export const sessionDate = moment({ ...numericDate, timeZone: 'UTC' });

/** Full date in New York: 14 mars 2025. */
export const variationDate = moment({ year: 'numeric', month: 'long', day: 'numeric' });

const monthAndYear = moment({ month: 'long', year: 'numeric', timeZone: 'UTC' });

/** The name of a month that is held as YYYY-MM: mars 2025. */
export const monthName = (month: string): string => monthAndYear(Date.parse(`${month}-01`));

/** Date and clock in New York, in words, for the reach of a long history. */
export const coverageTime = moment({ dateStyle: 'medium', timeStyle: 'short' });
