/*
 * Runs the connection and its chart against relays in the same process, under fake timers and with
 * `fetch` replaced. `open` builds the world, ties it to the faked clock and returns what a test
 * steers; faults set on that world make the relay misbehave. The tape is shared with the world, so
 * the candles shown can be compared with their source. The last test needs none of this and feeds
 * one reply straight to the merge.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SteeredTape } from '../../../desk/broker/steered-tape';
import type { FaultChange } from '../../../desk/faults';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { createWorld } from '../../../desk/world';
import { type ChartPicture, runChart } from './chart';
import { createCTraderConnection } from './connection';
import { mergeCTraderChart } from './series';

const at = '2026-03-06T09:40';
const tape = new SteeredTape();

function open(faults: FaultChange = {}) {
  vi.useFakeTimers({ now: Date.parse(`${at}-05:00`) });
  const world = createWorld({ at, tape });
  world.clock.now = Date.now;
  world.faults.set(faults);
  const relays = connectRelaysInProcess(world);
  const fetch = vi.fn(relays.fetch);
  vi.stubGlobal('fetch', fetch);
  const connection = createCTraderConnection({
    message: async request => relays.connector(request)!,
    access: async () => true,
    isOpen: () => true,
    changed() {},
  });
  return { world, connection, fetch };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the candles equal the tape, also across a new epoch', async () => {
  const { world, connection, fetch } = open();
  await connection.connectAutomatically();
  const end = new AbortController();
  let shown!: ChartPicture;
  const run = { symbol: connection.state().selected!, period: 'M1', signal: end.signal };
  // Not awaited, as the run goes on until `end` aborts it.
  void runChart(connection.chart, run, picture => (shown = picture));
  const expectTape = () => {
    // At most 420 closed candles plus the forming one.
    const bars = tape.bars({ offset: 0, volume: 'trades' }, { ms: 60_000 }, 0, Date.now(), 421);
    expect(shown.candles).toMatchObject(bars);
  };
  await vi.advanceTimersByTimeAsync(65_000);
  expectTape();
  expect(fetch.mock.calls.filter(([url]) => url.includes('history=1'))).toHaveLength(3);
  world.faults.set({ now: 'newEpoch' });
  await vi.advanceTimersByTimeAsync(1000);
  // A new epoch keeps none of the earlier candles, so the series is short until the history is
  // read again.
  expect(shown.candles).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1000);
  expectTape();
  end.abort();
});

test.each<[FaultChange['ctrader'], RegExp]>([
  [{ notReadOnly: true }, /n’a pas confirmé un compte cTrader en lecture seule/],
  [{ start: 'idle' }, /s’est arrêté avant la connexion/],
  [{ start: 'pending' }, /attend toujours/],
])('a relay with %o is not linked', async (ctrader, message) => {
  const { connection } = open({ ctrader });
  const attempt = connection.connectAutomatically();
  // Past the limit of 300 000 ms: the pending relay is given up after 167 pauses of 1800 ms, at
  // 300 600.
  await vi.advanceTimersByTimeAsync(302_000);
  expect(await attempt).toBe(false);
  expect(connection.state()).toMatchObject({
    health: 'disconnected',
    message: expect.stringMatching(message),
  });
});

test('a refused code is renewed by itself, but not twice within ten seconds', async () => {
  const { world, connection } = open();
  await connection.connectAutomatically();
  const request = { symbol: 'NDX', period: 'M5', history: false, signal: new AbortController().signal };
  // The first refusal links anew; the second comes about 100 ms later, within the pause of 10 000
  // ms, and leaves the link dropped.
  for (const health of ['stable', 'disconnected']) {
    world.faults.set({ now: 'recode' });
    await expect(connection.chart(request)).rejects.toThrow('a refusé l’accès');
    await vi.advanceTimersByTimeAsync(100);
    expect(connection.state().health).toBe(health);
  }
});

test('unsound candles and answers to other requests stay out of a series', () => {
  const bar = (time: number, more = {}) => ({ time, o: 2, h: 3, l: 1, c: 2, v: 5, ...more });
  const reply = {
    provider: 'ctrader',
    schema: 1,
    symbol: 'NDX',
    period: 'M1',
    epoch: 'a',
    volumeKind: 'ticks',
    bars: [bar(5), bar(1), bar(2, { h: 1 }), bar(3, { volumePending: true }), bar(4, { v: 0.5 }), bar(11)],
    current: bar(5),
  };
  // With the time at 10, the candle from 11 lies ahead; 2 has a high below its open, 3 is pending
  // and 4 has a fractional volume. The forming candle starts at 5 like the last closed one, so it
  // is dropped.
  const series = mergeCTraderChart(undefined, reply, 'NDX', 'M1', 10);
  expect(series).toMatchObject({ bars: [bar(1), bar(5)], current: undefined });
  expect(() => mergeCTraderChart(series, reply, 'NDX', 'M5', 10)).toThrow('ne correspond pas');
});
