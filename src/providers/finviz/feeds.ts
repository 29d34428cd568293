import { nyCashClose } from '../../market-time/time/cash-calendar';
import {
  calendarDay,
  dateText,
  hour,
  inNewYork,
  newYorkDate,
  sessionClock,
} from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { isRecord } from '../../shell/values/records';
import { type FinvizEventSnapshot, loadFinvizCorporateEvents } from './events/load';
import { mergeCorporateEvents } from './events/merge';
import { type FeedSnapshot, type FinvizFeed, type FinvizFeedState, mountFinvizFeed } from './feed';
import { type FinvizEtfSnapshot, loadFinvizMarketIndices } from './market-indices';
import { type CompanyNewsScope, type CompanyNewsSnapshot, createCompanyNewsPlan } from './news/company-news';
import type { FinvizNewsSnapshot } from './news/headline';
import { loadFinvizNews } from './news/load';
import { companyNewsLimits, mergeFinvizNews } from './news/merge';
import { isFinvizAllowed } from './permission';
import { type FinvizQuoteSnapshot, loadFinvizLiveQuotes } from './quotes';

/** What each feed brings. */
export interface FinvizSnapshots {
  /** Earnings, dividends and ratings of the Nasdaq-100. */
  corporate: FinvizEventSnapshot;
  /** News of the market. */
  news: FinvizNewsSnapshot;
  companyNews: CompanyNewsSnapshot;
  /** The funds that stand for the VIX and the dollar index. */
  marketIndices: FinvizEtfSnapshot;
  /** Quotes of the ten heaviest companies. */
  quotes: FinvizQuoteSnapshot;
}

/** The name of a feed. */
export type FinvizFeedName = keyof FinvizSnapshots;

/** How a feed stands and what it last brought. */
export interface FinvizReading<Name extends FinvizFeedName = FinvizFeedName> {
  state: FinvizFeedState;
  snapshot?: FinvizSnapshots[Name];
}

/** What the feeds ask of the panel. */
export interface FinvizFeedsContext {
  storage: StorageArea;
  /** The companies whose quotes are shown. */
  quoteSymbols(): readonly string[];
  /** The companies whose analysts matter most now. */
  eventSymbols(): readonly string[];
  changed(name: FinvizFeedName): void;
}

/** What the feeds may read with. */
export interface FinvizRights {
  access?: string;
  /** The trader lets the public pages be read. */
  publicPages: boolean;
}

/** The feeds of one window; all windows share what they bring. */
export interface FinvizFeeds {
  ready: Promise<unknown>;
  read<Name extends FinvizFeedName>(name: Name): FinvizReading<Name>;
  /** Hands the feeds what they may read with; those named load at once. */
  setRights(rights: FinvizRights, immediate?: readonly FinvizFeedName[]): void;
  setNewsScope(scope: CompanyNewsScope | undefined, weights?: ReadonlyMap<string, number>): void;
  /** The companies whose news are followed. */
  companySymbols(): readonly string[];
  refresh(name: FinvizFeedName): Promise<void>;
  /** The trader didn't allow what a feed reads. */
  refuse(name: FinvizFeedName): void;
  /** Forgets everything in every window. */
  clear(): Promise<unknown>;
  dispose(): void;
}

/** How long the news of the market stay fresh, in ms. */
export const finvizNewsRefreshInterval = 90_000;

const opening = 9 * 60 + 30;

/** The first time from a moment on at which the stock market trades. */
export function nextEtfPoll(time: number): number {
  const today = newYorkDate(time);
  const { minute } = sessionClock(time);
  for (let day = 0; day < 7; day++) {
    const date = today + day * calendarDay;
    const close = nyCashClose(dateText(date), date);
    if (!close) continue;
    if (day || minute < opening) return inNewYork(date, opening);
    if (minute < close) return time;
  }
  return time + calendarDay;
}

/** A stored list that all who read it can rely on. */
const isRecordList = (value: unknown) => Array.isArray(value) && value.every(isRecord);

/** A stored value of a feed whose other parts `fits` looks at. */
function isSnapshot<Snapshot extends FeedSnapshot>(fits: (value: Snapshot) => unknown) {
  return (value: unknown): value is Snapshot => {
    if (!isRecord(value) || value.source !== 'Finviz') return false;
    const time = value.fetchedAt as number;
    return time > 0 && time <= 8.64e15 && Boolean(fits(value as unknown as Snapshot));
  };
}

