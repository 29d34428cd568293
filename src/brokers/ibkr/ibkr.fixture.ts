/*
 * Opens a complete IBKR trading window for tests, with the real accounts client, core, limits and
 * risk profiles running against a simulated relay. All time is vitest's fake clock, so whatever
 * waits on a timer stands still until a test moves it through wait or settled. openIbkr replaces
 * the browser's globals, builds the parts, links the relay and only then returns them with helpers
 * to send orders and set risk.
 */
import { onTestFinished, vi } from 'vitest';
import { SteeredTape } from '../../../desk/broker/steered-tape';
import { newYorkTime } from '../../../desk/clock';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { createWorld } from '../../../desk/world';
import type { LiveMarketState } from '../../feeds/types';
import type { BiasReader } from '../../journal/outlook/types';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { ibkrKey } from '../../trading/accounts/account-key';
import { createLimitWatch } from '../../trading/risk/limits/limit-watch';
import { createRiskProfiles } from '../../trading/risk/limits/profiles';
import type { RiskConfig } from '../../trading/risk/types';
import { createLocks } from '../../trading/zirivez/trading.fixture';
import { holdingIn } from './account/holdings';
import { createIbkrLimits } from './account/limits';
import { createIbkrAccounts } from './accounts';
import { createIbkrCore } from './core';
import { direct } from './orders/direct';
import { relayFuture } from './snapshot';
import type { DirectOrder } from './types';

/** The chart's account, in US dollars, and a linked one in Canadian dollars. */
export const [leader, follower] = ['DU4100112', 'DU4100113'];

/** An operation that stays wanted. */
export const always = () => true;

/**
 * Shared by all windows opened from this module, so openIbkr straightens it before building a
 * world on it.
 */
const tape = new SteeredTape();
/**
 * The async form also lets promise callbacks run between timers, which chained requests need.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Lets the time pass until something has ended. */
async function settled<Value>(work: Promise<Value>): Promise<Value> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  // Both endings stop the loop; a failure still reaches the caller through the returned promise.
  work.then(end, end);
  // Time moves in steps of 10 ms, so work that takes 25 ms returns at 30, and even finished work
  // costs one step. Work that waits for a review answer keeps this looping until someone gives it.
  while (!isOver) await wait(10);
  return work;
}

/** A window that trades MNQ at the simulated IBKR relay, with real risk profiles and their watch. */
export async function openIbkr(at = '2026-03-06T10:00') {
  vi.useFakeTimers({ now: newYorkTime(at) });
  // Registered before the stubs are set, so they are undone even if the setup fails halfway.
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  // The platform's time limits don't follow this clock.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => {
    const limit = new AbortController();
    // The reason is a TimeoutError, as with the platform's own signal, so callers can tell it from
    // other aborts.
    setTimeout(() => limit.abort(new DOMException('', 'TimeoutError')), ms);
    return limit.signal;
  });
  tape.straighten();
  const world = createWorld({ at, tape });
  const relays = connectRelaysInProcess(world);
  const { ibkr: relay } = world.relayBrokers;
  const price = world.broker.hold();
  const session = createMemoryArea();
  const granted = async () => true;
  vi.stubGlobal('fetch', relays.fetch);
  vi.stubGlobal('navigator', { locks: createLocks() });
  vi.stubGlobal('chrome', { storage: { session }, permissions: { contains: granted, request: granted } });

  const page = {
    answer: undefined as ((yes: boolean) => void) | undefined,
    alarms: [] as string[],
    reports: [] as string[],
  };
  // Answers an open review with no; before the first review it does nothing.
  const dismissReview = () => page.answer?.(false);
  const profiles = createRiskProfiles(createMemoryArea(), () => {});
  const watch = createLimitWatch({ profiles, dismissReview, warn() {} });
  // The accounts need a listener before the limits and core exist. The arrow passed as changed
  // reads this variable at each call, so the later assignment takes effect.
  let follow = () => {};
  const accounts = createIbkrAccounts({
    session,
    health: { set() {} },
    // With the dialog closed, the client ignores any ticket and reads for the watched account.
    isOpen: () => false,
    changed: () => follow(),
  });
  const contract = { name: relay.mnq, tickSize: 0.25, tickValue: 0.5 };
  const bias = () => ({ direction: -1, strength: 'strong', label: 'Baissier' });
  const core = createIbkrCore(accounts, {
    profiles,
    dismissReview,
    chartAccount: () => leader,
    microObjection: () => undefined,
    changed() {},
    review: () =>
      new Promise(resolve => {
        // The operation waits until a test calls page.answer. A second review replaces the first
        // one's resolver.
        page.answer = resolve;
      }),
    market: () => ({ contract }) as LiveMarketState,
    orderMarket: () => ({ price, source: () => undefined, bias: () => bias as BiasReader }),
    storage: createMemoryArea(),
    alarm: text => void page.alarms.push(text),
    report: (_, { text }) => void page.reports.push(text),
  });
  const limits = createIbkrLimits(core, {
    // The page’s picker has no account that TWS doesn’t name.
    watched: () => [leader, follower].filter(id => accounts.summary().accounts.includes(id)),
    watch: watch.watch,
    check: watch.check,
  });
  limits.sync();
  // Limits are brought up to date before they are checked.
  follow = () => {
    limits.sync();
    core.dangers.follow();
    watch.check();
  };
  setInterval(follow, 1000);
  // Set before linking, so that reads already ask for this account and contract.
  accounts.watchAccount(leader, relay.mnq, [follower]);
  await settled(accounts.connectRelay(relays.state.running.get(8765)!.code));
  // Exists only once the link has brought a snapshot, hence after the wait above.
  const instrument = relayFuture(accounts.snapshot(), relay.mnq)!;
  const target = { account: leader, instrument };
  const send = (order: Partial<DirectOrder> = {}) =>
    direct(core, target, { side: 'BUY', type: 'MKT', quantity: 1, ...order }, always, 'open');
  // Stamped by the fake clock at each call, so it is current whenever it is read.
  const quote = () => ({ price, time: Date.now() });

  return {
    core,
    world,
    relays,
    relay,
    page,
    price,
    instrument,
    send,
    quote,
    wait,
    settled,
    profiles,
    faults: world.faults,
    broker: world.broker,
    target,
    held: () => holdingIn(accounts.snapshot(), leader, instrument.conId),
    /** Buys one contract with a target 20 points above and a stop 30 below. */
    async buyProtected() {
      // At 0.50 dollars per 0.25 tick a point is worth 2 dollars: the target is 40 dollars away,
      // the stop 60.
      const tier = { quantity: 1, target: price + 20, stop: price - 30 };
      const result = await settled(send({ entryBrackets: [tier], readReference: quote }));
      // Leaves time for later reads, so that held can show the new position.
      await wait(900);
      return result;
    },
    async setRisk(config: Partial<RiskConfig>, account = leader): Promise<void> {
      // Loaded first, because the save below merges the given fields into the current profile.
      await settled(profiles.load(ibkrKey(account)));
      await settled(
        profiles.save(ibkrKey(account), { ...profiles.profile(ibkrKey(account)).config, ...config }),
      );
    },
  };
}
