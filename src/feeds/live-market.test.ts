/*
 * Runs the live market against a simulated service under fake timers and compares what it shows
 * with the trades of a shared tape. `openMarketAt` builds a world, puts its `fetch` and
 * `WebSocket` in place of the global ones and returns the live market with handles to the
 * service's clock, faults and tokens. A test starts `loadMarket` without awaiting it, since its
 * answers arrive just while the fake clock is advanced, then changes the world and looks at the
 * state. The first tests check bars, alerts and volume, mainly through `expectTrueBars`; the later
 * ones check retries, the choice of contract, the roll to the next expiry and reconnection.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../desk/clock';
import type { FaultChange } from '../../desk/faults';
import { connectInProcess, type Travel } from '../../desk/in-process';
import { type BarLength, Tape } from '../../desk/market/tape';
import { Random } from '../../desk/random';
import { createWorld } from '../../desk/world';
import { frames } from '../market-time/time/frames';
import { silentAlerts } from './alert-sink';
import { nasdaqIndexChoices } from './contracts/contract-choice';
import { createLiveMarket, type LiveMarketContext } from './live-market';
import { ibkrIndexContract } from './relays/ibkr-contracts';
import { ibkrEquityAsset } from './relays/ibkr-equities';
import type { AlertSink, LiveMarketState } from './types';

/**
 * Times are in milliseconds throughout, as `Date.now()` and the fake timers count them.
 */
const second = 1000;
const minute = 60 * second;
const mnq = { offset: 0, volume: 'mnq' } as const;
/** One for all tests: making its years of days takes a while. */
const tape = new Tape();

// Timers and `Date` are faked before the market exists, so refreshes and reconnections run only as
// far as a test advances them.
beforeEach(() => void vi.useFakeTimers());
// The clock and the stubbed globals belong to the whole process: left in place, they would reach
// into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A signed-in panel without a page, on the simulated market. */
function openMarketAt(
  at: string,
  { travel, alerts = {}, fast = 0 }: { travel?: Travel; alerts?: Partial<AlertSink>; fast?: number } = {},
) {
  // The clock is set twice. First it stands at `at`, then it moves on by `fast`, while the world
  // subtracts `fast` again. With `at` 10:31:00 and `fast` 20 s, the panel's clock reads 10:31:20
  // and the service still says 10:31:00. A negative `fast` gives a slow clock.
  vi.setSystemTime(newYorkTime(at));
  const world = { ...createWorld({ at, tokenMinutes: 600 }), tape };
  // The world keeps its time, whatever this computer's clock says.
  world.clock.now = () => Date.now() - fast;
  // This comes after `clock.now` is replaced, so the world's time stays at `at` through the jump.
  vi.setSystemTime(Date.now() + fast);
  const { open, fetch, WebSocket } = connectInProcess(world, travel);
  // The globals must be stubbed before `createLiveMarket` runs below, so that nothing made there
  // can hold on to the real ones.
  vi.stubGlobal('fetch', fetch);
  vi.stubGlobal('WebSocket', WebSocket);
  const stored: Record<string, unknown> = {};
  const context = {
    state: {
      token: world.tokens.issue('demo'),
      selectedChartFeed: 'zirivez',
      preferredContract: 'MNQ',
      contracts: [],
      favoriteContracts: new Set<string>(),
      market: undefined as LiveMarketState | undefined,
      replayMarket: undefined as object | undefined,
    },
    storage: {
      // Answers with an object holding the asked key, undefined when nothing was stored. Because
      // `stored` outlives a market, a second one made from the same context finds what the first
      // one wrote.
      get: async (key: string) => ({ [key]: stored[key] }),
      set: async (values: object) => void Object.assign(stored, values),
    },
    alerts: { ...silentAlerts, ...alerts },
    status: vi.fn(),
    // These callbacks do nothing because no test looks at them; those that are asserted on are
    // `vi.fn()` instead.
    observeLocalLevels() {},
    checkLimits() {},
    requestPanel() {},
    requestChart() {},
    showActiveContract: vi.fn(),
    rejectSession: vi.fn(),
    // The history reads this unit first and alone, the others after it by threes. Tests that
    // depend on this order replace it.
    chartFrame: () => '5m',
    // The count sets how far back daily bars are asked for when the service gives no forming bar:
    // 1.6 × 60 + 7 = 103 days.
    chartBarCount: () => 60,
  } as unknown as LiveMarketContext;
  return {
    ...world,
    open,
    stored,
    context,
    live: createLiveMarket(context),
    // A function, not a value: the state is replaced when a market is loaded again, and a kept
    // reference would show the old one.
    market: () => context.state.market!,
  };
}

