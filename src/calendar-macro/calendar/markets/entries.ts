import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { calendarDate } from '../../../market-time/time/wall-time';
import { missing, pct } from '../../../shell/formats';
import { collectionClocks } from '../collection-clocks';
import { newYorkDay } from '../dates';
import { webAddress } from '../links';
import type { CalendarEvent, ReleaseValue } from '../types';
import { frenchFigures } from '../values';
import type { ConferenceEntry } from './conferences';
import type { CalendarNewsRecord } from './news-archive';

/** The kinds of the agenda with their labels. */
export const entryTypes = {
  economic: 'Indicateur économique',
  conference: 'Conférence / call',
  earnings: 'Annonce de résultats',
  news: 'Nouvelle',
  dividend: 'Dividende',
  corporate: 'Événement d’entreprise',
};

/** A kind of the agenda. */
export type EntryType = keyof typeof entryTypes;

/** One row of the agenda. */
export interface MarketCalendarEntry {
  id: string;
  type: EntryType;
  title: string;
  /** New York date. */
  date: string;
  /** Absent while only the date is known. */
  time?: number;
  dateOnly?: boolean;
  /** 0 to 100. */
  importance: number;
  /** What the importance rests on. */
  importanceBasis?: string;
  details?: string;
  symbol?: string;
  source?: string;
  link?: string;
  tone?: string;
  /** The trader's own conference. */
  manual?: boolean;
  /** When in the day an event without a time is expected. */
  slot?: string;
}

/** A row as its source gives it; it may lack what the agenda needs. */
export type EntryDraft = Partial<Omit<MarketCalendarEntry, 'link' | 'id'>> & { id: string; link?: unknown };

/** What the agenda reads of a company's result. */
export interface EarningsEntry {
  symbol: string;
  name?: string;
  date: string;
  time?: number;
  dateOnly?: boolean;
  slot?: string;
  status?: string;
  forecast?: ReleaseValue;
  consensus?: ReleaseValue;
  previous?: ReleaseValue;
  actual?: ReleaseValue;
  resultSource?: string;
  currency?: string;
  source?: string;
  url?: string;
  link?: string;
}

/** Everything that the agenda is made of. */
export interface AgendaSources {
  economy?: readonly CalendarEvent[];
  earnings?: readonly EarningsEntry[];
  corporate?: readonly EntryDraft[];
  news?: readonly CalendarNewsRecord[];
  conferences?: readonly ConferenceEntry[];
  /** The clock of a replay: what came after it is still to come. */
  replayTime?: number;
}

const weights = new Map(ndxConstituents.map(([symbol, , weight]) => [symbol, weight]));
const impactScores: Record<string, number> = { High: 90, Medium: 60, Low: 30 };
const tones = ['bull', 'bear'];

const text = (value: ReleaseValue | undefined) =>
  value === undefined || value === null || value === '' ? missing : frenchFigures(String(value));

function valuesText({
  actual,
  consensus,
  forecast,
  previous,
}: Pick<EarningsEntry, 'actual' | 'consensus' | 'forecast' | 'previous'>): string {
  return `Résultat : ${text(actual)} · Consensus : ${text(consensus ?? forecast)} · Précédent : ${text(previous)}`;
}

function economicEntry(event: CalendarEvent): EntryDraft {
  const { time, date, title, currency, kind, impact, allDay, source, url, link } = event;
  const isConference =
    kind === 'Speech' ||
    /(?<!\p{L})(press conference|conference call|conférence|discours)(?!\p{L})/iu.test(title);
  return {
    id: `economic:${time ?? date}:${currency}:${title}`,
    type: isConference ? 'conference' : 'economic',
    title,
    time,
    date,
    dateOnly: allDay || time === undefined,
    importance: impactScores[impact] ?? 0,
    importanceBasis: `Impact du fournisseur : ${impact || 'non fourni'}`,
    details: valuesText(event),
    symbol: currency,
    source,
    tone: 'neutral',
    link: url ?? link,
  };
}

function earningsEntry(event: EarningsEntry): EntryDraft {
  const { symbol, name, date, time, dateOnly, slot, status, resultSource, currency, source } = event;
  const weight = weights.get(symbol);
  const facts = [
    status || 'Statut non fourni',
    slot || 'Horaire non fourni',
    valuesText(event),
    ...(resultSource ? [`BPA : ${resultSource}`] : []),
  ].join(' · ');
  return {
    id: `earnings:${date}:${symbol}`,
    type: 'earnings',
    title: `${symbol} · ${name || symbol}`,
    date,
    time: dateOnly ? undefined : time,
    dateOnly,
    slot,
    importance: weight! >= 2 ? 90 : weight! > 0 ? 60 : 30,
    importanceBasis:
      weight === undefined
        ? 'Importance estimée · poids Nasdaq-100 non disponible'
        : `Importance estimée selon le poids Nasdaq-100 : ${pct(weight)}`,
    details: currency ? `${facts} ${currency}` : facts,
    symbol,
    source,
    tone: 'neutral',
    link: event.url ?? event.link,
  };
}

