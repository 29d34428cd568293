/*
 * Completes the daily chart of a stock with days that the broker's own history lacks. A refresh
 * counts the days at hand, asks Finviz and then EODHD while there are too few, and merges each
 * answer into one record on the market state. That record also steers the next refresh: `pending`
 * keeps a second read from starting, and `retryAt` holds back a repeat of the same request. Where
 * Finviz needs the trader's consent, the record says so, and granting it makes the next refresh
 * read again.
 */
import { historyLimit } from '../../market-time/time/frames';
import { isCancelled, messageOf } from '../../shell/net/failures';
import { closedIbkrChartBars, ibkrDailyCutoff } from '../relays/ibkr-bars';
import { isIbkrEquity } from '../relays/ibkr-equities';
import type { LiveMarketState } from '../types';
import { type ChartHistoryContext, isShownLive, retryAfterSuccess } from './context';
import type { StockChartSeries, StockDailyHistory, StockDayReaders } from './types';

const retryAfterFailure = 60_000;
const dayUnit = { key: '1d' };

/** How many days the chart can show: the broker's, and before them those of a record of the providers. */
function shownDays(state: LiveMarketState, history?: StockDailyHistory): number {
  const { closed = [], current } = state.series.get('1d') ?? {};
  const paged = state.brokerChartArchives?.get('1d')?.bars ?? [];
  const own = [...paged, ...(state.brokerDailyHistory?.bars ?? []), ...closed, ...(current ? [current] : [])];
  // The sources overlap, so a day counts once by its start time.
  const starts = new Set(own.map(bar => bar.time));
  // Without any own day this is Infinity, and then every day of the record counts. Otherwise only
  // earlier ones do: 40 own days and a record of 30, of which 25 are older, make 65.
  const first = Math.min(...starts);
  return starts.size + (history?.bars.filter(bar => bar.time < first).length ?? 0);
}

/** Finviz's days replace the held ones; those of EODHD only fill what is missing. */
function publishDays(
  state: LiveMarketState,
  record: StockDailyHistory,
  { symbol, contract, minutes, bars, source }: StockChartSeries,
  provider: keyof StockDayReaders,
): void {
  // Thrown inside the caller's try, so a mismatched answer counts as a failure of this provider
  // and the next one is still asked.
  if (symbol !== state.contract!.name || contract !== symbol || minutes !== 1440)
    throw new Error('Historique de secours incompatible.');
  const hours = { equity: true, regularHours: state.regularHours };
  const days = new Map(record.bars.map(bar => [bar.time, bar]));
  for (const bar of closedIbkrChartBars(bars, dayUnit, record.before, hours))
    if (provider === 'finviz' || !days.has(bar.time)) days.set(bar.time, { ...bar, fallbackSource: source });
  // Builds a new array instead of changing the held one, which the record may share with its
  // predecessor. Beyond the limit the oldest days go.
  record.bars = [...days.values()].sort((a, b) => a.time - b.time).slice(-historyLimit);
}

/** Reads the days that IBKR leaves missing on the daily chart of a stock: from Finviz, then from EODHD. Never fails. */
export async function refreshFinvizDailyHistory(
  context: ChartHistoryContext,
  state: LiveMarketState,
): Promise<void> {
  const { contract, abort, finvizDailyHistory: known } = state;
  const readers = context.stockDayReaders?.();
  if (!readers || !isIbkrEquity(contract) || !isShownLive(context, state)) return;
  const wanted = context.chartBarCount();
  // Counts without the record, so once the broker alone fills the chart no provider is asked.
  if (context.chartFrame() !== '1d' || known?.pending || shownDays(state) >= wanted) return;
  const before = ibkrDailyCutoff(Date.now(), true, state.regularHours);
  if (before === undefined) return;
  // The same request goes out early only if another day has completed since or the chart wants
  // more days than last time.
  if (known?.before === before && known.wanted >= wanted && Date.now() < known.retryAt) return;

  // Takes over the known days, so the chart keeps them while the new read runs.
  const record: StockDailyHistory = { before, wanted, bars: known?.bars ?? [], pending: true, retryAt: 0 };
  state.finvizDailyHistory = record;
  context.requestChart();
  // Asked again after each await: the market, or the record itself, may have been replaced
  // meanwhile.
  const isLive = () =>
    context.state.market === state && state.finvizDailyHistory === record && !abort.signal.aborted;
  const request = { count: wanted, historyEnd: before, signal: abort.signal };
  let hasFailed = false;
  for (const provider of ['finviz', 'eodhd'] as const) {
    try {
      const series = await readers[provider](contract.name, request);
      if (series && isLive()) publishDays(state, record, series, provider);
    } catch (error) {
      // A missing permission is not counted as a failure, so the long wait applies until
      // `allowFinvizDays` resets it.
      if ((error as { kind?: string }).kind === 'permission') {
        record.permission = true;
        record.error = 'Autorise Finviz pour compléter les séances manquantes.';
      } else if (!isCancelled(error)) {
        hasFailed = true;
        // Keeps the first message, so trouble with EODHD does not hide the request to allow
        // Finviz.
        record.error ??= messageOf(error, 'Historique de secours indisponible.');
      }
    }
    if (!isLive()) return;
    context.requestChart();
    if (shownDays(state, record) >= wanted) break;
  }
  record.pending = false;
  record.retryAt = Date.now() + (hasFailed ? retryAfterFailure : retryAfterSuccess);
  // Calls made during the read were turned away by `pending`, so a chart that has grown since is
  // looked at once more.
  if (context.chartBarCount() > wanted) context.again(state);
}

/** Notes what the trader answers when `ask` wants Finviz allowed. Gives whether the days may be read now. */
export async function allowFinvizDays(state: LiveMarketState, ask: () => Promise<boolean>): Promise<boolean> {
  const record = state.finvizDailyHistory;
  if (!record?.permission) return false;
  try {
    if (await ask()) {
      // With `retryAt` at 0 the next refresh reads at once, even for the same cutoff and count.
      // After a refusal `permission` stays set, so the trader can be asked again.
      Object.assign(record, { permission: false, error: undefined, retryAt: 0 });
      return true;
    }
    record.error = 'L’accès à Finviz reste désactivé.';
  } catch {
    record.error = 'Impossible d’autoriser Finviz dans ce navigateur.';
  }
  return false;
}
