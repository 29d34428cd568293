/*
 * Measures the handling of live trades in Node.js, with a simulated world as the source and empty
 * functions in place of the page. `openMarket` wires state, alerts, history and road together;
 * `playTrades` then walks the tape minute by minute, refreshing the history before it sends that
 * minute's trades one at a time. Date.now follows the tape, while performance.now keeps real time
 * for the measurements. The result is the spread of times per trade and the heap growth per trade.
 */
import { newYorkTime } from '../desk/clock';
import { connectInProcess } from '../desk/in-process';
import { tradeRow } from '../desk/vevozudu/hubs';
import { createWorld } from '../desk/world';
import { addBarFootprint } from '../src/chart/indicators/chart-footprint';
import { createHistory, type HistoryContext } from '../src/feeds/history';
import { createLiveState } from '../src/feeds/market-state';
import { createDomSessionVolume } from '../src/feeds/order-flow/dom-session-volume';
import type { VolumeCapture } from '../src/feeds/order-flow/volume-capture';
import { createTradeRoad, type TradeRoadContext } from '../src/feeds/tick-road';
import { createVolumeTradeBuffer } from '../src/feeds/trade-buffer';
import type { TradePrint } from '../src/feeds/types';
import { calendarDay } from '../src/market-time/time/clock';
import { frames } from '../src/market-time/time/frames';
import { createAlertLog } from '../src/tables-alerts/alerts/alert-log';
import type { AlertLogView } from '../src/tables-alerts/alerts/alert-log-view';
import { createAlertProducers } from '../src/tables-alerts/alerts/alert-producers';

const count = 1_000_000;
const minute = 60_000;
/**
 * A session fills 23 hours of each day; playTrades skips the remaining hour.
 */
const sessionLength = 23 * 60 * minute;
const firstDay = '2026-03-01T18:00';
const timeFrames = frames.slice(1);

/** The memory in use after everything that is no longer needed has been freed; Node.js needs --expose-gc for it. */
function usedMemory(): number {
  // Without the flag `gc` is undefined, the call is skipped and the figure includes garbage.
  globalThis.gc?.();
  return process.memoryUsage().heapUsed;
}

/** The live market on the simulated one, with its alerts and without a page. */
async function openMarket(now: number) {
  const world = createWorld({ at: firstDay, tokenMinutes: 100_000 });
  const service = connectInProcess(world);
  service.stop();
  // Replaces the global fetch before any series is loaded, so that requests made through it stay
  // in this process.
  Object.assign(globalThis, { fetch: service.fetch });
  const contract = world.contracts.available.find(({ symbolId }) => symbolId === 'F.US.MNQ')!;
  const state = createLiveState('zirivez');
  state.contract = contract;
  state.sessionVolume = createDomSessionVolume(contract.tickSize, undefined, now);

  const log = createAlertLog({
    detached: false,
    replay: () => undefined,
    view: { drawAlertLog() {}, drawPinnedAlerts() {} } as unknown as AlertLogView,
    notify: () => false,
    pinnedRuleIds: () => [],
    ruleIds: () => new Set(),
  });
  const producers = createAlertProducers(log);
  // Road and history get this same object, so both work on one market state and write to one alert
  // log.
  const context = {
    state: { token: world.tokens.issue('bench'), market: state },
    alerts: {
      record: log.recordAlert,
      closedBar: producers.logClosedBarSignals,
      indicators: (market, series, scope, time) =>
        producers.logIndicatorAlerts(market, series, scope, 1.5, time),
      fibonacci: producers.trackFibonacciCrossings,
      observeRules() {},
      isEnabled: () => true,
    },
    observeLocalLevels() {},
    checkLimits() {},
    requestPanel() {},
    requestChart() {},
    rejectSession() {},
    chartFrame: () => '5m',
    chartBarCount: () => 60,
    createTradeBuffer: createVolumeTradeBuffer,
    addFootprint: addBarFootprint,
  } satisfies TradeRoadContext & HistoryContext;
  const noCapture = { scheduleVolumeSave() {}, backfillDomVolume() {} } as unknown as VolumeCapture;
  const road = createTradeRoad(context, noCapture);
  const history = createHistory(context, road);
  // The series are loaded one by one before openMarket returns, so the first trade meets a filled
  // state.
  for (const frame of timeFrames) await history.loadSeries(state, frame);

  return {
    instrument: world.contracts.instrument(contract.id)!,
    tape: world.tape,
    trackTrade: (print: TradePrint) => road.trackTrade(state, print),
    flushAlertLog: log.flushAlertLog,
    /** Reads the units of a minute and more whose bar has ended: the history closes and opens their bars. */
    async refresh(time: number) {
      // A 5-minute unit is reloaded when the minute divides by 5. The cap of 60 means that longer
      // units, such as 240 minutes, are reloaded every hour.
      for (const frame of timeFrames)
        if (frame.unit! > 1 && Math.floor(time / minute) % Math.min(frame.minutes!, 60) === 0)
          await history.loadSeries(state, frame);
    },
  };
}

/** Sends a million trades down the road that every live trade takes, and tells how long each took and what it left. */
async function playTrades(): Promise<void> {
  const start = newYorkTime(firstDay);
  let now = start;
  // Set before openMarket, so that everything built there already reads the simulated time through
  // this closure.
  Date.now = () => now;
  const { tape, instrument, trackTrade, flushAlertLog, refresh } = await openMarket(now);
  // Allocated at full size up front, so noting a time doesn't grow an array during the run.
  const micros = new Float64Array(count);
  let done = 0;
  let flushAt = 0;
  let settled = { done: 0, memory: 0 };
  for (let from = start; done < count; from += minute) {
    if ((from - start) % calendarDay >= sessionLength) continue;
    // The windows join without a gap: each ends at the value where the next minute's begins.
    const trades = tape.trades(instrument, from - 1, from + minute - 1);
    const prints = trades.map(tradeRow);
    // One second into the minute, the bars that ended at its start are over when refresh asks for
    // them.
    now = from + 1000;
    await refresh(now);
    // The slice cuts the last minute short, so `done` stops exactly at `count` and never runs past
    // `micros`.
    for (const [at, print] of prints.slice(0, count - done).entries()) {
      // The clock doesn't go back: a trade from the minute's first second is handled at the time
      // already set for refresh.
      now = Math.max(now, trades[at].time);
      // The panel pass does it four times a second.
      if (now >= flushAt) {
        // Flushed outside the timed part, so its cost isn't charged to a trade.
        flushAlertLog();
        flushAt = now + 250;
      }
      const begin = performance.now();
      trackTrade(print);
      micros[done++] = (performance.now() - begin) * 1000;
    }
    // Taken once, at the end of the first minute past a third of the trades, so that start-up
    // growth isn't counted as kept memory.
    if (!settled.done && done > count / 3) settled = { done, memory: usedMemory() };
  }

  const kept = (usedMemory() - settled.memory) / (done - settled.done);
  // A typed array sorts by number without a comparator.
  micros.sort();
  // Picks by rank: a share of 0.5 gives index 499,999 and a share of 1 the last entry, 999,999.
  const at = (share: number) => `${micros[Math.floor(share * (count - 1))].toFixed(1)} µs`;
  console.log(
    `\nTrade road, ${count.toLocaleString('en')} trades: median ${at(0.5)}, 99th percentile ${at(0.99)}, ` +
      `longest ${at(1)}; ${kept.toFixed(1)} bytes kept for each trade`,
  );
}

await playTrades();