type Session = ReturnType<typeof openMarketAt>;

/**
 * The day is given in days since it follows the trading session from 18:00, not a fixed span; the
 * other units are plain multiples of a minute.
 */
const lengthOf = ({ key, minutes }: { key: string; minutes?: number }): BarLength =>
  key === '1d' ? { days: 1 } : { ms: minutes! * minute };

/** Every bar of every unit is what its trades make, each trade counted once; `late` is the longest way of a trade, in ms. */
function expectTrueBars({ market }: Session, late = 20): void {
  // The fake clock stands still during the check, so one `now` holds for all units.
  const now = Date.now();
  for (const frame of frames.slice(1)) {
    const { closed, current, partial, loadedAt } = market().series.get(frame.key)!;
    const length = lengthOf(frame);
    // `start` opens the bar in which the last history read fell. Closed bars before it were
    // complete at that read and must match exactly; later ones may rest on the live feed alone and
    // are left out.
    const { start } = tape.bounds(length, loadedAt!);
    const settled = closed.filter(({ time }) => time < start);
    // The limit is one above the number of settled bars. Were a bar missing among them, the tape
    // would return one more than the series has, and the comparison would fail.
    const real = tape.bars(mnq, length, settled[0].time, start, settled.length + 1);
    expect(
      settled.map(({ time, o, h, l, c, v }) => ({ time, o, h, l, c, v })),
      frame.key,
    ).toEqual(real);
    // A forming bar marked `partial` does not claim to hold its trades from the start, so there is
    // nothing to compare it with.
    if (!current || partial) continue;
    const { end } = tape.bounds(length, current.time);
    // The bar as its trades up to and including `time` make it: the end is exclusive, hence the
    // added millisecond, and it is capped so that no trade of the next bar slips in.
    const formed = (time: number) => tape.bars(mnq, length, current.time, Math.min(time + 1, end), 1)[0];
    // A trade may be under way for up to `late` ms, so the true bar lies between what was traded
    // by `now - late` and what was traded by `now`.
    const [least, most] = [formed(now - late), formed(now)];
    // No trade of this bar is old enough to have surely arrived, so there is no lower bound.
    if (!least) continue;
    // Volume and high can only grow while a bar forms, the low can only fall. The sign turns the
    // low round so that the same two comparisons serve: with lows of 100 then 99, a shown 99.5
    // passes as -100 ≤ -99.5 ≤ -99.
    for (const [field, sign] of [
      ['v', 1],
      ['h', 1],
      ['l', -1],
    ] as const) {
      expect(sign * current[field]!, `${frame.key} ${field}`).toBeGreaterThanOrEqual(sign * least[field]);
      expect(sign * current[field]!, `${frame.key} ${field}`).toBeLessThanOrEqual(sign * most[field]);
    }
    // The close moves both ways and has no bounds. It must be the price that stood before the
    // window or one traded within it.
    const latest = tape.trades(mnq, now - late, now).map(({ price }) => price);
    expect([least.c, ...latest], `${frame.key} close`).toContain(current.c);
  }
}

/**
 * The faults that name this path hit the requests for bars and leave the list of contracts alone.
 */
const path = '/History/retrieveBars';

