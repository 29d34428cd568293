import type { NewsArticle } from '../types';
import type { EconomicEvent } from './economic-news';

/** 09:00 in New York on a Friday. */
export const now = Date.parse('2026-03-06T14:00:00Z');

/** So many minutes before `now`. */
export const ago = (minutes: number): number => now - minutes * 60_000;

/** A headline of a public feed. */
export const story = (
  headline: string,
  minutesAgo: number,
  more: Partial<NewsArticle> = {},
): NewsArticle => ({
  id: headline,
  headline,
  provider: 'Wire',
  public: true,
  time: ago(minutesAgo),
  ...more,
});

/** Consumer prices that rose more than expected. */
export const hotPrices = (minutesAgo: number, more: Partial<EconomicEvent> = {}): EconomicEvent => ({
  title: 'CPI m/m',
  currency: 'USD',
  impact: 'High',
  kind: 'High',
  category: '2',
  source: 'Calendrier',
  time: ago(minutesAgo),
  forecast: '0.3%',
  actual: '0.6%',
  ...more,
});
