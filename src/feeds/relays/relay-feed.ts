/*
 * Connects a live market to a client that polls a relay on this computer, and writes what comes
 * back into the market's state. Opening a feed creates the client with callbacks for status,
 * trades, past minutes, the confirmed instrument and the order book, which do nothing once another
 * market is current. The connection flags tie them together: a status sets them, and a trade reads
 * them to decide whether it is news and whether it continues the open bars. During a replay the
 * live state is still updated, but the price precision, ladder and shown contract are left alone.
 */
import type { Bar } from '../../market-time/types';
import { setPricePrecision } from '../../shell/formats';
import { guard } from '../../shell/guard';
import { silentAlerts } from '../alert-sink';
import { chartFeedNames } from '../feed-names';
import { createBarSeries } from '../market-state';
import { createTimeSales } from '../order-flow/time-sales';
import type { AlertSink, Contract, FeedState, LiveMarketState, TradePrint } from '../types';
import { type ChartFeedOptions, createChartFeedClient } from './feed-client';
import type { ChartFeedEvent, ChartFeedStatus, ChartInstrument, SeedDetails } from './feed-reply';
import { isIbkrEquity } from './ibkr-equities';
import type { MicroChartTransport } from './micro-transport';
import { isInSession, openRelayBars, seedRelayBars } from './relay-bars';
import { ibkrChartBook, type RelayDepthSnapshot } from './relay-book';

/** What the relay feeds need. Optional entries are features that may not be built; they are read when called. */
export interface RelayFeedContext {
  state: FeedState;
  alerts: AlertSink;
  trackTrade(state: LiveMarketState, print: TradePrint): void;
  /** Takes a trade that is no news. */
  trackPastTrade(state: LiveMarketState, print: TradePrint): void;
  status(message: string): void;
  requestPanel(): void;
  requestChart(): void;
  renderFeedHealth(): void;
  /** Redraws the ladder while it shows the live market. */
  drawLadder(): void;
  isLadderOpen(): boolean;
  showContract(contract: Contract): void;
  /** Loads the market again, for the same mini chart. */
  reload(state: LiveMarketState): void;
  refreshChartHistory(state: LiveMarketState): void;
  /** Reads older bars of the chart's unit until the chart is full. */
  fillChart(state: LiveMarketState): void;
  syncStrategy?(): void;
  /** The trader wants the hours around the regular session of stocks. */
  extendedHours(): boolean;
  readRithmic: ChartFeedOptions['readRithmic'];
  microTransport?: MicroChartTransport;
  updateIbkrRelay?(code: string): Promise<unknown>;
  startIbkrRelay?(options: { force: boolean }): Promise<unknown>;
}

/**
 * Milliseconds between a trade's time and the clock, in either direction, within which it counts
 * as recent: at 10:00:20 a trade of 10:00:05 still does, one of 10:00:04 does not.
 */
const recentTrade = 15_000;
/**
 * Milliseconds after connecting before the chart is filled even though the relay has not reported
 * its history as ready.
 */
const historyWait = 6000;

/**
 * Compares the written JSON, so the same entries in another order count as different, and two
 * undefined values as the same.
 */
const isSameRecord = (first: unknown, second: unknown) => JSON.stringify(first) === JSON.stringify(second);

