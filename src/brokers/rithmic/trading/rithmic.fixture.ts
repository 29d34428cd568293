/*
 * Builds a trading window on a simulated relay, all within the test's process and on fake time.
 * `openRithmic` sets the clock, the world and the global stubs first, then opens a window and
 * saves its risk settings. Nothing moves by itself: timers run only while `wait` or `settled`
 * advances them. Windows opened from one call share the relay, the session and the local storage.
 */
import { vi } from 'vitest';
import { SteeredTape } from '../../../../desk/broker/steered-tape';
import { newYorkTime } from '../../../../desk/clock';
import { connectRelaysInProcess } from '../../../../desk/relays/in-process';
import { createWorld } from '../../../../desk/world';
import type { BiasReader } from '../../../journal/outlook/types';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createLimitWatch } from '../../../trading/risk/limits/limit-watch';
import { defaultRisk } from '../../../trading/risk/limits/limits';
import { createRiskProfiles } from '../../../trading/risk/limits/profiles';
import type { RiskConfig } from '../../../trading/risk/types';
import { createLocks } from '../../../trading/zirivez/trading.fixture';
import { createRithmicConnection } from '../connection';
import type { RithmicOrderRequest } from '../rows';
import { createRithmicCore } from './core';
import { transmitRithmicOrder } from './entries';
import { watchedRithmicAccount } from './guards';
import { manageRithmicAccount } from './management';

/**
 * Shared by all tests of a module, hence straightened at each `openRithmic`: the moves of one test
 * would otherwise reach the next.
 */
const tape = new SteeredTape();

/** The account of the tests, by its id and by its key. */
export const id = 'LT-50K-7781';
export const key = `rithmic:LucidTrading:${id}`;

/** Lets the time pass. */
export const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Lets the time pass until some work has ended. */
export async function settled<Result>(work: Promise<Result>): Promise<Result> {
  let isDone = false;
  void work.finally(() => (isDone = true));
  // Awaiting the work alone would hang, as its timers are fake. Time goes on in steps of 5 ms, and
  // without end if the work never settles.
  while (!isDone) await wait(5);
  return work;
}

const bearish = () => ({ direction: -1, strength: 'strong', label: 'Baissier fort' });

/** One window that trades an account of a simulated Rithmic relay; `openWindow` opens more on the same storage. */
export async function openRithmic(
  config: Partial<RiskConfig> = {},
  { confirms = false, at = '2026-03-06T10:00' } = {},
) {
  // Must come before the world and the windows, so that the timers they set are fake ones. The
  // world starts at the same `at` as the clock.
  vi.useFakeTimers();
  vi.setSystemTime(newYorkTime(at));
  tape.straighten();
  const world = createWorld({ at, tape });
  const relays = connectRelaysInProcess(world);
  vi.stubGlobal('fetch', relays.fetch);
  vi.stubGlobal('navigator', { locks: createLocks() });
  const [session, local] = [createMemoryArea(), createMemoryArea()];
  const { rithmic } = world.relayBrokers;

  async function openWindow() {
    const health = { set() {}, failed() {} };
    const connection = createRithmicConnection({ session, health, changed() {} });
    // A second window links the relay that the session remembers.
    await wait(0);
    // Only a window that finds no link in the session uses the running relay's code.
    if (!connection.connected)
      await connection.connect(8766, relays.state.running.get(8766)!.code, Promise.resolve(true));
    const profiles = createRiskProfiles(local, () => {});
    await profiles.profile(key).loaded;
    const limits = createLimitWatch({ profiles, dismissReview() {}, warn() {} });
    const alarm = vi.fn();
    const report = vi.fn();
    // Names `core` before it exists, so it may run only once `createRithmicCore` has returned.
    function changed(): void {
      limits.check();
      core.dangers.follow();
    }
    const core = createRithmicCore({
      connection,
      profiles,
      alarm,
      changed,
      storage: local,
      guarded: () => [key],
      // With the default `confirms` of false, a review is always declined.
      review: async () => confirms,
      dismissReview() {},
      report,
      market: () => undefined,
      orderMarket: () => ({ source: () => undefined, bias: () => bearish as BiasReader }),
    });
    limits.watch(watchedRithmicAccount(core, key));
    // Stands in for the regular round of a window: a wait of 2500 ms holds at least two of them.
    setInterval(() => {
      core.state.watch([key]);
      changed();
    }, 1000);
    const order = (more: Partial<RithmicOrderRequest> = {}) => {
      const request = { symbol: rithmic.mnq, side: 'BUY', type: 'MARKET', quantity: 1, ...more } as const;
      return settled(transmitRithmicOrder(core, key, request, () => true));
    };
    // Not settled, so that a test can act while the click is still under way; `manage` waits for
    // its end.
    const click = (action: 'flat' | 'reverse') =>
      manageRithmicAccount(core, key, rithmic.mnq, action, () => true);
    return {
      core,
      profiles,
      alarm,
      report,
      order,
      click,
      manage: (action: 'flat' | 'reverse') => settled(click(action)),
    };
  }

  const first = await openWindow();
  // What `config` names replaces the default limits; the rest stays as in `defaultRisk`.
  await first.profiles.save(key, { ...defaultRisk, ...config });
  return { ...world, ...first, session, rithmic, openWindow, price: world.broker.hold() };
}