test('bars stay those of the trades through slow answers, cuts, refusals and silence', async () => {
  // A fixed seed draws the same delays on each run, so a failure can be repeated.
  const random = new Random(7);
  // The powers make most delays short and a few long: a draw of 0.5 gives a request about 228 ms,
  // one near 1 about 3 s. Frames take 5 to 155 ms.
  const travel = { request: () => 40 + 3000 * random.next() ** 4, frame: () => 5 + 150 * random.next() ** 3 };
  const dayEvents: { name: string; time: number }[] = [];
  // Keeps the alerts for a new high or low of the day, to be held against the tape below.
  const record: AlertSink['record'] = (_state, scope, name, _value, time) => {
    if (scope === '1 j' && name.startsWith('Nouveau')) dayEvents.push({ name, time });
  };
  const session = openMarketAt('2026-03-06T09:41', { travel, alerts: { record } });
  const { live, faults, market, open } = session;
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(40 * second);
  // Steps of 1.5 to 3.5 s do not keep to the 15 s beat of the refreshes, so the bars are checked
  // before, during and after a read.
  for (let i = 0; i < 40; i++) {
    await vi.advanceTimersByTimeAsync(1500 + 2000 * random.next());
    // 200 ms lies above the longest way of a frame, 155 ms; the default of 20 would reject trades
    // still under way.
    expectTrueBars(session, 200);
  }

  // The day's bar from its start at 18:00 the evening before up to `time`.
  const dayUntil = (time: number) => tape.bars(mnq, { days: 1 }, newYorkTime('2026-03-05T18:00'), time, 1)[0];
  for (const { name, time } of dayEvents) {
    const side = name === 'Nouveau high' ? 'h' : 'l';
    // A new high or low is genuine only if the day's extreme differs from that of 5 s earlier. One
    // raised merely because history was merged again would find both equal.
    expect(dayUntil(time + 1)[side], name).not.toBe(dayUntil(time - 5 * second)[side]);
  }

  const troubles: FaultChange[] = [
    { now: 'cut' },
    { answers: [{ path, status: 429, times: 1 }] },
    { now: 'close', answers: [{ path, status: 500, times: 5 }] },
    { hubs: { silent: true } },
    { answers: [{ path, answer: 'malformed', times: 7 }], now: 'junk' },
  ];
  // Each trouble lasts 50 s, over several refreshes, and 70 s of calm follow. That leaves room for
  // the 30 s wait after a 429 and for a refresh after it.
  for (const trouble of troubles) {
    faults.set(trouble);
    await vi.advanceTimersByTimeAsync(50 * second);
    faults.clear();
    await vi.advanceTimersByTimeAsync(70 * second);
    // One open connection, not just a ready feed: a reconnection that left its old socket behind
    // would have its trades counted twice.
    expect([market().feedReady, open.size]).toEqual([true, 1]);
    expectTrueBars(session, 200);
  }
});

test('the seconds that a lagging service had not yet told are asked for again', async () => {
  const session = openMarketAt('2026-03-06T09:41');
  void session.live.loadMarket();
  await vi.advanceTimersByTimeAsync(20 * second);
  const stalled = Date.now();
  // The service's time stops while the panel's goes on. Its answers then end at `stalled`, and the
  // next request for seconds has to start from the newest bar received, not from the time of
  // asking.
  session.clock.now = () => stalled;
  // With the trades lost on the hub as well, only the history can fill these seconds.
  session.faults.set({ hubs: { loseTrades: true } });
  await vi.advanceTimersByTimeAsync(30 * second);
  session.clock.now = () => Date.now();
  await vi.advanceTimersByTimeAsync(second);
  // The fault outlasts the clock's return by a second, so the hub does not deliver the stalled
  // stretch after all.
  session.faults.clear();
  await vi.advanceTimersByTimeAsync(70 * second);
  expectTrueBars(session);
});