function publicationText({ timePrecision, timeBasis = '' }: CalendarNewsRecord): string {
  if (timePrecision === 'day') return 'Date de publication connue · heure non fournie';
  return collectionClocks.includes(timeBasis)
    ? 'Publication non horodatée · heure de réception'
    : 'Heure de publication fournie par la source';
}

function newsEntry(item: CalendarNewsRecord): EntryDraft {
  const { provider, id, link, headline, time, articleDate, symbols = [], importance, tone = '' } = item;
  const isDay = item.timePrecision === 'day';
  return {
    id: `news:${provider}:${id || link || headline}:${isDay ? articleDate : time}`,
    type: 'news',
    title: headline,
    date: isDay ? articleDate : undefined,
    time: isDay ? undefined : time,
    dateOnly: isDay,
    importance,
    importanceBasis: importance
      ? 'Importance estimée : sujet économique, sociétés et poids dans l’indice'
      : 'Importance non déterminée',
    details: publicationText(item),
    symbol: symbols.join(', '),
    source: item.providerName || provider || 'Flux connecté',
    tone: tones.includes(tone) ? tone : 'neutral',
    link,
  };
}

const conferenceEntry = (conference: ConferenceEntry): EntryDraft => ({
  ...conference,
  type: 'conference',
  manual: true,
  source: 'Conférence ajoutée / importée',
  importanceBasis: 'Importance choisie lors de l’ajout',
  tone: 'neutral',
});

/** A row with all that the agenda needs; undefined for one without a title, a known kind or a date. */
function accept(draft: EntryDraft): MarketCalendarEntry | undefined {
  const { title, type, importance = 0, link } = draft;
  const time = draft.dateOnly || !Number.isFinite(draft.time) ? undefined : draft.time;
  const isDate = draft.date !== undefined && calendarDate(draft.date) !== undefined;
  if (!title || !type || !Object.hasOwn(entryTypes, type)) return undefined;
  // An event of the whole day may still be told by a moment in it.
  const moment = time ?? (Number.isFinite(draft.time) ? draft.time : undefined);
  const date = isDate ? draft.date : moment === undefined ? undefined : newYorkDay(moment);
  if (date === undefined) return undefined;
  return {
    ...draft,
    title,
    type,
    date,
    time,
    dateOnly: time === undefined,
    importance: Math.min(100, Math.max(0, Number.isFinite(importance) ? importance : 0)),
    link: webAddress(link),
  };
}

/** Whether an event lies after the clock of a replay. One that is only known by its day isn't over before that day is. */
function isToCome({ time, date = '' }: { time?: number; date?: string }, replayTime?: number): boolean {
  if (replayTime === undefined) return false;
  return time === undefined ? date >= newYorkDay(replayTime) : time > replayTime;
}

/** The rows of the agenda from all sources; of two with one id the later one counts. */
export function calendarEvents(sources: AgendaSources): MarketCalendarEntry[] {
  const { economy = [], earnings = [], corporate = [], news = [], conferences = [], replayTime } = sources;
  const hidden = { actual: 'À venir', status: 'Prévu', resultSource: undefined };
  const asKnown = <Event extends CalendarEvent | EarningsEntry>(event: Event): Event =>
    isToCome(event, replayTime) ? { ...event, ...hidden } : event;
  const drafts = [
    ...economy.map(event => economicEntry(asKnown(event))),
    ...earnings.map(event => earningsEntry(asKnown(event))),
    ...corporate,
    ...news
      .filter(item => !item.withdrawn && !isToCome({ time: item.time, date: item.articleDate }, replayTime))
      .map(newsEntry),
    ...conferences.map(conferenceEntry),
  ];
  const entries = new Map<string, MarketCalendarEntry>();
  for (const draft of drafts) {
    const entry = accept(draft);
    if (entry) entries.set(entry.id, entry);
  }
  return [...entries.values()];
}

/** The orders of the agenda. */
export type AgendaOrder = 'importance' | 'time' | 'latest';

/** Sorts the agenda: by importance, or by time from either end. On a day, events with a time come first. */
export function sortCalendarEvents(
  entries: readonly MarketCalendarEntry[],
  order: AgendaOrder = 'importance',
): MarketCalendarEntry[] {
  const sign = order === 'latest' ? -1 : 1;
  return entries.toSorted(
    (a, b) =>
      (order === 'importance' ? b.importance - a.importance : 0) ||
      sign * (a.date < b.date ? -1 : Number(a.date > b.date)) ||
      Number(a.dateOnly) - Number(b.dateOnly) ||
      sign * ((a.time ?? 0) - (b.time ?? 0)) ||
      a.title.localeCompare(b.title, 'fr'),
  );
}
