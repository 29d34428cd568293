/*
 * Answers company-data requests from the simulated press and the company list: pages of news,
 * daily tone and insider trades. Both news answers take their time span from the query through
 * `spanOf` and score titles by the same word lists. Insider trades are drawn from a generator
 * seeded by company and day, not by the moment of the request.
 */
import { calendarDay, dateText, isWeekend, newYorkDate } from '../../src/market-time/time/clock';
import { companies } from '../providers/finviz-companies';
import { Random } from '../random';
import type { ServiceWorld } from '../world';
import { storyLink } from './feeds';
import { standing } from './press';

/**
 * Good words are tested first: a title with both `gains` and `lawsuit` gets 0.8.
 */
const polarityOf = (title: string) =>
  /jump|beats|raises|upgrades|wins|rally|gains|buyback/.test(title)
    ? 0.8
    : /fall|misses|cuts|downgrades|delays|slides|drop|lawsuit/.test(title)
      ? -0.7
      : 0;

function spanOf(query: URLSearchParams, now: number, usualDays: number): [from: number, to: number] {
  // `to` includes its whole day: 2026-03-10 ends at 23:59:59.999 UTC, capped at now. A missing or
  // unreadable date parses to NaN, so the end falls back to now and the start to `usualDays`
  // before the end.
  const to = Math.min(now, Date.parse(query.get('to') ?? '') + calendarDay - 1 || now);
  return [Date.parse(query.get('from') ?? '') || to - usualDays * calendarDay, to];
}

/** A page of EODHD's `news`, of all or of one stock. One story in ten has only its date. */
export function eodhdNews({ press, clock }: ServiceWorld, query: URLSearchParams): object[] {
  const symbol = query.get('s')?.replace(/\.US$/i, '');
  const offset = Number(query.get('offset'));
  // Paging counts what `standing` leaves, and a missing or zero limit means 50. A story loses its
  // time of day only if it isn't major and its id ends in 0.
  return standing(press.carried('eodhd', ...spanOf(query, clock.now(), 2), symbol))
    .slice(offset, offset + (Number(query.get('limit')) || 50))
    .map(report => ({
      date:
        report.major || Number(report.id) % 10
          ? new Date(report.at).toISOString().replace('.000Z', '+00:00')
          : dateText(report.at),
      title: report.title,
      content: report.title,
      link: storyLink('news.example', report),
      symbols: report.symbol ? [`${report.symbol}.US`] : [],
      tags: [report.section],
      sentiment: { polarity: polarityOf(report.title) },
    }));
}

/** EODHD's `sentiments`: the mean tone of each day's stories about each stock asked for. */
export function eodhdSentiments({ press, clock }: ServiceWorld, query: URLSearchParams): object {
  const stories = press.between(...spanOf(query, clock.now(), 7));
  const daysOf = (ticker: string) => {
    const days = new Map<string, number[]>();
    // A ticker matches only with its `.US`. Days arise from stories alone, so no mean is taken of
    // nothing: tones 0.8 and -0.7 give a count of 2 and 0.05.
    for (const { at, title } of stories.filter(({ symbol }) => `${symbol}.US` === ticker))
      days.set(dateText(at), [...(days.get(dateText(at)) ?? []), polarityOf(title)]);
    return [...days].map(([date, tones]) => ({
      date,
      count: tones.length,
      normalized: tones.reduce((sum, tone) => sum + tone) / tones.length,
    }));
  };
  const tickers = (query.get('s') ?? '').toUpperCase().split(',');
  return Object.fromEntries(tickers.map(ticker => [ticker, daysOf(ticker)]));
}

const insiders = [
  ['Marlowe, Edith', 'Chief Executive Officer'],
  ['Tarrant, Osric', 'Chief Financial Officer'],
  ['Vane, Isolde', 'Director'],
];

/** Alpha Vantage's `INSIDER_TRANSACTIONS` of the last three months. */
export function insiderTransactions(symbol: string, now: number): object {
  const company = companies.find(one => one.symbol === symbol);
  // An unknown symbol gives length 0, so the callback that relies on `company!` doesn't run.
  // Otherwise the dates lie 2 to 91 days back.
  const data = Array.from(
    { length: company ? 90 : 0 },
    (_, back) => newYorkDate(now) - (back + 2) * calendarDay,
  ).flatMap(date => {
    const random = new Random(63, company!.place, date / calendarDay);
    if (isWeekend(date) || random.next() > 0.15) return [];
    const [executive, role] = insiders[Math.floor(random.next() * insiders.length)];
    // `S` holds two of the four places: a draw of 0.3 gives index 1, a sale, and 0.6 gives index
    // 2, `P`. Each `next()` advances the same generator, so reordering the draws changes the
    // trades.
    const code = 'SSPA'[Math.floor(random.next() * 4)];
    return {
      transaction_date: dateText(date),
      ticker: symbol,
      executive,
      executive_title: role,
      security_type: code === 'A' ? 'Restricted Stock Units' : 'Common Stock',
      transaction_code: code,
      acquisition_or_disposal: code === 'S' ? 'D' : 'A',
      shares: String(Math.round(500 + 20_000 * random.next())),
      share_price: code === 'A' ? '0' : company!.level.toFixed(2),
    };
  });
  return { data };
}
