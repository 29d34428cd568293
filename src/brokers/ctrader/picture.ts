/*
 * Turns a series and the relay's last answer into the texts and candles of the chart section,
 * without state or drawing. The answer's fields are unchecked, so they are tested before use. The
 * digits are settled first, because the quotes, the annotation and the fallback tick size depend
 * on them.
 */
import { hour } from '../../market-time/time/clock';
import { decimal, timeFormat, whole } from '../../shell/formats';
import type { CTraderCandle, CTraderSeries } from './series';
import { type CTraderSymbol, priceDigits } from './symbols';

/** All that the chart section shows at a moment. */
export interface ChartPicture {
  candles: readonly CTraderCandle[];
  tickSize?: number;
  formatPrice?: (price: number) => string;
  showDates?: boolean;
  quote: string;
  status: string;
  annotation: string;
}

/** The chart section without a chart. */
export const emptyPicture: ChartPicture = { candles: [], quote: '', status: '', annotation: '' };

/** The status until the closed candles have come. */
export const loadingCandles = 'Chargement des bougies…';

/**
 * Index n formats with n decimals; 0 to 10 is the range that `priceDigits` lets through, so a
 * lookup finds a format.
 */
const formats = Array.from({ length: 11 }, (_, digits) =>
  decimal({ minimumFractionDigits: digits, maximumFractionDigits: digits }),
);
const datedUnits = ['M30', 'H1', 'H4', 'D1'];

/**
 * Drops false, empty and non-string parts, which lets callers write conditions as parts.
 */
const joined = (parts: unknown[]) => parts.filter(part => part && typeof part === 'string').join(' · ');

function annotate({ bars, current }: CTraderSeries, price: (value: number) => string): string {
  const candle = current ?? bars.at(-1);
  if (!candle) return '';
  const { o, h, l, c, v, volumePending } = candle;
  return joined([
    current ? 'Bougie en cours' : 'Dernière clôture',
    `O ${price(o)} · H ${price(h)} · B ${price(l)} · C ${price(c)}`,
    volumePending ? 'Estimée à partir du bid · volume en attente' : `${whole(v)} ticks de cotation`,
  ]);
}

/** What a series and the relay's last answer show. */
export function pictureOf(
  series: CTraderSeries,
  reply: Record<string, unknown>,
  { symbol, isLoaded, now }: { symbol: CTraderSymbol; isLoaded: boolean; now: number },
): ChartPicture {
  const { bid, ask, quoteTime = 0, minTick = 0 } = reply as Record<string, number | undefined>;
  const { bars, current, period } = series;
  // With 2 digits and no usable `minTick` the tick size becomes 0.01.
  const digits = priceDigits(reply.digits) ?? symbol.digits ?? 2;
  const price = formats[digits];
  const quotes = joined([
    Number.isFinite(bid) && `Bid ${price(bid)}`,
    Number.isFinite(ask) && `Ask ${price(ask)}`,
  ]);
  // A quote time up to 5 s ahead of `now` is accepted; one further ahead shows neither its time
  // nor the late-quote status.
  const isTimed = quotes && Number.isSafeInteger(quoteTime) && quoteTime > 0 && quoteTime <= now + 5000;
  const candles = current ? [...bars, current] : bars;
  // 420 adjoining M1 candles span just under 7 hours and get no dates; as many M5 candles span
  // nearly 35 and do.
  const span = candles.length && candles.at(-1)!.time - candles[0].time;
  return {
    candles,
    tickSize: Number.isFinite(minTick) && minTick > 0 ? minTick : 10 ** -digits,
    formatPrice: price,
    showDates: datedUnits.includes(period) || span > 12 * hour,
    quote: joined([quotes, isTimed && `${timeFormat(quoteTime)} NY`]),
    status: joined([
      reply.connected === false
        ? 'Connexion au flux en attente'
        : isTimed && now - quoteTime > 20_000 && 'Dernière cotation reçue',
      reply.historyError,
      reply.historyPending === true && loadingCandles,
      bars.length
        ? `${bars.length} bougies clôturées`
        : isLoaded && 'Aucune bougie disponible pour cette période',
    ]),
    annotation: annotate(series, price),
  };
}