/** Starts the feeds; they load nothing before they get their rights. */
export function createFinvizFeeds(context: FinvizFeedsContext): FinvizFeeds {
  const { storage, changed } = context;
  const companies = createCompanyNewsPlan();
  let rights: FinvizRights = { publicPages: false };
  const mayReadPages = async () => rights.publicPages && (await isFinvizAllowed('finviz'));
  const mayReadEither = async () =>
    (await mayReadPages()) || (Boolean(rights.access) && (await isFinvizAllowed('finvizElite')));
  const usable = async (access: string | undefined) =>
    (await isFinvizAllowed('finvizElite')) ? access : undefined;

  const states = new Map<FinvizFeedName, FinvizFeedState>();
  function tell(name: FinvizFeedName, state: FinvizFeedState): void {
    states.set(name, state);
    changed(name);
  }
  const told = (name: FinvizFeedName) => ({
    storage,
    onSnapshot: () => changed(name),
    onState: (state: FinvizFeedState) => tell(name, state),
  });

  const feeds: { [Name in FinvizFeedName]: FinvizFeed<FinvizSnapshots[Name]> } = {
    corporate: mountFinvizFeed<FinvizEventSnapshot>({
      ...told('corporate'),
      cacheKey: 'finvizCorporateEventsV1',
      interval: hour,
      validate: isSnapshot(({ events, coverage }) => {
        const covered = coverage?.earnings || coverage?.dividend || coverage?.rating;
        return isRecordList(events) && covered;
      }),
      checkPermission: mayReadEither,
      load: async (access, signal) =>
        loadFinvizCorporateEvents(await usable(access), {
          signal,
          includeCalendar: await mayReadPages(),
          preferredRatingSymbols: context.eventSymbols(),
        }),
      merge: mergeCorporateEvents,
    }),
    news: mountFinvizFeed<FinvizNewsSnapshot>({
      ...told('news'),
      cacheKey: 'finvizNewsSnapshotV1',
      interval: finvizNewsRefreshInterval,
      validate: isSnapshot(({ headlines }) => isRecordList(headlines)),
      checkPermission: mayReadEither,
      load: async (access, signal) =>
        loadFinvizNews(await usable(access), { signal, includePublic: await mayReadPages() }),
      merge: mergeFinvizNews,
    }),
    companyNews: mountFinvizFeed<CompanyNewsSnapshot>({
      ...told('companyNews'),
      cacheKey: 'finvizCompanyNewsSnapshotV1',
      interval: 8000,
      validate: isSnapshot(({ headlines, checked }) => isRecordList(headlines) && isRecord(checked)),
      checkPermission: mayReadPages,
      nextPollAt: time => Math.max(time, companies.nextDue(feeds.companyNews.snapshot()?.checked)),
      load: (_, signal) => companies.load(feeds.companyNews.snapshot()?.checked, signal),
      merge: (previous, received) => ({
        ...mergeFinvizNews(previous, received, companyNewsLimits),
        checked: { ...previous?.checked, ...received.checked },
      }),
    }),
    marketIndices: mountFinvizFeed<FinvizEtfSnapshot>({
      ...told('marketIndices'),
      cacheKey: 'finvizMarketEtfsV1',
      interval: 1000,
      validate: isSnapshot(({ quotes }) => quotes?.VIX || quotes?.DXY),
      nextPollAt: nextEtfPoll,
      load: (access, signal) => loadFinvizMarketIndices(access, { signal }),
    }),
    quotes: mountFinvizFeed<FinvizQuoteSnapshot>({
      ...told('quotes'),
      cacheKey: 'finvizNasdaqQuotesV1',
      interval: 1000,
      validate: isSnapshot(({ quotes }) => isRecordList(quotes) && quotes.length),
      nextPollAt: nextEtfPoll,
      load: (access, signal) => loadFinvizLiveQuotes(access, { symbols: context.quoteSymbols(), signal }),
    }),
  };
  const all = Object.values(feeds);

  function followCompanies(): void {
    const { symbols } = companies;
    feeds.companyNews.setAccess(undefined, {
      enabled: rights.publicPages && symbols.length > 0,
      scope: symbols.join(','),
    });
  }

  return {
    ready: Promise.all(all.map(({ ready }) => ready)),
    read: name => ({ state: states.get(name) ?? 'idle', snapshot: feeds[name].snapshot() }),
    setRights(given, immediate = []) {
      rights = given;
      const { access, publicPages } = given;
      const enabled = Boolean(access) || publicPages;
      const scope = String(publicPages);
      // The trader has just allowed pages that the last reading didn't see.
      const missesPages = publicPages && !feeds.corporate.snapshot()?.publicCalendar;
      const missesNews = publicPages && !access && feeds.news.snapshot()?.via !== 'public';
      const isNow = (name: FinvizFeedName) => immediate.includes(name);
      feeds.corporate.setAccess(access, { enabled, scope, immediate: isNow('corporate') || missesPages });
      feeds.news.setAccess(access, { enabled, scope, immediate: isNow('news') || missesNews });
      feeds.marketIndices.setAccess(access, { immediate: isNow('marketIndices') });
      feeds.quotes.setAccess(access, { immediate: isNow('quotes') });
      followCompanies();
    },
    setNewsScope(scope, weights) {
      if (!companies.setScope(scope, weights)) return;
      followCompanies();
      changed('companyNews');
    },
    companySymbols: () => companies.symbols,
    refresh: name => feeds[name].refreshNow(),
    refuse: name => tell(name, 'permission'),
    clear() {
      companies.reset();
      return Promise.all(all.map(feed => feed.clear()));
    },
    dispose() {
      for (const feed of all) feed.dispose();
    },
  };
}