test('a minute that ends while its history is asked for a second time counts no trade twice', async () => {
  const session = openMarketAt('2026-03-06T09:41');
  // With the minute as the chart's unit, its request is the first of a refresh and meets the two
  // prepared answers.
  session.context.chartFrame = () => '1m';
  void session.live.loadMarket();
  await vi.advanceTimersByTimeAsync(40 * second);
  // The refresh of 9:41:46 fails after 11 s, at 9:41:57, and the request without a forming bar is
  // answered 5 s later, at 9:42:02. By then the 9:41 bar has ended and may hold trades after
  // 9:41:46, which also wait in `pendingVolume`. It must be dropped, or they would count twice.
  const answers = [
    { path, status: 500, delay: 11 * second, times: 1 },
    { path, delay: 5 * second, times: 1 },
  ];
  session.faults.set({ answers });
  await vi.advanceTimersByTimeAsync(25 * second);
  // Both prepared answers were used up; otherwise the case would not have occurred and the check
  // below would prove nothing.
  expect(session.faults.answers.map(({ times }) => times)).toEqual([0, 0]);
  expectTrueBars(session);
});

test('the trades between the first bars and the start of the feed are not missing', async () => {
  // Slow requests and frames widen the gap between the chart's first read and the start of the
  // feed.
  const session = openMarketAt('2026-03-06T09:32', { travel: { request: () => 600, frame: () => 250 } });
  void session.live.loadMarket();
  await vi.advanceTimersByTimeAsync(6 * second);
  const volume = (key: string) => session.market().series.get(key)!.current!.v;
  // At 9:32 both bars began at 9:30, so their volumes must agree. The 5-minute bar is read first,
  // before the feed is there, and without its second read it would lack the trades in between.
  expect(volume('5m')).toBe(volume('15m'));
});

test('a clock that is fast or slow costs the minute candles no alert', async () => {
  // The minute in which the market is opened is left out; comparing begins with the first candle
  // seen from its start.
  const from = newYorkTime('2026-03-06T10:32');
  async function alertsWith(fast: number) {
    const raised: string[] = [];
    const record: AlertSink['record'] = (_state, scope, name, value, time) => {
      // The refresh that opens a candle comes a moment after its start.
      if (scope === '1 min' && time >= from && time % minute > 2 * second)
        raised.push(`${time} ${name} ${value}`);
    };
    // Only the panel's clock is off. Taken at its word, a clock 20 s fast would open the 10:32
    // candle at 10:31:40.
    const { live } = openMarketAt('2026-03-06T10:31', { alerts: { record }, fast });
    void live.loadMarket();
    await vi.advanceTimersByTimeAsync(3 * minute);
    // The three runs share the timers and the globals, so each market is stopped before the next
    // one sets the clock back.
    live.stopMarket();
    return raised.filter(alert => /Nouveau|Open/.test(alert));
  }
  const right = await alertsWith(0);
  // Guards against three nearly empty lists that would agree without showing anything.
  expect(right.length).toBeGreaterThan(20);
  // The strings hold time, name and value, so the alerts must also carry the market's time instead
  // of the computer's.
  for (const fast of [20 * second, -20 * second]) expect(await alertsWith(fast), `${fast}`).toEqual(right);
});

test('the day ends at 17:00 and the next one begins at 18:00', async () => {
  const session = openMarketAt('2026-03-05T16:59');
  void session.live.loadMarket();
  await vi.advanceTimersByTimeAsync(30 * second);
  const days = () => session.market().series.get('1d')!;
  // Kept before the close, to show that the same day moves from `current` to `closed`.
  const today = days().current!;
  expect(today.time).toBe(newYorkTime('2026-03-04T18:00'));
  // The close is called by hand with 17:00 as its time, though the clock has only reached
  // 16:59:30.
  session.live.closeLiveDayAndUpdate(session.market(), newYorkTime('2026-03-05T17:00'));
  expect([days().current, days().closed.at(-1)]).toEqual([undefined, today]);

  // Setting the time fires no timers, so the hour's break is skipped without running its
  // refreshes; the 90 s after it pass 18:00.
  vi.setSystemTime(newYorkTime('2026-03-05T18:00') - 5 * second);
  await vi.advanceTimersByTimeAsync(90 * second);
  expect(days().current?.time).toBe(newYorkTime('2026-03-05T18:00'));
  expectTrueBars(session);
});

