import { journalPercentNumber, journalSignedPercentNumber } from '../../journal/formats';
import { isWeekend, newYorkDate, sessionClock } from '../../market-time/time/clock';
import { decimal } from '../../shell/formats';
import type { NasdaqQuote, NasdaqQuotes, PeriodCandle } from '../quotes/quote';

/** What one of the heaviest companies adds to the index. */
export interface LeaderRow {
  symbol: string;
  /** Its share of the index and its change, in per cent. */
  weight: number;
  change: number;
  /** In points of the index per cent. */
  contribution: number;
}

/** Where the heaviest companies of the Nasdaq-100 pull the index. */
export interface LeadersReading {
  direction: number;
  /** The heaviest first. */
  rows: readonly LeaderRow[];
  text: string;
  speech: string;
}

const opening = 570;
const closing = 960;
const freshness = 5 * 60_000;
const fewestCompanies = 6;
const leastWeight = 0.7;
/** Just below 0.025 points: a sum of shares may miss it by its last digit. */
const leastPull = 0.025 - 1e-12;

const headings = new Map([
  [1, 'tendance haussière'],
  [0, 'tendance neutre'],
  [-1, 'tendance baissière'],
]);
const pullText = decimal({ minimumFractionDigits: 3, maximumFractionDigits: 3, signDisplay: 'exceptZero' });

/** The New York date of the cash session that holds a time; no holiday is known. */
export function cashSession(time: number): string | undefined {
  const { date, minute } = sessionClock(time);
  const isOpen = minute >= opening && minute < closing && !isWeekend(newYorkDate(time));
  return isOpen ? date : undefined;
}

/** The ten heaviest companies of a map of weights. */
export function strongest(weights: ReadonlyMap<string, number>): [symbol: string, weight: number][] {
  return [...weights]
    .filter(([, weight]) => weight > 0 && weight < Infinity)
    .sort(([first, left], [second, right]) => right - left || first.localeCompare(second))
    .slice(0, 10);
}

/** Whether a quote is a trade of this very moment: one that only tells when it came in, or comes late, is none. */
function isLive({ time, delayed, mode = 1, tradeTime }: NasdaqQuote, now: number): boolean {
  return Math.abs(now - time!) <= freshness && !delayed && mode === 1 && tradeTime !== false;
}

/** The change over a candle that ended just now and began in the session. */
function recentChange(candle: PeriodCandle | undefined, now: number, session: string): number | undefined {
  if (!candle) return undefined;
  const { start, end, percent } = candle;
  const isRecent = start <= end && end <= now && now - end <= freshness && cashSession(start) === session;
  return isRecent ? percent : undefined;
}

/** The spans over which the companies are compared; the first one that enough of them know counts. */
const spans: readonly {
  label: string;
  change(quote: NasdaqQuote, now: number, session: string): number | undefined;
}[] = [
  {
    label: '15 min',
    change: ({ candles }, now, session) => recentChange(candles?.['15'], now, session),
  },
  {
    label: 'depuis l’ouverture NY',
    change: ({ candles }, now, session) => recentChange(candles?.day, now, session),
  },
  { label: 'depuis la clôture précédente', change: ({ percent }) => percent },
];

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** Reads where the ten heaviest companies pull the index; nothing outside the session or with too few fresh quotes. */
export function nasdaqTopTenBias(
  weights: ReadonlyMap<string, number>,
  quotes: NasdaqQuotes,
  now: number,
): LeadersReading | undefined {
  const session = cashSession(now);
  if (!session) return undefined;
  const top = strongest(weights);
  const topWeight = sumOf(top.map(([, weight]) => weight));
  for (const { label, change } of spans) {
    const rows = top.flatMap(([symbol, weight]): LeaderRow[] => {
      const quote = quotes.get(symbol);
      const moved = quote && isLive(quote, now) ? change(quote, now, session) : undefined;
      if (moved === undefined || !Number.isFinite(moved)) return [];
      return [{ symbol, weight, change: moved, contribution: (weight * moved) / 100 }];
    });
    const known = sumOf(rows.map(({ weight }) => weight));
    if (rows.length >= fewestCompanies && known >= leastWeight * topWeight - 1e-9)
      return readingOf(rows, label);
  }
  return undefined;
}

function readingOf(rows: readonly LeaderRow[], span: string): LeadersReading {
  const pull = sumOf(rows.map(({ contribution }) => contribution));
  const direction = Math.abs(pull) < leastPull ? 0 : Math.sign(pull);
  const heading = headings.get(direction)!;
  const leaders = rows.toSorted((a, b) => Math.abs(b.contribution) - Math.abs(a.contribution));
  const written = leaders
    .slice(0, 3)
    .map(
      ({ symbol, change, weight }) =>
        `${symbol} ${journalSignedPercentNumber(change)} % (poids ${journalPercentNumber(weight)} %)`,
    );
  const said = leaders
    .slice(0, 2)
    .map(({ symbol, change }) => `${symbol}, ${journalSignedPercentNumber(change)} pour cent`);
  return {
    direction,
    rows,
    text: [
      'Top 10 Nasdaq-100',
      heading,
      span,
      `${pullText(pull)} pt de %`,
      `${rows.length}/10`,
      ...written,
    ].join(' · '),
    speech: `Top dix du Nasdaq-100, ${heading} ${span}, sur ${rows.length} titres. ${said.join('. ')}.`,
  };
}
