/*
 * Times the ranking of 4,000 made-up headlines, first with new article objects and then with known
 * ones plus one more, and the market bias drawn from a finished ranking.
 */
import { bench, describe } from 'vitest';
import { marketNewsBias } from '../src/news/evidence/gather';
import { rankIbkrHeadlines } from '../src/news/ranking/rank';
import type { NewsArticle } from '../src/news/types';

const now = Date.parse('2026-03-06T15:00:00Z');
const titles = [
  'Apple beats earnings estimates as phone sales climb in China',
  'Nasdaq futures edge higher ahead of the jobs report',
  'UBS upgrades Nvidia to Buy from Neutral, raises price target to $250',
  'Oil steadies while traders weigh supply talks in Vienna',
  'US CPI rises 0.4% vs 0.3% expected',
];
/**
 * The number makes each headline distinct though five titles repeat: place 7 gives title 2 and a
 * time 210 s before `now`.
 */
const article = (place: number): NewsArticle => ({
  id: `${place}`,
  provider: 'Wire',
  headline: `${titles[place % titles.length]} ${place}`,
  time: now - place * 30_000,
});
/**
 * New objects at each call, so the first ranking can't profit from earlier ones.
 */
const press = () => Array.from({ length: 4000 }, (_, place) => article(place));

describe('4,000 articles', () => {
  const known = press();
  const headlines = rankIbkrHeadlines(known, now);
  bench('first ranking', () => void rankIbkrHeadlines(press(), now));
  bench('ranking after one new article', () => void rankIbkrHeadlines([article(4000), ...known], now));
  bench('bias', () => void marketNewsBias({ headlines }, now));
});
