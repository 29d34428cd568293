/*
 * Polls the relay for one symbol and period and hands a picture to `show` after each answer, until
 * the signal aborts. The series, the loaded flag and the time of the next history request live
 * from one poll to the next. A failed poll does not end the loop: it keeps the last candles,
 * empties the quote and shows the error as status.
 */
import { pause } from '../../shell/abortable';
import { messageOf } from '../../shell/net/failures';
import type { CTraderConnection } from './connection';
import { type ChartPicture, emptyPicture, loadingCandles, pictureOf } from './picture';
import { type CTraderSeries, mergeCTraderChart } from './series';
import type { CTraderSymbol } from './symbols';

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
    const history = Date.now() >= nextHistory;
    // Set before the request, so that a failed one also waits 5 seconds before history is asked
    // for again.
    if (history) nextHistory = Date.now() + historyRetry;
    const reply = await chart({ symbol: symbol.symbol, period, history, signal });
    const now = Date.now();
    const before = series;
    series = mergeCTraderChart(before, reply, symbol.symbol, period, now);
    // A new epoch voids the loaded history, so the next poll asks for it unless this reply already
    // brings it.
    if (before && before.epoch !== series.epoch) {
      isLoaded = false;
      nextHistory = 0;
    }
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
    if (!signal.aborted) show(picture);
    await pause(pollPause, signal).catch(() => {});
  }
}
