/*
 * Draws the cTrader chart section and keeps it up to date for the chosen symbol and unit. `follow`
 * starts one run per choice and aborts the one before; the run polls the relay, merges each reply
 * into its series and turns the result into a picture. `show` stores that picture and paints it,
 * and `draw` can repeat it from the stored state when the canvas changes size.
 */
import { drawSessionChart } from '../../chart/quick-views/session-chart';
import { hour } from '../../market-time/time/clock';
import { pause } from '../../shell/abortable';
import { decimal, timeFormat } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { paintText } from '../../shell/paint';
import type { CTraderConnection } from './connection';
import { type CTraderCandle, type CTraderSeries, mergeCTraderChart } from './series';
import { type CTraderSymbol, priceDigits } from './symbols';

/** All that the chart section shows at a moment. */
export interface ChartPicture {
  /**
   * Oldest first, with the candle still in progress at the end if there is one.
   */
  candles: readonly CTraderCandle[];
  tickSize?: number;
  formatPrice?: (price: number) => string;
  showDates?: boolean;
  quote: string;
  status: string;
  annotation: string;
}

/** The chart section without a chart. */
const emptyPicture: ChartPicture = { candles: [], quote: '', status: '', annotation: '' };

/** The status until the closed candles have come. */
const loadingCandles = 'Chargement des bougies…';

/**
 * The index is the number of decimals, from 0 to 10: `formats[3]` writes three.
 */
const formats = Array.from({ length: 11 }, (_, digits) =>
  decimal({ minimumFractionDigits: digits, maximumFractionDigits: digits }),
);
const datedUnits = ['M30', 'H1', 'H4', 'D1'];

/**
 * Drops whatever is not a filled string, so callers can pass `condition && text` and get no stray
 * separator when the condition fails.
 */
const joined = (parts: unknown[]) => parts.filter(part => part && typeof part === 'string').join(' · ');

function annotate({ bars, current }: CTraderSeries, price: (value: number) => string): string {
  // Prefers the running candle to the last closed one; with neither, the annotation stays empty.
  const candle = current ?? bars.at(-1);
  if (!candle) return '';
  const { o, h, l, c, v, volumePending } = candle;
  return joined([
    current ? 'Bougie en cours' : 'Dernière clôture',
    `O ${price(o)} · H ${price(h)} · B ${price(l)} · C ${price(c)}`,
    volumePending ? 'Estimée à partir du bid · volume en attente' : `${counted(v, 'tick')} de cotation`,
  ]);
}

/** What a series and the relay's last answer show. */
function pictureOf(
  series: CTraderSeries,
  reply: Record<string, unknown>,
  { symbol, isLoaded, now }: { symbol: CTraderSymbol; isLoaded: boolean; now: number },
): ChartPicture {
  // The cast checks nothing and the defaults replace only `undefined`, so each number is tested
  // again before use.
  const { bid, ask, quoteTime = 0, minTick = 0 } = reply as Record<string, number | undefined>;
  const { bars, current, period } = series;
  // The reply's digits win over the symbol's, and 2 is the last resort. They also give the tick
  // size when `minTick` is unusable: 2 digits make 0.01.
  const digits = priceDigits(reply.digits) ?? symbol.digits ?? 2;
  const price = formats[digits];
  const quotes = joined([
    Number.isFinite(bid) && `Bid ${price(bid)}`,
    Number.isFinite(ask) && `Ask ${price(ask)}`,
  ]);
  // A quote time may lie up to 5 seconds ahead of this clock; beyond that the prices appear
  // without a time.
  const isTimed = quotes && Number.isSafeInteger(quoteTime) && quoteTime > 0 && quoteTime <= now + 5000;
  const candles = current ? [...bars, current] : bars;
  // An empty list gives 0 here, before the first and last candle are read. A span above 12 hours
  // turns the dates on even for short units.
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
        ? counted(bars.length, 'bougie clôturée')
        : isLoaded && 'Aucune bougie disponible pour cette période',
    ]),
    annotation: annotate(series, price),
  };
}

