/*
 * Runs the panel's controllers against an in-process broker on a fake clock, so that a test
 * decides when time passes. `openBroker` replaces the timers, `fetch`, `WebSocket` and the locks;
 * `openWindow` then builds the controllers, the limit watch and the market feed on it. Prices come
 * in through the feed to `page.last`, the controllers and the limit check, while orders go out
 * through `draft`, `place` and `finish`. The tape belongs to the module and the stubs are global,
 * so one broker has to be closed before the next is opened.
 */
import { vi } from 'vitest';
import { SteeredTape } from '../../../desk/broker/steered-tape';
import { newYorkTime } from '../../../desk/clock';
import { connectInProcess } from '../../../desk/in-process';
import { createWorld } from '../../../desk/world';
import { openAccountFeed, openMarket } from '../../feeds/zirivez/zirivez-hubs';
import type { BiasReader } from '../../journal/outlook/types';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { every } from '../../shell/worker-clock';
import { createLimitWatch } from '../risk/limits/limit-watch';
import { createRiskProfiles } from '../risk/limits/profiles';
import type { BiasReview, RiskConfig } from '../risk/types';
import type { ControllerServices } from './account/state';
import { createControllers } from './controllers';
import type { ProtectionTag, Refusal, ZirivezOrderRequest } from './types';

const tape = new SteeredTape();

/** The account that a window starts on, and a second one. */
export const [first, second] = [4101, 4102];

/** Lets time pass. */
export const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Lets time pass until a promise is settled. */
export async function settled<Value>(promise: Promise<Value>): Promise<Value> {
  // Awaiting the promise directly would hang, as the fake clock doesn't move by itself. So the
  // clock goes forward in steps of 10 ms until either outcome sets this flag.
  let done = false;
  const end = () => {
    done = true;
  };
  // Both outcomes end the wait, and a rejection is handled here at once; returning the promise
  // below still passes it to the caller.
  promise.then(end, end);
  for (let waited = 0; !done; waited += 10) {
    if (waited > 60_000) throw new Error('It never answered.');
    await pass(10);
  }
  return promise;
}

/** The draft, which must have been made. */
export function made<Draft extends { error?: undefined }>(draft: Draft | Refusal): Draft {
  if (draft.error !== undefined) throw new Error(draft.error);
  return draft;
}

/** A bias filter that asks before each purchase. */
export const askingFilter: Partial<RiskConfig> = { biasHorizon: '5m', biasProtectionAction: 'warn' };

/** Locks that end with their broker: one that is held when a test ends must not stop the next. */
export function createLocks() {
  const queues = new Map<string, Promise<unknown>>();
  // Counts the requests that run or wait under a name. One that asks with `ifAvailable` gets null,
  // without joining the queue, while this is above 0.
  const held = new Map<string, number>();
  return {
    async request(
      name: string,
      { signal, ifAvailable }: { signal?: AbortSignal; ifAvailable?: boolean },
      run: (lock: object | null) => unknown,
    ) {
      if (ifAvailable && held.get(name)) return run(null);
      held.set(name, (held.get(name) ?? 0) + 1);
      try {
        return await this.wait(name, signal, run);
      } finally {
        held.set(name, held.get(name)! - 1);
      }
    },
    wait(name: string, signal: AbortSignal | undefined, run: (lock: object) => unknown) {
      return new Promise((resolve, reject) => {
        // An abort while waiting rejects the caller at once, but its place in the queue stays.
        // When that turn comes, `throwIfAborted` skips `run`, also for a signal that was aborted
        // beforehand.
        const leave = () => reject(signal?.reason);
        signal?.addEventListener('abort', leave);
        const turn = (queues.get(name) ?? Promise.resolve()).then(() => {
          signal?.removeEventListener('abort', leave);
          signal?.throwIfAborted();
          return run({});
        });
        // What is queued fulfils even if `run` throws, since the failure goes to `reject`;
        // otherwise the next requests of that name would fail without running.
        queues.set(name, turn.then(resolve, reject));
      });
    },
  };
}

/** The simulated broker on a clock of the test's own, with the price held at 20,000. A request takes `roundTrip` ms. */
export function openBroker({ at = '2026-03-05T10:00', roundTrip = (): number => 20 } = {}) {
  vi.useFakeTimers({ now: newYorkTime(at) });
  tape.straighten();
  const world = createWorld({ at, tokenMinutes: 600, tape });
  const { fetch, WebSocket, broker, stop } = connectInProcess(world, { request: roundTrip, frame: () => 0 });
  /** The next placements that the browser sends twice, showing only the second answer. */
  const network = { repeats: 0 };
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('navigator', { locks: createLocks() });
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    if (address.endsWith('/Order/place') && network.repeats > 0) {
      network.repeats--;
      // The first answer is awaited and dropped before the second request leaves. With `repeats`
      // at 1, the next placement is sent twice and the one after it once.
      await fetch(address, init);
    }
    const response = await fetch(address, init);
    const { ok, status, headers } = response;
    const text = await response.text();
    return { ok, status, headers, json: async () => JSON.parse(text) };
  });
  broker.hold(20_000);
  return {
    world,
    broker,
    network,
    faults: world.faults,
    storage: createMemoryArea(),
    /** The writes that have arrived on a path. */
    writes: (path: string) => broker.sent.filter(request => request.path.endsWith(path)),
    close(): void {
      stop();
      vi.clearAllTimers();
      vi.useRealTimers();
      vi.unstubAllGlobals();
    },
  };
}

