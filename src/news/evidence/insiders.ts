/*
 * Turns the declared trades of company insiders into bias evidence and into news items for
 * display. Both outputs accept a trade by the same test of recency, but the evidence asks more of
 * it and nets the trades by company. Time counts from the first collection of a declaration, since
 * the hour of its publication isn't known. `withinInsiderLimit` is exported because pieces
 * gathered elsewhere must keep to the same total.
 */
import type { BiasEvidence } from '../../journal/adjustments/types';
import { calendarDay } from '../../market-time/time/clock';
import { newsWeightOf } from '../nasdaq-scope';
import type { IndexWeights, InsiderTransaction, NewsArticle } from '../types';

/** How long a declaration counts after it was first collected. */
export const insiderLife = 7 * calendarDay;

const leastValue = 10_000;
/** Insiders sell for many reasons, and buy for one. */
const saleShare = 0.25;
const mostPoints = 2;

function isRecentTrade({ direction, firstSeen, transactionDate }: InsiderTransaction, now: number): boolean {
  const isNew = firstSeen <= now && now - firstSeen <= insiderLife;
  // Two ages count: seven days since collection and thirty since the trade. A date that can't be
  // parsed gives NaN, which fails the comparison and drops the row.
  return direction !== 0 && isNew && now - Date.parse(transactionDate) <= 30 * calendarDay;
}

function companyContext(
  symbol: string,
  rows: InsiderTransaction[],
  now: number,
  weight: number,
): BiasEvidence {
  // Purchases of 100,000 and sales of 200,000 net to 100,000 - 50,000 = 50,000, which is still
  // bullish.
  const amount = rows.reduce(
    (sum, { direction, value }) => sum + value! * (direction > 0 ? 1 : -saleShare),
    0,
  );
  // The newest declaration dates the whole piece, so a fresh row also renews the older ones netted
  // with it.
  const time = Math.max(...rows.map(({ firstSeen }) => firstSeen));
  const direction = Math.sign(amount);
  // The size grows with the logarithm of the amount: a net 10,000 gives about 0.15, 90,000 gives
  // 0.5, and 990,000 or more gives 1.
  const size = Math.min(1, Math.log10(1 + Math.abs(amount) / leastValue) / 2);
  // The points halve for every seven days since `time`. The company's share stops growing at a
  // weight of 7.5, where it reaches 0.75.
  return {
    key: `insider:${symbol}`,
    title: `${symbol} · initiés : ${rows.length} opération(s) P/S récente(s), contexte ${direction > 0 ? 'haussier' : 'baissier'}`,
    points: direction * Math.min(0.75, weight / 10) * size * 2 ** ((time - now) / insiderLife),
    direction,
    time,
    category: 'headlines',
    source: 'Alpha Vantage · déclarations d’initiés',
    timeLabel: 'Première collecte, publication non horodatée',
    contextOnly: true,
  };
}

/** Scales pieces of insider context so that together they move two points at most. */
export function withinInsiderLimit(pieces: BiasEvidence[]): BiasEvidence[] {
  const gross = pieces.reduce((sum, { points }) => sum + Math.abs(points!), 0);
  if (gross <= mostPoints) return pieces;
  // Every piece shrinks by the same factor, which keeps signs and proportions: 3 and -1 have a
  // gross of 4 and become 1.5 and -0.5.
  return pieces.map(piece => ({ ...piece, points: (piece.points! * mostPoints) / gross }));
}

/** What the recent purchases and sales of each company's insiders add to the bias. */
export function insiderEvidence(
  rows: readonly InsiderTransaction[],
  now: number,
  weights?: IndexWeights,
): BiasEvidence[] {
  // A row without a value fails the comparison with `leastValue`, so the sum in `companyContext`
  // can rely on a number. `isRecentTrade` lets a future transaction date through, hence the last
  // condition.
  const counted = rows.filter(
    row =>
      row.common &&
      row.value! >= leastValue &&
      isRecentTrade(row, now) &&
      Date.parse(row.transactionDate) <= now,
  );
  const pieces = [...new Set(counted.map(({ symbol }) => symbol))].map(symbol => {
    const own = counted.filter(row => row.symbol === symbol);
    return companyContext(symbol, own, now, newsWeightOf(symbol, weights));
  });
  // A company whose trades cancel out has zero points and is dropped, such as 10,000 bought
  // against 40,000 sold.
  return withinInsiderLimit(pieces.filter(({ points }) => points));
}

/**
 * Keeps one marker for each row object, so repeated calls return the same article. The weak keys
 * let a marker go once its row is no longer held.
 */
const markers = new WeakMap<InsiderTransaction, NewsArticle>();

function markerOf(row: InsiderTransaction): NewsArticle {
  const { symbol, transactionDate, publicationDate = 'date non fournie', shares, value } = row;
  const amount = Number.isFinite(value) ? ` · montant calculé ${value!.toFixed(2)} USD` : '';
  const marker: NewsArticle = markers.get(row) ?? {
    id: `insider:${row.id}`,
    provider: 'Alpha Vantage',
    symbol,
    symbols: [symbol],
    time: row.firstSeen,
    timeBasis: 'first-seen',
    importance: Math.min(65, 35 + 3 * newsWeightOf(symbol)),
    tone: 'neutral',
    headline: `${symbol} · ${row.label} · ${row.executive}`,
    summary: `Transaction : ${transactionDate}. Publication : ${publicationDate} ; heure non fournie. Repère placé à la première collecte, pas à l’exécution. ${shares} titres${amount}. ${row.summary}`,
    link: row.link,
  };
  markers.set(row, marker);
  return marker;
}

/** The hundred largest recent purchases and sales as news items, at the time of their first collection. */
export function insiderMarkers(rows: readonly InsiderTransaction[], now: number): NewsArticle[] {
  // The filter makes a new array, so the sort leaves the caller's rows in their order. A row
  // without a value ranks as zero.
  return rows
    .filter(row => isRecentTrade(row, now))
    .sort((a, b) => (b.value ?? 0) - (a.value ?? 0))
    .slice(0, 100)
    .map(markerOf);
}