const pollPause = 1000;
const historyRetry = 5000;
const historyRefresh = 30_000;

/** Follows one symbol at one unit until the signal ends it, one request at a time. */
export async function runChart(
  chart: CTraderConnection['chart'],
  { symbol, period, signal }: { symbol: CTraderSymbol; period: string; signal: AbortSignal },
  show: (picture: ChartPicture) => void,
): Promise<void> {
  let series: CTraderSeries | undefined;
  let isLoaded = false;
  let nextHistory = 0;

  async function poll(): Promise<ChartPicture> {
    // True on the first poll, as `nextHistory` starts at 0; later polls fetch history only when it
    // is due.
    const history = Date.now() >= nextHistory;
    if (history) nextHistory = Date.now() + historyRetry;
    const reply = await chart({ symbol: symbol.symbol, period, history, signal });
    const now = Date.now();
    const before = series;
    series = mergeCTraderChart(before, reply, symbol.symbol, period, now);
    if (before && before.epoch !== series.epoch) {
      isLoaded = false;
      nextHistory = 0;
    }
    // Complete history is renewed after 30 seconds. While it is pending and none has loaded yet,
    // the time goes back to 0, so the next poll, about a second later, asks again instead of
    // waiting 5 seconds.
    if (Array.isArray(reply.bars) && reply.historyReady === true) {
      isLoaded = true;
      nextHistory = now + historyRefresh;
    } else if (history && reply.historyPending && !isLoaded) nextHistory = 0;
    return pictureOf(series, reply, { symbol, isLoaded, now });
  }

  let picture = { ...emptyPicture, status: loadingCandles };
  show(picture);
  while (!signal.aborted) {
    picture = await poll().catch(error => ({
      ...picture,
      quote: '',
      status: messageOf(error, 'Le relais cTrader ne répond pas.'),
    }));
    // The signal may abort during the request; without this check an ended run would paint over
    // its successor.
    if (!signal.aborted) show(picture);
    await pause(pollPause, signal).catch(() => {});
  }
}

/** The chart section of the dialog. Gives back what tells it the symbol to follow, or that there is none. */
export function setupCTraderChart(chart: CTraderConnection['chart']): (symbol?: CTraderSymbol) => void {
  const canvas = $<HTMLCanvasElement>('ctrader-chart')!;
  const unit = $<HTMLSelectElement>('ctrader-chart-frame')!;
  let picture = emptyPicture;
  // Undefined while no symbol is followed.
  let run: { symbol: CTraderSymbol; period: string; end: AbortController } | undefined;

  function draw(): void {
    const { candles, tickSize, showDates, formatPrice } = picture;
    drawSessionChart(canvas, candles, tickSize, { showDates, formatPrice });
  }

  function show(next: ChartPicture): void {
    picture = next;
    for (const line of ['quote', 'status', 'annotation'] as const)
      paintText($(`ctrader-chart-${line}`)!, picture[line]);
    draw();
  }

  function follow(symbol?: CTraderSymbol): void {
    const period = unit.value;
    // Symbols are compared as objects, so an equal symbol in a new object starts a new run.
    // Without a run and without a symbol there is nothing to do.
    if (run?.symbol === symbol && (!run || run.period === period)) return;
    // Ends the old run before the new one begins. `runChart` calls `show` before its first wait,
    // so the old candles vanish at once.
    run?.end.abort();
    run = symbol && { symbol, period, end: new AbortController() };
    if (run) void runChart(chart, { ...run, signal: run.end.signal }, show);
    else show(emptyPicture);
  }

  // Without a run this passes undefined, and `follow` returns at once; the new unit is read when a
  // symbol comes.
  unit.addEventListener('change', () => follow(run?.symbol));
  new ResizeObserver(draw).observe(canvas);
  return follow;
}