/** One window of the panel on that broker: its controllers with real profiles, hubs and the watch of the limits. */
export async function openWindow(
  { world, broker, storage }: ReturnType<typeof openBroker>,
  overrides: Partial<ControllerServices> = {},
) {
  // The state that a test changes by hand. The callbacks below read it when they are called, but
  // the market feed gets the token and the contract once, when it opens.
  const page = {
    token: world.tokens.issue('demo') as string | undefined,
    account: first as number | undefined,
    linked: [] as number[],
    contract: { id: broker.mnq, name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 },
    last: { price: broker.price(), time: Date.now() },
    /** By how many ms this computer's clock is ahead of the exchange's. */
    clockLead: 0,
    bias: { direction: -1, strength: 'strong', label: 'Baissier' },
    messages: [] as string[],
    alarms: [] as string[],
    blocks: [] as (string | BiasReview)[],
    question: undefined as { account: number; answer(yes: boolean): void } | undefined,
  };
  const profiles = createRiskProfiles(storage, () => {});
  // A question about another account stays open; for its own account the answer is no.
  const dismissReview = (id: unknown) => page.question?.account === id && page.question?.answer(false);
  const watch = createLimitWatch({ profiles, dismissReview, warn() {} });
  const controllers = createControllers({
    market() {
      const { token, contract, last } = page;
      if (!token || !contract) return undefined;
      // A clock that lags counts as not ahead: a `clockLead` of -500 gives a `clockAhead` of 0,
      // 500 gives 500.
      return {
        token,
        contract,
        lastPrice: last.price,
        tradePrice: last.price,
        tradeTime: last.time,
        clockAhead: Math.max(0, page.clockLead),
        feedReady: true,
      };
    },
    hasSession: () => page.token !== undefined,
    accounts: () => broker.accounts,
    chartAccount: () => page.account,
    linkedAccounts: () => page.linked,
    watch: watch.watch,
    storage,
    services: account => ({
      expected: () => page.account === account || page.linked.includes(account),
      changed() {},
      message: text => void page.messages.push(text),
      alarm: text => void page.alarms.push(text),
      profiles,
      checkLimits: watch.check,
      orderMarket: () => ({
        price: page.last.price,
        source: () => undefined,
        bias: () => (() => page.bias) as BiasReader,
      }),
      mll: () => undefined,
      showRiskBlock: block => void page.blocks.push(block),
      reviewBias: () =>
        new Promise(resolve => {
          // One question can be open at a time: a second one is answered no at once, while the
          // first waits for `page.question.answer`.
          if (page.question) return resolve(false);
          page.question = {
            account,
            answer(yes) {
              page.question = undefined;
              resolve(yes);
            },
          };
        }),
      dismissReview: () => dismissReview(account),
      connectAccount: openAccountFeed,
      rejectSession() {},
      contractName: id => world.contracts.available.find(known => known.id === id)?.name ?? id,
      hasPositionBrackets: () => false,
      authorizeWrite: undefined,
      ...overrides,
    }),
  });
  openMarket(page.token!, page.contract, {
    ready() {},
    silent() {},
    closed() {},
    quote() {},
    trade({ price, timestamp }) {
      // At a `clockLead` of 500, a trade stamped 10:00:01.000 counts as 10:00:00.500. A negative
      // lead can put it in the future, which `page.last` caps at the present while `observe` gets
      // it uncapped.
      const time = Date.parse(timestamp) - page.clockLead;
      controllers.observe(price, time, broker.mnq);
      page.last = { price, time: Math.min(time, Date.now()) };
      watch.check();
    },
  });
  every(1000, controllers.tick);
  every(3000, controllers.refresh);
  controllers.sync();
  // Room for ten round trips of 20 ms in a row. With a `roundTrip` above 200, the window is handed
  // over before its first answer.
  await pass(200);

  const chart = () => controllers.chart()!;
  const view = () => chart().get()!;
  const draft = (order: Partial<ZirivezOrderRequest> = {}) =>
    chart().prepare({ type: 'market', side: 'buy', quantity: 1, ...order });
  /** Waits for an operation, then for the view to follow it. */
  async function finish<Value>(operation: Promise<Value>): Promise<Value> {
    const result = await settled(operation);
    await pass(600);
    return result;
  }
  return {
    page,
    profiles,
    controllers,
    chart,
    view,
    draft,
    finish,
    // A refused draft throws straight from the call, not as a rejected promise, and nothing is
    // sent.
    enter: (order?: Partial<ZirivezOrderRequest>) => finish(chart().place(made(draft(order)))),
    close: () => finish(chart().send(made(chart().prepareManagement('close')))),
    arm: (tag: ProtectionTag, price: number) =>
      chart().armLocalTarget(made(chart().prepareLocalTarget(tag, price))),
    warnings: () => controllers.all().flatMap(one => one.warnings()),
    async setRisk(config: Partial<RiskConfig>, id = first): Promise<void> {
      // The save lays the change over the current configuration, so the stored one must have been
      // loaded first.
      await settled(profiles.profile(id).loaded);
      await settled(profiles.save(id, { ...profiles.profile(id).config, ...config }));
    },
  };
}

/** A window with its broker. */
export async function openTrading(
  options?: Parameters<typeof openBroker>[0],
  overrides?: Partial<ControllerServices>,
) {
  const desk = openBroker(options);
  // The broker's `close` becomes `end`, because the window has a `close` of its own, for the
  // position, which would replace it in the spread.
  const { close, ...world } = desk;
  return { ...world, ...(await openWindow(desk, overrides)), end: close };
}

/** A window with its broker. */
export type Trading = Awaited<ReturnType<typeof openTrading>>;
