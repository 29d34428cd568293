import { titleKey } from '../../../shell/values/title-key';
import type { VoicePart } from '../../arguments/types';
import type { AnnouncedEvent, PublishedNews, PublishedRelease } from '../types';

/** How long a publication is worth saying. */
export const newsLife = 120_000;
const importantStars = 4;
const headlineLength = 200;

const majorRelease =
  /(?<!\p{L})(?:(?:ppi|producer prices?)(?: index)?|prix à la production|nfp|non[ -]?farm|fomc|fed rate|cpi|pce)(?!\p{L})/iu;
/** Markets that the journal follows by itself; their headlines come all the time. */
const mutedTopic = /(?<!\p{L})(?:vix|dxy|dollar index|indice du dollar|corr[ée]lations?)(?!\p{L})/iu;

/** A publication to be said while it is new. */
export interface NewsCall extends VoicePart {
  id: string;
  time: number;
  priority: number;
  text: string;
}

/** Whether a publication is still new at a time. */
export function currentRealtimeNews({ time }: Pick<NewsCall, 'time'>, now: number): boolean {
  return now >= time && now - time < newsLife;
}

/** Whether a publication of the calendar is worth interrupting for. */
export function importantLivePublication(event: AnnouncedEvent): boolean {
  const { title, dateOnly, allDay, cancelled, stars = 0 } = event;
  return !dateOnly && !allDay && !cancelled && (majorRelease.test(title) || stars >= importantStars);
}

function cutHeadline(title: string): string {
  if (title.length <= headlineLength) return title;
  return `${title.slice(0, headlineLength).replace(/\s+\S*$/, '')}…`;
}

function releaseText({ currency, title, actual, forecast, unit }: PublishedRelease): string | undefined {
  if (!actual) return undefined;
  const name = unit?.trim();
  const withUnit = (value: string) => (name && !value.includes(name) ? `${value} ${name}` : value);
  const expected = forecast ? `, consensus ${withUnit(forecast)}` : '';
  return `Publication économique. ${currency ? `${currency}, ` : ''}${title}. Résultat ${withUnit(actual)}${expected}.`;
}

/** What the voice says of a publication; nothing for a muted topic or a release without a result. */
export function newsCall(row: PublishedNews): NewsCall | undefined {
  const { time, stars: priority, source } = row;
  const call = (id: string, text: string, title = 'Nouvelle importante'): NewsCall => ({
    id,
    time,
    priority,
    text,
    audioSection: 'news',
    visual: { title, summary: [text, source] },
  });
  if (row.kind === 'macro') {
    const text = releaseText(row);
    return text ? call(`macro:${row.identity}`, text, 'Publication économique') : undefined;
  }
  if (row.kind === 'earnings') {
    const { symbol, actual, consensus } = row;
    const text = `Résultats publiés. ${symbol}. Bénéfice par action ${actual}, consensus ${consensus}.`;
    return call(`earnings:${symbol}:${time}`, text);
  }
  if (mutedTopic.test(row.title)) return undefined;
  const title = cutHeadline(row.title.trim());
  const text = `Nouvelle importante. ${title}${/[.!?…]$/.test(title) ? '' : '.'}`;
  return {
    ...call(`headline:${titleKey(row.title)}`, text),
    ...(row.translate && { speechHeadlines: [{ title, ...row.translate }] }),
  };
}
