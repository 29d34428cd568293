/*
 * Turns one roster row, with its quote and its fundamentals record, into the text, colour and
 * flags of a map tile. `readTile` takes one of two paths by the type of the choice: a string goes
 * to `priceReading`, an object with metric and scale to `metricReading`. Both return everything
 * except staleness, which `readTile` works out beforehand and adds at the end. It also puts the
 * company's identity in front of the title they built. Nothing is kept between calls, and the
 * current time comes in as `now`.
 */
import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { fundamentalMetric, type MetricDefinition } from '../../providers/fundamentals/metrics';
import { formatFundamental, fundamentalValue } from '../../providers/fundamentals/reading';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { type MetricScale, unknownColor, zeroColor } from '../../providers/fundamentals/scale';
import { sectorTitle } from '../../providers/fundamentals/sector';
import { decimal, missing } from '../../shell/formats';
import { shortTime } from '../formats';
import { type PeriodKey, rollingMinutes } from '../periods';
import { type NasdaqQuote, nasdaqPeriodPerformance, type PeriodReturn } from '../quotes/quote';

/** By what the map is coloured: the change of the price, shown in dollars or in per cent, or a metric. */
export type HeatmapChoice = 'change-usd' | 'change-pct' | { metric: MetricDefinition; scale: MetricScale };

/** What a tile says of its company. */
export interface TileReading {
  value: string;
  available: boolean;
  color: string;
  stale: boolean;
  /** Everything that is known, in one line. */
  title: string;
}

/** How old the figures of a company may be before the map says so, in ms. */
export const staleAfter = 7 * 86_400_000;

/** A number with at most two decimals. */
export const plain = decimal({ maximumFractionDigits: 2 });
/** The same with a sign, except for zero. */
export const signed = decimal({ maximumFractionDigits: 2, signDisplay: 'exceptZero' });

const dollars = decimal({ style: 'currency', currency: 'USD' });
const signedDollars = decimal({ style: 'currency', currency: 'USD', signDisplay: 'exceptZero' });
/**
 * Drops false, undefined and empty parts, so callers can write `condition && text` and never get a
 * doubled separator. If nothing is left, the result is an empty string.
 */
const join = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');

/**
 * The lightness moves by four points for each per cent, up to a cap. A gain of 2 gives 28 % and
 * stops at 34 % from 3.5 on; a loss of 2 gives 33 % and stops at 40 % from 3.75 on.
 */
function changeColor(percent: number | undefined): string {
  // NaN has to leave here: it is neither zero nor above zero, so it would reach the red branch and
  // make an invalid colour.
  if (percent === undefined || !Number.isFinite(percent)) return unknownColor;
  if (percent === 0) return zeroColor;
  return percent > 0
    ? `hsl(153 52% ${20 + Math.min(14, percent * 4)}%)`
    : `hsl(352 61% ${25 + Math.min(15, percent * -4)}%)`;
}

/** When the change of a price was told, and what kind of time that is. */
function describeTime(change: PeriodReturn | undefined, quote: NasdaqQuote, period: PeriodKey): string {
  const end = change?.end ?? quote.time;
  // Without a usable time the source is left out as well.
  if (!Number.isFinite(end)) return '';
  // Compared by identity: the change must be the very object held in `rollingReturns`, so a copy
  // made on the way would lose this label.
  const isRolling = change && rollingMinutes(period) && change === quote.rollingReturns?.[period];
  const isReceived = quote.tradeTime === false && period === 'regular';
  // The first kind that fits wins: historical, then rolling, then received.
  return join([
    change?.source ?? quote.feed,
    `${shortTime(end)} NY`,
    change?.historical
      ? 'Clôture de la dernière bougie utilisée'
      : isRolling
        ? 'Fin de la variation glissante selon les heures de réception'
        : isReceived && 'Cotation reçue',
  ]);
}