test('the volume since the open is whole after a late start, a cut and a reload of the page', async () => {
  const first = openMarketAt('2026-03-06T00:20');
  void first.live.loadMarket();
  await vi.advanceTimersByTimeAsync(30 * second);
  first.faults.set({ now: 'cut' });
  await vi.advanceTimersByTimeAsync(30 * second);
  first.live.stopMarket();
  await vi.advanceTimersByTimeAsync(30 * second);

  // The page is gone; what it stored is found by the next one.
  const next = createLiveMarket(first.context);
  // The new market takes over the same context, so `first.market()` below shows its state and not
  // that of the stopped one.
  void next.loadMarket();
  await vi.advanceTimersByTimeAsync(30 * second);
  const now = Date.now();
  const profile = first.market().sessionVolume!.lastProfile(now)!;
  // The sum over the price steps is the volume of the session as the profile knows it.
  const total = profile.tradedTicks().reduce((sum, tick) => sum + profile.volumeAtTick(tick), 0);
  const [day] = tape.bars(mnq, { days: 1 }, newYorkTime('2026-03-05T18:00'), now + 1, 1);
  // Nothing counts twice; of the seconds in which the trades stopped and began again a little is missing.
  expect(total).toBeLessThan(day.v + 0.01);
  // The upper bound allows only for rounding in the sum; this one allows for up to 100 contracts
  // lost around the cut and the reload.
  expect(total).toBeGreaterThan(day.v - 100);
  expect(profile).toMatchObject({ live: true, estimated: true, partial: true });
});

test.each<[string, FaultChange['answers'], RegExp, number | undefined]>([
  [
    'a busy service',
    [{ status: 429, times: 1 }],
    /^VevozudU · Catalogue des contrats · limite API atteinte \(HTTP 429\)\. Nouvelle tentative dans 30 s\.$/,
    30,
  ],
  [
    'a refused access',
    [{ status: 403 }],
    /accès refusé \(HTTP 403\)\. Vérifie l’accès API dans VevozudU\.$/,
    undefined,
  ],
  [
    'a refusal with a code',
    [{ errorCode: 2, times: 1 }],
    /requête refusée \(code VevozudU 2\)\. Nouvelle tentative dans 15 s\.$/,
    15,
  ],
  ['no usable answer', [{ answer: 'malformed', times: 1 }], /requête interrompue|chargement impossible/, 15],
])('%s is told, and the market loaded again in time', async (_, answers, message, wait) => {
  // Each row's faults name no path, so they meet the first request, that for the contracts. An
  // undefined `wait` means that no retry is due.
  const { live, faults, context, market } = openMarketAt('2026-03-06T10:05');
  faults.set({ answers });
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(20);
  expect(context.status).toHaveBeenLastCalledWith(expect.stringMatching(message), 'warn');
  // Stops just short of the retry: with 15 s this is 20 + 14 950 = 14 970 ms after the start, and
  // the next second passes it. Without a retry, ten minutes go by and the contract is still
  // missing.
  await vi.advanceTimersByTimeAsync((wait ?? 600) * second - 50);
  expect(market().contract).toBeUndefined();
  await vi.advanceTimersByTimeAsync(second);
  // `wait && 'MNQH6'` is undefined for the refused access, so that row expects no contract even
  // now.
  expect(market().contract?.name).toBe(wait && 'MNQH6');
});

test.each([{ status: 429 }, { answer: 'silence' }] as const)(
  'a renewed session keeps its contract while the list answers %j, then goes on to the next expiry',
  async fault => {
    const { live, faults, contracts, market } = openMarketAt('2026-03-06T10:05');
    void live.loadMarket();
    await vi.advanceTimersByTimeAsync(5 * second);
    // Taken out before the reload, which replaces the state.
    const { contract } = market();
    faults.set({ answers: [{ ...fault, path: '/Contract/available', times: 1 }] });
    // The service now names June as the active expiry, but its list fails once, so the panel
    // cannot learn of it at first.
    for (const one of contracts.available)
      if (one.symbolId === 'F.US.MNQ') one.activeContract = one.name === 'MNQM6';
    void live.loadMarket();
    await vi.advanceTimersByTimeAsync(2.5 * second);
    // Until the list is answered the known contract stays, so the chart is not left empty by a
    // failed request.
    expect([contract?.name, market().contract?.name]).toEqual(['MNQH6', 'MNQH6']);
    await vi.advanceTimersByTimeAsync(minute);
    expect(market()).toMatchObject({ contract: { name: 'MNQM6' }, feedReady: true });
  },
);

