import { calendarDay, hour, minute, sessionClock } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import type { NewsArticle } from '../types';

type Dated = Pick<NewsArticle, 'time' | 'timePrecision' | 'articleDate'>;
type Ordered = Dated & Pick<NewsArticle, 'headline'>;

const french = new Intl.Collator('fr');
const relative = new Intl.RelativeTimeFormat('fr-CA', { style: 'short', numeric: 'always' });
const ageUnits = [
  ['day', calendarDay],
  ['hour', hour],
  ['minute', minute],
  ['second', 1000],
] as const;

const isTimed = ({ time, timePrecision }: Dated) => timePrecision !== 'day' && Number.isFinite(time);

/** The New York date YYYY-MM-DD on which an article was published, where that is known. */
export function publicationDay(article: Dated): string | undefined {
  if (isTimed(article)) return sessionClock(article.time!).date;
  const { timePrecision, articleDate = '' } = article;
  return timePrecision === 'day' && calendarDate(articleDate) !== undefined ? articleDate : undefined;
}

function compareTimes(a: Dated, b: Dated): number {
  if (isTimed(a) && isTimed(b)) return b.time! - a.time!;
  const dayA = publicationDay(a) ?? '';
  const dayB = publicationDay(b) ?? '';
  if (dayA !== dayB) return dayA > dayB ? -1 : 1;
  return Number(isTimed(b)) - Number(isTimed(a));
}

/** The order of news everywhere: the latest first, and within a day those whose time is known before the others. */
export function compareNewsPublication(a: Ordered, b: Ordered): number {
  return compareTimes(a, b) || french.compare(a.headline, b.headline);
}

/** How long ago a time was, in French. */
export function publishedAge(now: number, time: number): string {
  const age = now - time;
  if (!(age >= 5000)) return 'à l’instant';
  const [unit, length] = ageUnits.find(([, length]) => age >= length)!;
  return relative.format(-Math.floor(age / length), unit);
}

/** Whether Finviz delivered an item. */
export function isFinvizNews({ provider, sourceKind }: { provider?: string; sourceKind?: string }): boolean {
  return provider === 'Finviz' || sourceKind === 'finviz-news';
}
