/*
 * Puts the state of the Finviz news feeds into words for the trader. One function tells how many
 * followed companies have been read, and its text is handed to the other, which joins it to the
 * label, age and headline count of both feeds. Both take the current time as an argument and keep
 * no state.
 */
import { quoteDateTime } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import type { FinvizFeedState } from '../feed';
import { type FinvizReading, finvizNewsRefreshInterval } from '../feeds';

/** How the news of the companies stand. */
export interface CompanyNewsStatus {
  state: FinvizFeedState;
  text: string;
}

/** The Finviz entry among the news sources. */
export interface NewsSourceStatus {
  name: 'Finviz';
  label: string;
  state: 'verified' | 'limited' | 'missing';
  message: string;
}

const notes: Partial<Record<FinvizFeedState, string>> = {
  quota: ' · limite Finviz',
  rights: ' · accès refusé',
  unavailable: ' · collecte partielle',
};

/** Says how many of the followed companies have been read; nothing when none is followed. */
export function companyNewsStatus(
  symbols: readonly string[],
  { state, snapshot }: FinvizReading<'companyNews'>,
  publicPages: boolean,
  now: number,
): CompanyNewsStatus | undefined {
  if (!symbols.length) return undefined;
  if (!publicPages) return { state: 'permission', text: 'Nouvelles par société · accès public à autoriser' };
  const read = symbols.filter(symbol => snapshot?.checked[symbol]).length;
  const { fetchedAt = 0, retryAfter = 0 } = snapshot ?? {};
  // The wait is in seconds and the clock in milliseconds: fetched at 1,000,000 with a wait of 60,
  // the limit holds until 1,060,000. Without a snapshot the sum is 0, so there is no limit.
  const isLimited = fetchedAt + retryAfter * 1000 > now;
  // A running wait outranks the state of the feed. Collection in progress is told last, when the
  // state has no note and some symbols are still unread.
  const note = isLimited
    ? notes.quota
    : (notes[state] ?? (read < symbols.length ? ' · collecte en cours' : ''));
  return { state, text: `Sociétés · ${read}/${symbols.length} symboles Finviz${note}` };
}

/**
 * States without a label here fall back on whether anything was ever fetched.
 */
const labels: Partial<Record<FinvizFeedState, string>> = {
  loading: 'Actualisation',
  quota: 'Limite de requêtes · reprise automatique',
  permission: 'Accès à autoriser',
  rights: 'Accès refusé',
  unavailable: 'Flux temporairement indisponible',
};

/** Says how the Finviz news stand, from both feeds and the number of their headlines together. */
export function readFinvizNewsStatus(
  market: FinvizReading<'news'>,
  companies: FinvizReading<'companyNews'>,
  headlines: number,
  companyStatus: CompanyNewsStatus | undefined,
  now: number,
): NewsSourceStatus {
  const live = [market, companies].find(({ state, snapshot }) => {
    // NaN fails both comparisons below, so a feed without a snapshot doesn't count as live.
    const age = now - (snapshot?.fetchedAt ?? Number.NaN);
    // The market feed is tried first, so its origin gives the label when both are live.
    return (state === 'available' || state === 'loading') && age >= 0 && age <= 2 * finvizNewsRefreshInterval;
  })?.snapshot;
  const fetchedAt = Math.max(market.snapshot?.fetchedAt ?? 0, companies.snapshot?.fetchedAt ?? 0);
  const isMissing = ['permission', 'rights', 'idle'].includes(market.state);
  const label = live
    ? { elite: 'Flux Elite', public: 'Flux public' }[live.via]
    : (labels[market.state] ?? (fetchedAt ? 'Cache' : 'À charger'));
  // A time of 0 and a missing company text are both falsy and are filtered out of the message.
  const parts = [
    fetchedAt && `${quoteDateTime(fetchedAt)} NY · ${counted(headlines, 'manchette')}`,
    companyStatus?.text,
  ];
  return {
    name: 'Finviz',
    label,
    state: live ? 'verified' : isMissing ? 'missing' : 'limited',
    message: parts.filter(Boolean).join(' · '),
  };
}
