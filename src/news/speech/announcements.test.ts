/*
 * Runs headlines, economic releases and earnings through ranking, `publishedNews` and `newsCall`,
 * and compares the spoken calls with the few that should remain.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { newsCall } from '../../journal/speech/realtime/news';
import { rankIbkrHeadlines } from '../ranking/rank';
import { publishedNews } from './announcements';

const now = Date.parse('2026-03-06T13:31:00Z');
const release = (title: string, more?: Partial<CalendarEvent>): CalendarEvent => ({
  title,
  time: now - 60_000,
  currency: 'USD',
  impact: 'Low',
  kind: 'Low',
  source: 'BLS',
  category: '',
  actual: '0.4%',
  forecast: '0.3%',
  ...more,
});
const article = (headline: string, age = 0) => ({
  id: headline,
  headline,
  provider: 'Wire',
  public: true,
  time: now - age,
});

test('the voice is given each important publication of the last two minutes once', () => {
  // These differ only in capitals, punctuation and five seconds of age, so they must give one
  // call.
  const told = [article('Apple cuts guidance'), article('APPLE CUTS GUIDANCE!', 5000)];
  // Nvidia is exactly 120 seconds old, which is already too old because the age limit is
  // exclusive.
  const untold = [article('Xcel Energy opens a plant'), article('Nvidia raises guidance', 120_000)];
  // Only PPI is told; CPI has no actual figure yet.
  const economy = [
    release('PPI m/m'),
    release('Wholesale Inventories'),
    release('CPI m/m', { actual: null }),
  ];
  // Apple's spoken consensus is 1.95, from `releaseConsensus`, not 1. Nvidia has a current `time`
  // but no release time, so it stays out.
  const earnings = [
    { symbol: 'AAPL', actual: 2.1, consensus: 1, releaseConsensus: 1.95, releaseTime: now - 1000 },
    { symbol: 'NVDA', actual: 1, consensus: 1, time: now, releaseTime: null },
  ];
  const headlines = rankIbkrHeadlines([...told, ...untold], now);
  expect(publishedNews({ headlines, economy, earnings }, now).map(newsCall)).toMatchObject([
    { text: 'Publication économique. USD, PPI m/m. Résultat 0.4%, consensus 0.3%.', priority: 4 },
    { text: 'Nouvelle importante. Apple cuts guidance.', speechHeadlines: [{ public: true }] },
    { text: 'Résultats publiés. AAPL. Bénéfice par action 2.1, consensus 1.95.', priority: 5 },
  ]);
});
