import { secondFrames } from '../market-time/time/frames';
import { guard } from '../shell/guard';
import { after } from '../shell/worker-clock';
import { createBarSeries, firstRetryDelay } from './market-state';
import { applyMarketDepth, bestSides, depthReset } from './order-flow/depth-book';
import type { VolumeCapture } from './order-flow/volume-capture';
import type { TradeRoad } from './tick-road';
import type { DepthLevel, FeedState, LiveMarketState } from './types';
import { openMarket } from './zirivez/zirivez-hubs';

const longestRetryDelay = 30_000;
const ladderDelay = 200;

/** What the subscription needs. Optional entries are features that may not be built; they are read when called. */
export interface SubscriptionContext {
  state: FeedState;
  status(message: string, tone?: 'warn'): void;
  requestPanel(): void;
  /** Redraws the order book's ladder when it is open and shows the live market. */
  drawLadder?(): void;
  /** Tells the chart strategy that the live trades have begun or stopped. */
  syncStrategy?(): void;
}

/** Opens the live quotes, trades and order book of the market's contract, again after every interruption. */
export function createSubscription(
  context: SubscriptionContext,
  { updateLast, trackTrade }: Pick<TradeRoad, 'updateLast' | 'trackTrade'>,
  { backfillDomVolume }: Pick<VolumeCapture, 'backfillDomVolume'>,
) {
  const drawLadder = () => guard('ladder', () => context.drawLadder?.());

  function applyDepth(state: LiveMarketState, level: DepthLevel): void {
    if (!state.depth || !applyMarketDepth(state.depth, level, state.contract!.tickSize)) return;
    const side = bestSides[level.type];
    if (side) (state.bestDepthAt ??= {})[side] = Date.now();
    if (context.drawLadder)
      state.depthTimer ??= setTimeout(() => {
        state.depthTimer = undefined;
        drawLadder();
      }, ladderDelay);
  }

  function markReady(state: LiveMarketState): void {
    // In place of the warning that it is lost, which would stay a while.
    if (state.feedDegraded) context.status('Flux connecté');
    state.feedReady = state.feedConnected = true;
    state.feedConnectedAt = Date.now();
    state.feedDegraded = false;
    state.silentSince = undefined;
    state.feedMessage = 'Abonnement temps réel établi.';
    state.retryDelay = firstRetryDelay;
    guard('strategy', () => context.syncStrategy?.());
    state.sessionVolume?.start(Date.now());
    void backfillDomVolume(state);
    context.requestPanel();
  }

  /** Drops what would be wrong after a gap in the trades; the history refresh repairs the longer bars. */
  function forgetStream(state: LiveMarketState): void {
    for (const { key } of secondFrames) {
      const series = state.series.get(key);
      if (!series) continue;
      series.current = series.secondTradeSeen = series.loadedAt = series.answeredUntil = undefined;
      series.revision++;
    }
    const ticks = state.series.get('tick');
    if (ticks?.current || ticks?.closed.length)
      state.series.set('tick', { ...createBarSeries(), reset: true });
    state.sessionVolume?.stop();
    if (state.depth) applyMarketDepth(state.depth, { type: depthReset }, state.contract!.tickSize);
    state.executionMark = state.fibTrade = state.clockReadings = undefined;
    state.technicalSignals.clear();
  }

  /** The hub answers nothing, or speaks again. Its socket stays: what has stalled on the way comes all the same. */
  function markSilent(state: LiveMarketState, since: number | undefined): void {
    const speaks = since === undefined;
    state.silentSince = since;
    state.feedReady = state.feedConnected = speaks;
    state.feedDegraded = !speaks;
    state.feedMessage = speaks ? 'Abonnement temps réel établi.' : 'Le flux VevozudU ne répond plus.';
    if (speaks) context.status('Flux connecté');
    else context.status('Le flux VevozudU ne répond plus', 'warn');
    guard('strategy', () => context.syncStrategy?.());
    context.requestPanel();
  }

  function reopenLater(state: LiveMarketState, reason: string): void {
    state.feedReady = state.feedConnected = false;
    state.feedDegraded = true;
    state.feedMessage = reason;
    forgetStream(state);
    guard('strategy', () => context.syncStrategy?.());
    context.status(`${reason} · reconnexion en cours`, 'warn');
    context.requestPanel();
    state.retryTimer = after(state.retryDelay, () => {
      state.retryTimer = undefined;
      if (context.state.market === state) guard('subscription', () => subscribe(state));
    });
    // Without a network a try burdens nobody, and once it is back the local stops need their prices at once.
    if (globalThis.navigator?.onLine !== false)
      state.retryDelay = Math.min(2 * state.retryDelay, longestRetryDelay);
  }

  /** Opens the subscription of the state's contract. Fails when the connection can't even be created. */
  function subscribe(state: LiveMarketState): void {
    const { contract } = state;
    if (!contract || !context.state.token) return;
    state.domDepthUnavailable = false;
    /** A replaced state hears nothing more, so it isn't reconnected either. */
    const whileLive =
      <Parameters extends unknown[]>(run: (...parameters: Parameters) => void) =>
      (...parameters: Parameters) => {
        if (context.state.market === state) run(...parameters);
      };
    state.socket = openMarket(context.state.token, contract, {
      ready: whileLive(() => markReady(state)),
      closed: whileLive(reason => reopenLater(state, reason)),
      silent: whileLive(since => markSilent(state, since)),
      quote: whileLive(({ lastPrice, timestamp, lastUpdated }) => {
        const time = Date.parse(timestamp ?? lastUpdated ?? '');
        if (Number.isFinite(time)) updateLast(state, lastPrice, time, true);
        else updateLast(state, lastPrice);
      }),
      trade: whileLive(trade => trackTrade(state, trade)),
      depth: whileLive(level => applyDepth(state, level)),
      depthUnavailable: whileLive(() => {
        state.domDepthUnavailable = true;
        drawLadder();
      }),
    });
  }

  return subscribe;
}
