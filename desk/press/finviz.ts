import { calendarDay } from '../../src/market-time/time/clock';
import { storyLink } from './feeds';
import { type Press, standing } from './press';

/** A story as Finviz lists it, under the name of whoever published it. */
export interface Headline {
  at: number;
  title: string;
  publisher: string;
  link: string;
  symbol?: string;
}

const publishers = ['Harbor Wire', 'Market Ledger', 'Tidewater Journal', 'The Closing Bell'];
const mostRows = 90;

/** What Finviz lists of the press, the newest first: the last day of all stories, or the last week of one company. */
export function headlinesOf(press: Press, now: number, symbol?: string): Headline[] {
  return standing(press.carried('finviz', now - (symbol ? 7 : 1) * calendarDay, now, symbol))
    .slice(0, mostRows)
    .map(report => ({
      at: report.at,
      title: report.title,
      publisher: publishers[Number(report.id) % publishers.length],
      link: storyLink('news.example', report),
      symbol: report.symbol,
    }));
}