test('the chart stays on the expiry of an open position until the trader chooses for himself', async () => {
  const { live, context, market } = openMarketAt('2026-03-06T10:05');
  // `openContracts` reads this variable at each call, so assigning it later acts like a position
  // being opened.
  let open: string[] = [];
  const leaveContract = vi.fn();
  Object.assign(context, { openContracts: () => open, leaveContract });
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(5 * second);
  expect(leaveContract).not.toHaveBeenCalled();
  const june = context.state.contracts.find(({ name }) => name === 'MNQM6')!;
  open = [june.id];
  live.followExpiry();
  await vi.advanceTimersByTimeAsync(5 * second);
  // A second look with nothing new must leave the chart where it is.
  live.followExpiry();
  expect(market().contract).toBe(context.state.contracts.find(({ id }) => id === june.id));
  void live.selectMainContract('MNQ');
  await vi.advanceTimersByTimeAsync(5 * second);
  // The June position is still open here. His own choice of MNQ outweighs it, so this look must
  // not move the chart back.
  live.followExpiry();
  expect(market().contract?.name).toBe('MNQH6');
  // What is armed for the shown contract ends when the chart moves by itself, not at his own choice.
  expect(leaveContract).toHaveBeenCalledOnce();
});

test.each([
  ['ibkr', 'MNQ', 'MNQM6'],
  ['rithmic', 'MNQ', 'MNQM6'],
  ['ibkr', 'CON.F.US.MNQ.M26', 'MNQM6'],
  ['ibkr', 'NQ', 'NQH6'],
] as const)(
  'a chart fed by %s stays on what the trader trades or has chosen: %s',
  async (feed, choice, name) => {
    // Only the plain MNQ leaves the expiry open. A named contract stays as chosen, and an MNQ
    // position says nothing about NQ.
    const { live, context, market } = openMarketAt('2026-03-06T10:05');
    const june = 'CON.F.US.MNQ.M26';
    let open: string[] = [];
    const start = vi.fn();
    const symbols = ['MNQH6', 'MNQM6', 'NQH6'].map(symbol => ({ symbol }));
    context.openContracts = () => open;
    context.relays = {
      ibkr: {
        // Takes the first index that knows the id; the empty list drops the others, and an unknown
        // id gives undefined.
        knownContract: id => nasdaqIndexChoices.flatMap(index => ibkrIndexContract(index, id) ?? []).at(0),
        contracts: async () => [],
        start,
      },
      rithmic: { contracts: async () => symbols, start },
    };
    Object.assign(context.state, { selectedChartFeed: feed, preferredContract: choice, contracts: [] });
    void live.loadMarket();
    await vi.advanceTimersByTimeAsync(second);
    // The position is read only after the chart has begun.
    open = [june];
    live.followExpiry();
    await vi.advanceTimersByTimeAsync(second);
    expect(market().contract?.name).toBe(name);
    live.followExpiry();
    // One start for the load and, for MNQ, one for the move to June. The repeated look adds none.
    expect(start).toHaveBeenCalledTimes(choice === 'MNQ' ? 2 : 1);
  },
);

const [march, june] = ['CON.F.US.MNQ.H26', 'CON.F.US.MNQ.M26'];
/**
 * Four looks around the roll: a minute before Sunday's opening, the opening that begins Monday's
 * trading day, the middle of that day, and the start of Tuesday's.
 */
const beforeRoll = '2026-03-15T17:59';
const atRoll = '2026-03-15T18:00';
const monday = '2026-03-16T11:00';
const nextDay = '2026-03-16T18:00';

