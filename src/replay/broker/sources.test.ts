/*
 * Runs replays from four sources against one simulated market and checks that they agree: the
 * historical service, the two brokers and local files. Each test gets a fresh world with a fixed
 * clock, and `fetch` is routed to in-process services. Timers are faked, so a load moves on only
 * while `loaded` advances the clock, and each load in these tests has to go through it. Expected
 * values come mostly from comparing sources with one another, not from stored prices.
 */
import { setMaxListeners } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectInProcess } from '../../../desk/in-process';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { sampleFiles } from '../../../desk/samples/samples';
import { createWorld, type ServiceWorld } from '../../../desk/world';
import { createIbkrReplayReader } from '../../feeds/relays/replay-reader';
import { calendarDay, minute } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import { candlesOf } from '../data/contexts';
import { loadLocalReplay } from '../data/load-local';
import { loadHistoricalReplay } from '../data/load-zirivez';
import { ReplaySecondIndex } from '../data/packed-seconds';
import { SameThread } from '../data/ticks/same-thread.fixture';
import type { EmptyReplay, ReplayData } from '../data/types';
import { type BrokerReplayRequest, loadBrokerReplay } from './load-broker';
import { createBrokerReaders } from './readers';

/**
 * Takes a day and a time of March 2026, such as "05T09:47".
 */
const at = (text: string) => replayStart(`2026-03-${text}`)!;
const { signal } = new AbortController();
// The histories of all units are read at once.
setMaxListeners(0, signal);
/**
 * An hour that lies a day before the faked present, so it is wholly closed.
 */
const range = { start: at('05T09:47'), minutes: 60, count: 60, signal };
/**
 * Reduces bars to their time, prices and volume, so that other fields can't make equal candles
 * differ.
 */
const prices = (bars: Iterable<Bar>) => [...bars].map(({ time, o, h, l, c, v }) => [time, o, h, l, c, v]);
let world: ServiceWorld;
let relays: ReturnType<typeof connectRelaysInProcess>;

