/** How much a publication is expected to move the markets. */
export type Impact = 'High' | 'Medium' | 'Low' | 'Non-Economic' | 'Unknown';

/** A published, expected or earlier value as its source writes it. */
export type ReleaseValue = number | string | null;

/** A publication as the calendar feeds, pages and archives deliver it. */
export interface CalendarRow {
  /** ISO 8601 date and time with its zone. */
  date: string;
  /** Currency code such as "USD", or "All". */
  country: string;
  title: string;
  impact: Impact;
  /** The publication has no time of day. */
  allDay?: boolean;
  /** Type code given by the source, under one of three names. */
  category?: string | number | null;
  event_type?: string | number | null;
  eventType?: string | number | null;
  source?: string;
  actual?: ReleaseValue;
  forecast?: ReleaseValue;
  previous?: ReleaseValue;
}

/** What is kept of one month of history. */
export interface MonthEntry {
  /** When the month was read. */
  checkedAt: number;
  rows: CalendarRow[];
}

/** The months of history by their text YYYY-MM. */
export type MonthArchive = ReadonlyMap<string, MonthEntry>;

/**
 * One economic publication, whatever source it comes from. Events of a preferred or supplement source carry the other
 * fields of their source along.
 */
export interface CalendarEvent {
  /** Scheduled moment in ms; missing while only the date is known. */
  time?: number;
  /** New York date YYYY-MM-DD of an event without a time. */
  date?: string;
  title: string;
  currency: string;
  country?: string;
  impact: Impact;
  /** "Speech", else the impact: it chooses the colour. */
  kind: Impact | 'Speech';
  source: string;
  /** "FXMacroData" or "EODHD"; missing on events of other sources. */
  provider?: string;
  allDay?: boolean;
  cancelled?: boolean;
  /** Code of the announcement type. */
  category: string;
  actual?: ReleaseValue;
  forecast?: ReleaseValue;
  previous?: ReleaseValue;
  /** Unit of the values. */
  unit?: string | null;
  /** When the source first knew the event or its value: ms, or a date text. */
  knownAt?: number | string;
  actualKnownAt?: number | string;
  fetchedAt?: number | string;
  timePrecision?: string;
  url?: string;
  link?: string;
  /** The same publication as other providers tell it. */
  alternateSources?: CalendarEvent[];
}

/** An event whose time is known. */
export type TimedEvent = CalendarEvent & { time: number };

/** The window of New York dates that a preferred source is asked for. */
export interface PreferredRequest {
  from: string;
  to: string;
  signal: AbortSignal;
  /** Read again what is still fresh. */
  force: boolean;
  /** No click of the trader stands behind the request: it may not ask for permissions. */
  automatic: true;
  requestPermission: false;
}

/** How a preferred source answers a request. */
export interface PreferredReport {
  failed?: boolean;
  failures?: readonly { kind?: string }[];
  /** French text for the status line. */
  message?: string;
}

/** The calendar's first source: its events replace those of all others. */
export interface PreferredSource {
  /** The events known now; nothing about their shape is trusted. */
  readEvents(): readonly unknown[];
  refresh?(request: PreferredRequest): Promise<PreferredReport | undefined>;
}

/** The calendar's second source; it refreshes itself. */
export interface SupplementSource {
  readEvents(): readonly unknown[];
}