/** Feeds live markets from the relays on this computer. Gives what opens the feed of a market. */
export function createRelayFeed(context: RelayFeedContext): (state: LiveMarketState) => void {
  const { alerts } = context;
  const isReplaying = () => Boolean(context.state.replayMarket);

  function takeBook(state: LiveMarketState, snapshot: RelayDepthSnapshot = {}): void {
    const { depth, observedAt } = ibkrChartBook(snapshot, state.contract!.tickSize);
    state.depth = depth;
    const { bid, ask } = depth.best!;
    // A side without a price gets no time either: a book that holds only asks leaves the bid's
    // time undefined.
    state.bestDepthAt = { bid: bid && observedAt, ask: ask && observedAt };
    // A snapshot without an error also clears the message of an earlier one.
    state.domDepthMessage = typeof snapshot.error === 'string' ? snapshot.error : undefined;
    if (!isReplaying()) guard('ladder', context.drawLadder);
  }

  function changeTick(state: LiveMarketState, change: Partial<Contract> & { tickSize: number }): void {
    // Puts a new contract object in place instead of changing the old one, so whoever still holds
    // the old one keeps its former values.
    state.contract = { ...state.contract!, ...change };
    if (!isReplaying()) setPricePrecision(change.tickSize);
  }

  /** The dated contract that IBKR charts for a micro root; a later one needs a market of its own. */
  function takeMicro(state: LiveMarketState, confirmed: ChartInstrument): void {
    const { contractSymbol: name, conId, tickSize = 0, multiplier = 0, chartOnly } = confirmed;
    const known = state.contract!.conId;
    state.microChartOnly = chartOnly === true;
    // Nothing to take over while the relay names no contract or gives the number already known. As
    // both numbers may be undefined, a confirmation without one is also passed over before the
    // first binding.
    if (!name || conId === known) return;
    // Leaves before the contract is changed, so the bars of one expiry are not continued under the
    // name of another.
    if (known !== undefined) {
      context.reload(state);
      return;
    }
    // The tick value follows from the confirmation: a tick size of 0.25 and a multiplier of 5 give
    // 1.25.
    changeTick(state, { name, conId, tickSize, multiplier, tickValue: tickSize * multiplier });
    // Cleared before refreshChartHistory is called below, so that the refresh does not find the
    // bars read before the dated contract was known.
    state.brokerDailyHistory = state.brokerChartArchives = undefined;
    if (!isReplaying()) context.showContract(state.contract!);
    context.refreshChartHistory(state);
  }

  function takeStock(state: LiveMarketState, confirmed: ChartInstrument): void {
    const { tickSize, regularHours, extendedHours } = confirmed;
    // Caches hang on the identity of the hours, and each poll brings them anew.
    if (!isSameRecord(state.regularHours, regularHours)) state.regularHours = regularHours;
    if (!isSameRecord(state.extendedHours, extendedHours)) state.extendedHours = extendedHours;
    // An absent or zero tick size keeps the present one. For a stock the tick value equals the
    // tick size, as one share gains exactly what the price moves.
    if (tickSize && tickSize !== state.contract!.tickSize)
      changeTick(state, { tickSize, tickValue: tickSize });
  }

  function takeInstrument(state: LiveMarketState, confirmed: ChartInstrument): void {
    if (state.contract!.microRoot) takeMicro(state, confirmed);
    else takeStock(state, confirmed);
  }

  /** Drops all that came from a stream that has ended: the next one brings it again. */
  function forgetStream(state: LiveMarketState): void {
    state.last = state.historyQuote = state.executionMark = state.equityChartMinute = undefined;
    state.fibTrade = state.volumeTrades = undefined;
    state.historyLoaded = false;
    state.timeSales = createTimeSales();
    state.sessionVolume?.stop();
    state.derived.clear();
    state.technicalSignals.clear();
    // The revision goes on counting, from 7 to 8 for instance, so a reader that compares revisions
    // notices the emptied series. Setting a key that already exists is allowed while the map is
    // being walked.
    for (const [key, { revision }] of state.series)
      state.series.set(key, { ...createBarSeries(), revision: revision + 1 });
  }

  function takeStatus(state: LiveMarketState, status: ChartFeedStatus): void {
    const { ready, connected, degraded, message, action, tickDenied = false, reset, historyReady } = status;
    const now = Date.now();
    state.feedReady = ready;
    // The flag may still be undefined; Boolean makes that equal to false, so a first status
    // without a refusal is no change and triggers no refresh.
    if (tickDenied !== Boolean(state.feedTickDenied)) {
      state.feedTickDenied = tickDenied;
      if (tickDenied && isIbkrEquity(state.contract)) context.refreshChartHistory(state);
    }
    // Has to run before feedConnected is overwritten below: only the step from unconnected to
    // connected starts the clock that historyWait is measured with.
    if (connected && !state.feedConnected) state.feedConnectedAt = now;
    state.feedConnected = connected;
    state.feedCheckedAt = now;
    state.feedDegraded = degraded;
    state.feedMessage = message;
    state.feedAction = action;
    state.domDepthUnavailable = state.feedProvider !== 'ibkr';
    // A status that resets the stream does not fill the chart as well. Otherwise a connection made
    // at 10:00:00 without ready history fills it from the first status at or after 10:00:06.
    if (reset) forgetStream(state);
    else if (state.feedProvider === 'ibkr' && connected)
      if (historyReady || now - state.feedConnectedAt! >= historyWait) context.fillChart(state);
    guard('strategy', () => context.syncStrategy?.());
    context.requestPanel();
  }

  /** False for a trade that the chart refuses. */
  function takeTrade(state: LiveMarketState, { time, price, volume, type }: ChartFeedEvent): boolean {
    // Refuses the trade before anything on the state has changed, so one outside the session does
    // not affect feedReady.
    if (!isInSession(state, time)) return false;
    const isRecent = Math.abs(Date.now() - time) <= recentTrade;
    // Reads feedReady as the previous trade or status left it, so it must come before the
    // assignment below. The first recent trade after a stale one is therefore not continuous.
    const isContinuous = state.feedConnected && state.feedReady && isRecent && !state.feedTickDenied;
    state.feedReady = isRecent;
    // The first answer of a stream also brings what happened before the chart was there.
    const isPast = !isRecent && !state.feedConnected;
    // Old trades are silent only while feedConnected is false, that is, until a status reports the
    // connection. A late trade on a connected stream still reaches the real alerts.
    openRelayBars(isPast ? silentAlerts : alerts, state, { time, price }, Boolean(isContinuous));
    const print = { timestamp: new Date(time).toISOString(), price, volume, type };
    if (isPast) context.trackPastTrade(state, print);
    else context.trackTrade(state, print);
    return true;
  }

  function takeMinutes(state: LiveMarketState, rows: readonly Bar[], details: SeedDetails): number {
    // The count of accepted bars goes back to the client; with 0 the panel is still redrawn, but
    // not the chart.
    const accepted = seedRelayBars(alerts, state, rows, details);
    context.requestPanel();
    if (accepted) context.requestChart();
    return accepted;
  }

  return function startExternalChartFeed(state) {
    const contract = state.contract!;
    const provider = state.feedProvider as Exclude<LiveMarketState['feedProvider'], 'zirivez'>;
    const equity = isIbkrEquity(contract);
    // Read once for the life of this client, which gets the same value below; another choice takes
    // effect only when a feed is opened again.
    state.equityExtendedHours = equity && context.extendedHours();
    // Must be false before the first answer arrives, since takeTrade relies on it to recognise
    // trades from before the chart was there.
    state.feedConnected = false;
    state.feedMessage = 'Connexion au flux…';
    guard('feed health', context.renderFeedHealth);

    /** A replaced state hears nothing more. */
    const whileLive =
      <Parameters extends unknown[], Value>(run: (...parameters: Parameters) => Value, otherwise: Value) =>
      (...parameters: Parameters): Value =>
        context.state.market === state ? run(...parameters) : otherwise;
    // A micro future is asked for by its root, because its dated name is known only once takeMicro
    // has seen a confirmation. The last argument of each whileLive is what the client gets from a
    // replaced market: no depth wanted, no bars accepted, trade refused.
    state.socket = createChartFeedClient({
      provider,
      symbol: contract.microRoot ?? contract.name,
      equity,
      extended: state.equityExtendedHours,
      readRithmic: context.readRithmic,
      microTransport: contract.microRoot ? context.microTransport : undefined,
      updateIbkrRelay: context.updateIbkrRelay,
      startIbkrRelay: context.startIbkrRelay,
      needsDepth: whileLive(() => !isReplaying() && context.isLadderOpen(), false),
      seed: whileLive((rows: readonly Bar[], details: SeedDetails) => takeMinutes(state, rows, details), 0),
      receive: whileLive((event: ChartFeedEvent) => takeTrade(state, event), false),
      state: whileLive((status: ChartFeedStatus) => takeStatus(state, status), undefined),
      instrument: whileLive((confirmed: ChartInstrument) => takeInstrument(state, confirmed), undefined),
      depth: whileLive((snapshot?: RelayDepthSnapshot) => takeBook(state, snapshot), undefined),
    });
    context.refreshChartHistory(state);
    const hours = state.equityExtendedHours ? 'heures étendues' : 'séance régulière';
    context.status(
      equity
        ? `Graphique IBKR · ${contract.name} · ${hours} NY.`
        : `Graphique alimenté par ${chartFeedNames[provider]}. Le compte d’ordres reste indépendant.`,
    );
  };
}