/**
 * A row of the table below. Without other entries it is MNQ on the `ibkr` feed with no position
 * and no replay; `shown` holds one name for each of the four moments.
 */
interface Rolled {
  choice?: string;
  feed?: 'ibkr' | 'rithmic';
  /** The trader has picked the choice in this window's list. */
  picked?: boolean;
  /** The contracts with an open position from a moment on. */
  open?: Record<string, string[]>;
  /** Until then a replay runs. */
  replayUntil?: string;
  /** What the chart shows at the four moments. */
  shown: string[];
}

// The third Friday of March 2026 is the 20th: the June expiry leads from the trading day of Monday the 16th on.
test.each<[string, Rolled]>([
  ['MNQ goes on to the next expiry', { shown: ['MNQH6', 'MNQM6', 'MNQM6', 'MNQM6'] }],
  ['so it does once it was picked', { picked: true, shown: ['MNQH6', 'MNQM6', 'MNQM6', 'MNQM6'] }],
  ['NQ, too', { choice: 'NQ', shown: ['NQH6', 'NQM6', 'NQM6', 'NQM6'] }],
  ['and Rithmic’s list', { feed: 'rithmic', shown: ['MNQH6', 'MNQM6', 'MNQM6', 'MNQM6'] }],
  [
    'an open position keeps its expiry until the day after its end',
    { open: { [beforeRoll]: [march], [monday]: [] }, shown: ['MNQH6', 'MNQH6', 'MNQH6', 'MNQM6'] },
  ],
  [
    'an open position keeps it also once MNQ was picked',
    {
      picked: true,
      open: { [beforeRoll]: [march], [monday]: [] },
      shown: ['MNQH6', 'MNQH6', 'MNQH6', 'MNQM6'],
    },
  ],
  [
    'of two positions the shown one stays',
    { open: { [beforeRoll]: [june, march] }, picked: true, shown: ['MNQH6', 'MNQH6', 'MNQH6', 'MNQH6'] },
  ],
  [
    'a position that is read late brings its expiry back',
    { picked: true, open: { [monday]: [march] }, shown: ['MNQH6', 'MNQM6', 'MNQH6', 'MNQH6'] },
  ],
  ['a chosen expiry stays', { choice: march, picked: true, shown: ['MNQH6', 'MNQH6', 'MNQH6', 'MNQH6'] }],
  ['a stock stays', { choice: 'IBKR.STK.AAPL', shown: ['AAPL', 'AAPL', 'AAPL', 'AAPL'] }],
  [
    'a running replay stays, and its end is a new look',
    { replayUntil: monday, shown: ['MNQH6', 'MNQH6', 'MNQM6', 'MNQM6'] },
  ],
])('at the roll of the contracts %s', async (_, { choice = 'MNQ', feed = 'ibkr', picked, open, ...rest }) => {
  const { live, context, market } = openMarketAt('2026-03-13T15:00');
  const start = vi.fn();
  const contracts = async () => ['MNQH6', 'MNQM6', 'NQH6'].map(symbol => ({ symbol }));
  const knownContract = (id: string) =>
    ibkrEquityAsset(id) ?? nasdaqIndexChoices.flatMap(index => ibkrIndexContract(index, id) ?? []).at(0);
  context.relays = { ibkr: { knownContract, contracts, start }, rithmic: { contracts, start } };
  Object.assign(context.state, { selectedChartFeed: feed, preferredContract: choice, contracts: [] });
  let held: string[] = [];
  context.openContracts = () => held;
  // The two ways in differ in what they tell: a pick is the trader's own act in this window, a
  // load merely takes up the stored preference.
  void (picked ? live.selectMainContract(choice) : live.loadMarket());
  await vi.advanceTimersByTimeAsync(second);
  const { state } = context as { state: { replayMarket?: object } };
  if (rest.replayUntil) state.replayMarket = {};

  let loads = 1;
  const shown: string[] = [];
  for (const moment of [beforeRoll, atRoll, monday, nextDay]) {
    vi.setSystemTime(newYorkTime(moment));
    // A row names only the changes, so positions last until the next entry. `??` lets an empty
    // list through, which is how a position ends.
    held = open?.[moment] ?? held;
    if (rest.replayUntil === moment) state.replayMarket = undefined;
    // Three looks at each moment show that the choice settles and does not swing between two
    // expiries.
    for (let look = 0; look < 3; look++) {
      live.followExpiry();
      await vi.advanceTimersByTimeAsync(second);
    }
    shown.push(market().contract!.name);
    // The extra load is made only at the roll and only with a position, where choosing afresh
    // could lose the kept expiry.
    if (moment !== atRoll || !held.length) continue;
    // A load for another reason changes nothing for a position.
    await live.loadMarket();
    expect(market().contract!.name).toBe(shown.at(-1));
    loads++;
  }
  expect(shown).toEqual(rest.shown);
  // Each load cuts the prices off for a moment: there is none without another contract.
  const changes = shown.filter((name, at) => at > 0 && name !== shown[at - 1]).length;
  // A position read late shows H6, M6, H6, H6: two changes and the first load make three starts.
  expect(start).toHaveBeenCalledTimes(loads + changes);
});