function priceReading(
  [, , weight]: NasdaqRow,
  quote: NasdaqQuote = {},
  period: PeriodKey,
  inDollars: boolean,
): Omit<TileReading, 'stale'> {
  const change: PeriodReturn | undefined = nasdaqPeriodPerformance(quote, period);
  const { percent, changeUsd, usdApproximate, referencePrice } = change ?? {};
  const percentText = Number.isFinite(percent) ? `${signed(percent)} %` : '';
  const dollarText = Number.isFinite(changeUsd) ? (usdApproximate ? '≈' : '') + signedDollars(changeUsd) : '';
  // The chosen unit comes first and goes on the tile; the title names both.
  const texts = inDollars ? [dollarText, percentText] : [percentText, dollarText];
  const changes = join(texts);
  // Only the chosen unit counts. With dollars chosen and just the per cent known, the tile shows
  // the missing mark and the unknown colour, though the title still gives the per cent.
  const available = Boolean(texts[0]);
  // The colour follows the per cent even when dollars are shown, so cheap and expensive shares
  // compare fairly. The contribution is weight times change over 100: a weight of 8 and a change
  // of 1.5 give 0.12 points.
  return {
    value: texts[0] || missing,
    available,
    color: changeColor(available ? percent : undefined),
    title: join([
      changes ? `Variation ${changes}` : 'Cotation indisponible pour cet horizon',
      referencePrice! > 0 && `Cours de référence ${dollars(referencePrice)}`,
      percentText && `Contribution estimée ${signed((weight * percent!) / 100)} points de pourcentage`,
      describeTime(change, quote, period),
    ]),
  };
}

/** Where the figures of a company come from, and its main ones. */
function describeRecord(record: FundamentalsRecord, key: string, stale: boolean): string {
  const { source, currency, periodLabel, latestQuarter, periods, fetchedAt } = record;
  const period = periods?.[key];
  // The metric on the tile already opens the title, so it is not repeated among the main figures.
  const others = ['marketCap', 'pe', 'eps'].filter(other => other !== key);
  return join([
    `Source ${source}`,
    currency ? `Devise ${currency}` : 'Devise non fournie',
    periodLabel ??
      (latestQuarter ? `Dernier trimestre déclaré ${latestQuarter}` : 'Période de référence non fournie'),
    period && `Période ${period.start ?? ''} → ${period.end} · dépôt ${period.filed} · ${period.basis}`,
    Number.isFinite(fetchedAt) && `Collecté ${shortTime(fetchedAt)} NY`,
    stale && 'Relevé de plus de 7 jours · actualiser',
    ...others.map(other => {
      const text = formatFundamental(other, fundamentalValue(record, other).value);
      // The `!` holds only while `fundamentalMetric` knows all three keys listed above; an unknown
      // one would throw here.
      return `${fundamentalMetric(other)!.label} ${text}`;
    }),
  ]);
}

function metricReading(
  record: FundamentalsRecord | undefined,
  { metric, scale }: { metric: MetricDefinition; scale: MetricScale },
  stale: boolean,
): Omit<TileReading, 'stale'> {
  const { value, reason } = fundamentalValue(record, metric);
  // A reason that starts with N/S replaces the number by this short mark; the full reason follows
  // in the title.
  const text = reason?.startsWith('N/S') ? 'N/S' : formatFundamental(metric, value);
  return {
    value: text,
    available: value !== undefined,
    color: scale.color(value),
    title: join([`${metric.label} : ${text}`, reason, record && describeRecord(record, metric.key, stale)]),
  };
}

/** Whether the figures of a company are old. */
export function isStale(record: FundamentalsRecord | undefined, now: number): boolean {
  // Exactly seven days is not yet stale, and a company without a record is not stale but simply
  // unavailable.
  return record !== undefined && now - record.fetchedAt > staleAfter;
}

/** Reads what a tile shows of a company. */
export function readTile(
  row: NasdaqRow,
  record: FundamentalsRecord | undefined,
  quote: NasdaqQuote | undefined,
  { choice, period, now }: { choice: HeatmapChoice; period: PeriodKey; now: number },
): TileReading {
  const [symbol, company, weight] = row;
  const isMetric = typeof choice !== 'string';
  // Price tiles are never marked stale, since this age is that of the fundamentals.
  const stale = isMetric && isStale(record, now);
  const reading = isMetric
    ? metricReading(record, choice, stale)
    : priceReading(row, quote, period, choice === 'change-usd');
  const { industry, sectorSource } = record ?? {};
  const title = join([
    `${symbol} · ${company}`,
    sectorTitle(record),
    industry,
    sectorSource && `classification ${sectorSource}`,
    `Poids ${plain(weight)} %`,
    reading.title,
  ]);
  // The title must come after the spread, or the shorter one from `reading` would replace it.
  return { ...reading, stale, title };
}
