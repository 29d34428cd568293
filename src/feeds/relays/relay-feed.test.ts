/*
 * Runs the relay feed and the live market together against a simulated trading world, under fake
 * time and with the relays answering in the same process. openFeed joins the two around one shared
 * state, lets two seconds pass and hands out the market, the spies and the means to disturb the
 * world. The tests then move the clock, interrupt or restart the stream, and compare the bars with
 * those that the tape gives for the same span. Timers fire only while a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import type { FaultChange } from '../../../desk/faults';
import { type BarLength, Tape } from '../../../desk/market/tape';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { relayPorts } from '../../../desk/relays/state';
import { createWorld } from '../../../desk/world';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { silentAlerts } from '../alert-sink';
import { createLiveMarket, type LiveMarketContext } from '../live-market';
import type { Contract, LiveMarketState } from '../types';
import { ibkrMicroChartAsset } from './ibkr-contracts';
import { ibkrEquityAsset } from './ibkr-equities';
import { createRelayFeed, type RelayFeedContext } from './relay-feed';
import { ibkrRelaySessionKey } from './relay-http';

const second = 1000;
const minute = 60 * second;
/** One for all tests: making its years of days takes a while. */
const tape = new Tape();
const mnq: Contract = { id: 'CON.F.US.MNQ.H26', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A panel without a page whose chart is fed by the relays of the simulated world. */
async function openFeed(
  at: string,
  contract: Contract,
  feed: 'ibkr' | 'rithmic' = 'ibkr',
  more: Partial<RelayFeedContext> = {},
) {
  vi.setSystemTime(newYorkTime(at));
  // The shared tape takes the place of the world's own, so the trades that the relays send and the
  // bars wanted by expectTrueBars come from one source.
  const world = { ...createWorld({ at }), tape };
  const relays = connectRelaysInProcess(world);
  const codeOf = (port: number) => relays.state.running.get(port)!.code;
  vi.stubGlobal('fetch', relays.fetch);
  const session = { get: async () => ({ [ibkrRelaySessionKey]: codeOf(relayPorts.ibkr) }) };
  vi.stubGlobal('chrome', { storage: { session } });

  const spies = { status: vi.fn(), showContract: vi.fn(), reload: vi.fn(), refreshChartHistory: vi.fn() };
  // Both factories get this same object: the feed compares its market with the one it was opened
  // for, so two copies would silence its callbacks.
  const state = {
    selectedChartFeed: feed,
    preferredContract: contract.id,
    contracts: [],
    favoriteContracts: new Set<string>(),
    market: undefined as LiveMarketState | undefined,
  };
  const alerted: number[] = [];
  const start = createRelayFeed({
    state,
    alerts: silentAlerts,
    // The feed and the live market need each other. These closures name live before its
    // declaration has run, which works because trades arrive only after loadMarket is called
    // below; a call during createRelayFeed would throw.
    trackTrade: (market, print) => live.trackTrade(market, print),
    trackPastTrade: (market, print) => live.trackPastTrade(market, print),
    requestPanel() {},
    requestChart() {},
    renderFeedHealth() {},
    drawLadder() {},
    isLadderOpen: () => false,
    fillChart() {},
    extendedHours: () => false,
    async readRithmic(symbol, since, history, signal) {
      const query = `symbol=${symbol}&since=${since}&history=${history ? 1 : 0}`;
      const headers = { Authorization: `Bearer ${codeOf(relayPorts.rithmic)}` };
      const url = `http://127.0.0.1:${relayPorts.rithmic}/rithmic-chart?${query}`;
      return (await relays.fetch(url, { headers, signal })).json();
    },
    ...spies,
    ...more,
  });
  const live = createLiveMarket({
    state,
    storage: { get: async () => ({}), set: async () => {} },
    alerts: {
      ...silentAlerts,
      record: (_state: unknown, _scope: string, _name: string, _value: string, time: number) =>
        alerted.push(time),
    },
    observeLocalLevels() {},
    checkLimits() {},
    status() {},
    requestPanel() {},
    requestChart() {},
    showActiveContract() {},
    rejectSession() {},
    relays: { [feed]: { knownContract: () => contract, contracts: async () => [], start } },
  } as unknown as LiveMarketContext);
  // Not awaited, because fake time stands still until the next statement moves it.
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(2 * second);
  return {
    ...spies,
    alerted,
    live,
    // Reads the state at each call, so a test sees the present market and has to hold on to an
    // older one itself.
    market: () => state.market!,
    fault: (change: FaultChange) => world.faults.set(change),
    wait: (ms: number) => vi.advanceTimersByTimeAsync(ms),
  };
}

/** Every bar of a minute and more holds exactly its trades, and no two begin together. */
function expectTrueBars(market: LiveMarketState): void {
  const now = Date.now();
  const told = ({ time, o, h, l, c, v }: Bar) => [time, o, h, l, c, v];
  for (const { key, minutes = 0 } of frames) {
    if (minutes < 1) continue;
    const { closed, current, chartArchive = [] } = market.series.get(key)!;
    // The three parts are joined without removing duplicates, so a minute held both by the archive
    // and by the closed bars appears twice and breaks the comparison.
    const bars = [...chartArchive, ...closed, ...(current ? [current] : [])];
    const length: BarLength = key === '1d' ? { days: 1 } : { ms: minutes * minute };
    // The relay is polled four times a second: its last trades may still be on their way.
    const seen = market.last!.time + 1;
    // A stalled feed would still agree with the tape up to its own last trade, so that trade also
    // has to be less than five seconds old.
    expect(now - seen, key).toBeLessThan(5 * second);
    // The comparison starts at the second bar: its time is the start asked of the tape, and the
    // first bar is cut off on the other side. Each frame therefore needs at least two bars.
    const wanted = tape.bars({ offset: 0, volume: 'mnq' }, length, bars[1].time, seen, bars.length);
    expect(bars.slice(1).map(told), key).toEqual(wanted.map(told));
  }
}

test.each(['ibkr', 'rithmic'] as const)(
  'a chart fed by %s holds every trade once, whatever happens to its relay',
  async feed => {
    const { market, wait, fault } = await openFeed('2026-03-06T10:02', mnq, feed);
    await wait(70 * second);
    expect(market()).toMatchObject({ feedReady: true, feedConnected: true, historyLoaded: true });
    expectTrueBars(market());
    expect(Boolean(market().series.get('1m')!.chartArchive)).toBe(feed === 'ibkr');

    fault({ relays: { down: true } });
    // The relay is silent from 10:03:12 to 10:04:27, across the minute change at 10:04; ten
    // seconds after its return the bars must be whole again.
    await wait(75 * second);
    expect(market()).toMatchObject({ feedReady: false, feedConnected: false, feedDegraded: true });
    fault({ relays: { down: false } });
    await wait(10 * second);
    expectTrueBars(market());

    // A stream that begins anew makes forgetStream empty the series. The 125 seconds after that
    // cross the minute changes at 10:05 and 10:06 before the bars are compared again.
    fault({ now: 'restream' });
    await wait(300);
    expect(market().series.get('5m')!.closed).toEqual([]);
    await wait(125 * second);
    expect(market().feedReady).toBe(true);
    expectTrueBars(market());
  },
);

test('a stock follows its own session, and tells when its trades are refused', async () => {
  const apple = ibkrEquityAsset('IBKR.STK.AAPL')!;
  const { market, wait, fault } = await openFeed('2026-03-06T09:29', apple);
  // At 09:29:02 the relay answers but the regular session has not begun, so the feed is connected
  // without being ready.
  expect(market()).toMatchObject({ feedReady: false, feedConnected: true });
  expect(market().series.get('1m')!.current).toBeUndefined();
  await wait(95 * second);
  const hour = market().series.get('1h')!;
  expect([hour.current!.time, hour.current!.endTime]).toEqual(
    ['09:30', '10:30'].map(at => newYorkTime(`2026-03-06T${at}`)),
  );
  // Hours counted from 09:30 put the start of the previous session's last bar at 15:30.
  expect(newYorkTime('2026-03-05T15:30')).toBe(hour.closed.at(-1)!.time);
  expect(market().sessionVolume).toBeUndefined();

  fault({ relays: { denyTicks: true } });
  await wait(second);
  expect(market()).toMatchObject({ feedReady: false, feedConnected: true, feedTickDenied: true });
});

test('a micro future takes over its expiry, and another expiry begins a market of its own', async () => {
  const { market, wait, showContract, reload } = await openFeed(
    '2026-03-06T10:02',
    ibkrMicroChartAsset('IBKR.FUT.MES')!,
  );
  expect(market().contract).toMatchObject({ id: 'IBKR.FUT.MES', name: 'MESH6', tickValue: 1.25 });
  expect(showContract).toHaveBeenCalledOnce();
  // Another contract number makes the next confirmation look like a new expiry. The reload spy
  // changes nothing, so later polls can call it again, and the test asks for at least one call.
  market().contract = { ...market().contract!, conId: 5 };
  await wait(second);
  expect(reload).toHaveBeenCalled();
});

test('what happened before the chart was there is no news', async () => {
  const { alerted, live, wait } = await openFeed('2026-03-06T09:31', mnq);
  await wait(53 * second);
  expect(alerted.length).toBeGreaterThan(0);
  // Empties the array in place, because the alert sink goes on pushing into this same one.
  alerted.length = 0;
  // The relay sends the whole minute again.
  const loadedAt = Date.now();
  void live.loadMarket();
  await wait(30 * second);
  // Fifteen seconds is the age up to which takeTrade counts a trade as recent. The market is
  // loaded again at 09:31:55, so trades before 09:31:40 must stay silent.
  expect(alerted.filter(time => time < loadedAt - 15 * second)).toEqual([]);
});

test('a market that was replaced hears nothing more of its relay', async () => {
  const { market, live, wait } = await openFeed('2026-03-06T10:02', mnq);
  const old = market();
  live.stopMarket();
  const { feedCheckedAt, last } = old;
  await wait(10 * second);
  expect(old).toMatchObject({ feedCheckedAt, last });
});