test('VevozudU’s list is asked again when a trading day begins', async () => {
  const { live, market } = openMarketAt('2026-03-15T17:59');
  void live.loadMarket();
  // The first look falls at 17:59:50, the second at 18:00:45, in the new trading day. The
  // service's list decides here, so June appears only if it is asked again.
  for (const name of ['MNQH6', 'MNQM6']) {
    await vi.advanceTimersByTimeAsync(50 * second);
    live.followExpiry();
    await vi.advanceTimersByTimeAsync(5 * second);
    expect(market().contract?.name).toBe(name);
  }
});

test('a refused session is reported with its own token; without one there is no market', async () => {
  const { live, tokens, context, market } = openMarketAt('2026-03-06T10:05');
  // Kept now, because the report must name the token that was refused. The mocked `rejectSession`
  // does not clear it, so the test removes it itself further down.
  const { token } = context.state;
  tokens.endAll();
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(20);
  expect(context.rejectSession).toHaveBeenCalledWith(token);
  Object.assign(context.state, { token: undefined });
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(20);
  expect(market()).toBeUndefined();
  expect(context.status).toHaveBeenLastCalledWith('Choisis un flux ou lance un Replay.');
});

test('a lost hub is asked again after 2, 4, 8, 16 and 30 s, and after 2 s once it was ready', async () => {
  const { live, faults, context, market } = openMarketAt('2026-03-06T10:05');
  void live.loadMarket();
  await vi.advanceTimersByTimeAsync(5 * second);
  const closes: number[] = [];
  // Set before the cut, so that the first loss is noted too and the waits can be measured from it.
  vi.mocked(context.status).mockImplementation(message => {
    if (message.endsWith(' · reconnexion en cours')) closes.push(Date.now());
  });
  faults.set({ now: 'cut', hubs: { refuseHandshake: true } });
  // Read right after the cut, before time moves on: what only the feed can keep complete, such as
  // the forming 30 s candle and the order book, is dropped at once.
  const { series, feedReady, depth } = market();
  expect([feedReady, series.get('tick')!.reset, series.get('30s')!.current, depth!.bid.size]).toEqual([
    false,
    true,
    undefined,
    0,
  ]);
  // The six waits add up to 90 s, so 95 s hold seven losses.
  await vi.advanceTimersByTimeAsync(95 * second);
  const waits = closes.slice(1).map((time, i) => Math.round((time - closes[i]) / second));
  expect(waits).toEqual([2, 4, 8, 16, 30, 30]);
  faults.clear();
  // The next try is due 120 s after the cut and this reaches 125 s. Once the hub is ready, the
  // delay starts again at 2 s.
  await vi.advanceTimersByTimeAsync(30 * second);
  expect([market().feedReady, market().retryDelay]).toEqual([true, 2000]);
});