beforeEach(() => {
  // Only the date and the timers are faked; promises still settle by themselves.
  vi.useFakeTimers({
    now: at('06T09:40'),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  world = createWorld({ at: '2026-03-06T09:40' });
  relays = connectRelaysInProcess(world);
  const service = connectInProcess(world);
  vi.stubGlobal('chrome', { storage: { session: { get: async () => ({}) } } });
  // The address alone decides who answers: the relays for paths with "/ibkr-", the historical
  // service for the others.
  vi.stubGlobal('fetch', (address: string, options: RequestInit) =>
    (address.includes('/ibkr-') ? relays : service).fetch(address, options),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Lets the clock run until a load is over. */
async function loaded(load: Promise<ReplayData | EmptyReplay>): Promise<ReplayData> {
  let isOver = false;
  const end = () => (isOver = true);
  // Both outcomes end the loop, and handling the rejection here keeps it from counting as
  // unhandled while the clock runs. The final `await` still throws it to the test.
  load.then(end, end);
  while (!isOver) await vi.advanceTimersByTimeAsync(250);
  return (await load) as ReplayData;
}

const contract = () => world.contracts.find('CON.F.US.ENQ.H26')!;
const fromZirivez = (more = {}) =>
  loaded(
    loadHistoricalReplay({ ...range, contract: contract(), token: world.tokens.issue('demo'), ...more }),
  );

/**
 * Loads from a broker with IBKR answered by the in-process relay and Rithmic by the world's tape.
 * `more` is spread last, so a test can replace even the readers.
 */
function fromBroker(more: Partial<BrokerReplayRequest>): Promise<ReplayData> {
  const readers = createBrokerReaders(
    createIbkrReplayReader({
      message: async body => (await relays.connector(body as never)) as Record<string, unknown>,
      storage: { get: async () => ({}) },
    }),
    async (_, from, to) =>
      world.tape.bars(world.contracts.instrument(contract().id)!, { ms: minute }, from, to, 20_000),
  );
  return loaded(
    loadBrokerReplay({
      ...range,
      ...readers,
      source: 'ibkr',
      instrument: 'NQ',
      frame: '1m',
      resolution: '1m',
      ...more,
    }),
  );
}

test('the same hour gives the same candles from every source, and none from after its start', async () => {
  // Serves as the reference for the other sources.
  const vevozudu = await fromZirivez();
  const streamed = await fromBroker({ resolution: '1s', progressive: true });
  // A streamed load stops after its first block of five minutes, which here has bars.
  expect(streamed.buffer!.end).toBe(range.start + 5 * minute);
  // Each block needs the clock to run, so it goes through `loaded`; the `then` only gives it the
  // result type it expects.
  while (!streamed.buffer!.done) await loaded(streamed.buffer!.next(signal).then(() => streamed));
  const byMinute = [await fromBroker({}), await fromBroker({ source: 'rithmic' })];
  // Local files are read in a worker, which this fixture replaces on the same thread.
  vi.stubGlobal('Worker', SameThread);
  const { name, content } = sampleFiles(world).find(({ name }) => name.includes('2_jours'))!;
  const files = [new File([...content()] as string[], name)];
  const local = (await loadLocalReplay({ ...range, contract: contract(), files, zone: 'NY' })) as ReplayData;

  const minutes = prices(candlesOf(vevozudu.bars, vevozudu.contexts.get('1m')!));
  expect(minutes).toHaveLength(60);
  // These two hold seconds, as the reference does, and are compared bar by bar; the broker's
  // minutes are compared with candles built from those seconds.
  for (const { bars } of [streamed, local]) expect(prices(bars)).toEqual(prices(vevozudu.bars));
  for (const { bars } of byMinute) expect(prices(bars)).toEqual(minutes);
  // Takes the last closed candle and the one still forming, if any, which are the two that meet
  // the start.
  const newest = ({ contexts }: ReplayData, key: string) => {
    const { history, current } = contexts.get(key)!;
    return prices([history.at(-1)!, ...(current ? [current] : [])]);
  };
  for (const data of [vevozudu, streamed, local, ...byMinute]) {
    // Replays loaded by the minute have no units of seconds to compare.
    for (const key of ['1m', '5m', '4h', '1d', ...(byMinute.includes(data) ? [] : ['1s', '30s'])])
      expect(newest(data, key), key).toEqual(newest(vevozudu, key));
    // The negated comparison also catches a candle whose `endTime` is missing, which `>` would let
    // through.
    for (const { history } of data.contexts.values())
      expect(history.filter(({ endTime }) => !(endTime! <= range.start))).toEqual([]);
  }
  expect(newest(byMinute[0], '1w')).toEqual(newest(vevozudu, '1w'));
  expect([vevozudu.unavailable, byMinute[0].unavailable]).toEqual([[], []]);
});

test('a start inside a minute leaves no hole in the candles that form around it', async () => {
  const whole = await fromZirivez();
  // The start is 09:47:30, in the middle of a minute.
  const halfway = { start: range.start + 30_000 };
  const streamed = await fromBroker({ ...halfway, resolution: '1s', progressive: true });
  for (const { contexts, bars } of [await fromZirivez(halfway), streamed]) {
    const begun = contexts.get('1m')!.current!;
    const rest = [...bars].filter(({ time }) => time < range.start + minute);
    // The begun candle holds the first half of the minute and the bars before 09:48 add the rest,
    // so together they must equal the whole candle of 09:47.
    expect(prices(candlesOf([begun, ...rest], contexts.get('1m')!))).toEqual(
      prices(candlesOf(whole.bars, whole.contexts.get('1m')!)).slice(0, 1),
    );
  }
  // Minute bars can't be split, so the replay begins with the bar of 09:47 and the history ends
  // exactly where that bar starts.
  for (const source of ['ibkr', 'rithmic'] as const) {
    const { bars, contexts } = await fromBroker({ ...halfway, source });
    expect([contexts.get('1m')!.history.at(-1)!.endTime, bars.at(0)!.time]).toEqual([
      range.start,
      range.start,
    ]);
  }
});

test('a rate limit is waited out once, for the bars and for the history before them', async () => {
  const path = '/History/retrieveBars';
  const retries: string[] = [];
  // One refusal must lead to one reported wait, although several histories are read at once.
  world.faults.set({ answers: [{ path, status: 429, times: 1 }] });
  const progress = (_: string, _block?: number, _total?: number, retry?: string) => {
    if (retry) retries.push(retry);
  };
  expect((await fromZirivez({ progress })).bars.length).toBeGreaterThan(1000);
  expect(retries).toEqual(['quota']);

  // The first answer is only delayed and the next thirteen are refused, so the refusals fall on
  // the histories, which must all still arrive.
  world.faults.set({
    answers: [
      { path, delay: 1, times: 1 },
      { path, status: 429, times: 13 },
    ],
  });
  expect((await fromZirivez()).unavailable).toEqual([]);
  // With a lasting server error after the first answer, the replay itself still loads and each
  // failed history is listed.
  world.faults.set({
    answers: [
      { path, delay: 1, times: 1 },
      { path, status: 500 },
    ],
  });
  expect((await fromZirivez()).unavailable).toHaveLength(15);
  // Two refusals from the beginning end the load with the status of the refusal.
  world.faults.set({ answers: [{ path, status: 429, times: 2 }] });
  await expect(fromZirivez()).rejects.toMatchObject({ status: 429 });
});

test('over ten days of VevozudU are packed, without a second lost or doubled between blocks', async () => {
  // Few bars keep this quick: one at each end of every range asked.
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    // Each block answers with a bar at both of its ends, so a gap or a repeat between blocks would
    // show in the times.
    const { startTime, endTime, limit } = JSON.parse(body);
    expect(limit).toBeLessThanOrEqual(20_000);
    return Response.json({
      success: true,
      bars: [startTime, endTime].map(t => ({ t, o: 2, h: 4, l: 1, c: 3, v: 5 })),
    });
  });
  // Beginning twelve days back and lasting eleven, the range is long and lies wholly in the past.
  const start = range.start - 12 * calendarDay;
  const { bars, long } = await fromZirivez({ start, minutes: 11 * 1440 });
  expect([long, bars instanceof ReplaySecondIndex]).toEqual([true, true]);
  // The expected times are 19,999 seconds apart. The last is 47 × 19,999 = 939,953 seconds after
  // the start, inside the 950,400 seconds of eleven days, and a 49th would fall outside.
  expect(prices(bars)).toEqual(
    Array.from({ length: 48 }, (_, at) => [start + at * 19_999_000, 2, 4, 1, 3, 5]),
  );
});

test('an expiry that IBKR does not know gives way to the next, unless the trader chose it', async () => {
  world.faults.set({ relays: { replayRefusal: 'contract' } });
  // The March contract leads on this day, so its refusal brings the June one. Deferring the days
  // keeps their reading out of this load.
  expect((await fromBroker({ deferDaily: true })).contract.name).toBe('NQM26');
  // With a chosen expiry, the same refusal reaches the caller.
  await expect(fromBroker({ expiry: 'CON.F.US.ENQ.H26' })).rejects.toThrow('Contrat inconnu');
});

test('a stock has its regular session only, and a failed history is a notice', async () => {
  // Replaces the reader of days only; the bars still come from the relay.
  const readDaily = () => Promise.reject(new Error('Refus.'));
  const data = await fromBroker({ instrument: 'QQQ', start: at('05T09:00'), readDaily });
  // The hour from 09:00 holds half an hour before the opening, which leaves 30 minute bars from
  // 09:30.
  expect([data.bars.length, data.bars.at(0)?.time]).toEqual([30, at('05T09:30')]);
  // The week's candle is there without the days and keeps to the session: from Monday's opening to
  // Friday's close.
  expect(data.contexts.get('1w')!.current).toMatchObject({ time: at('02T09:30'), endTime: at('06T16:00') });
  expect(data.notices).toEqual(['Historique Daily partiel · Refus.']);
});
