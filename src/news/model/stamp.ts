import { collectionClocks } from '../../calendar-macro/calendar/collection-clocks';
import { moment } from '../../shell/formats';
import type { NewsArticle } from '../types';

/** When an item was published, in words and for machines. */
export interface NewsStamp {
  text: string;
  dateTime?: string;
}

type Stamped = Pick<NewsArticle, 'time' | 'timePrecision' | 'articleDate'> & {
  timeBasis?: string;
  date?: string;
};

const toMinute = moment({ dateStyle: 'short', timeStyle: 'short', hourCycle: 'h23' });
const toSecond = moment({ dateStyle: 'short', timeStyle: 'medium', hourCycle: 'h23' });

/** Whether the time of a row is that of its collection. */
export const hasCollectionClock = ({ timeBasis = '' }: Stamped): boolean =>
  collectionClocks.includes(timeBasis);

/** Says when a row was published, and no more exactly than its source does. */
export function newsReleaseStamp(row: Stamped): NewsStamp {
  if (row.timePrecision === 'day') {
    const date = row.articleDate ?? row.date;
    return { text: `Publication · ${date ?? 'date non fournie'} · heure non fournie`, dateTime: date };
  }
  if (!Number.isFinite(row.time)) return { text: 'Date et heure de publication non fournies' };
  const isRounded = row.timePrecision === 'minute';
  const when = `${(isRounded ? toMinute : toSecond)(row.time)} NY`;
  if (hasCollectionClock(row)) return { text: `Publication non horodatée · réception · ${when}` };
  return {
    text: `Publication · ${when}${isRounded ? ' · précision à la minute' : ''}`,
    dateTime: new Date(row.time!).toISOString(),
  };
}

/** The same stamp, which also says in so many words that a time of publication is missing. */
export function terminalPublicationStamp(row: Stamped): NewsStamp {
  const stamp = newsReleaseStamp(row);
  return hasCollectionClock(row)
    ? { ...stamp, text: `${stamp.text} · heure de publication indisponible` }
    : stamp;
}
