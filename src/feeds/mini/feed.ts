/*
 * Holds the state of the mini charts and ties it to storage, permission events and the pollers.
 * When the wishes given to use have changed, restart aborts the old loop, puts a new one in the
 * state and starts the pollers after the first session read. Changed keys and rights update the
 * same state and either restart the loop or poll at once. read and status work from that state,
 * and dispose ends the loop and removes the listeners.
 */
import { host, type StorageChanges } from '../../shell/host';
import { ibkrRelaySessionKey } from '../relays/relay-http';
import { changeRelay, forgetRefusals, resetElite, takeWishes } from './changes';
import { pollFinviz } from './fallback/poll';
import { readSeries, readStatus } from './read';
import { startPollers } from './run';
import { createFeedState, createLoop, type MiniRun } from './state';
import type { MiniChartFeed, MiniChartFeedOptions } from './types';

/** How long IBKR has to answer before the providers are asked. */
const grace = 4500;

/** Makes the feed of the mini charts. It asks nothing until it is given symbols; `notify` may come many times a second. */
export function createMiniChartFeed(notify: () => void, options: MiniChartFeedOptions): MiniChartFeed {
  const { useIB, providers } = options;
  const { storage, permissions } = host();
  const state = createFeedState();
  /** Keys whose change came before the first read of the session, which then is out of date. */
  const changedKeys = new Set<string>();
  // Its signal is how the pollers and open requests of a loop learn that it is over.
  let controller: AbortController | undefined;
  // Unset from stop until the pollers start; in that time retrySources only notifies.
  let polling: MiniRun | undefined;

  const codeOf = (value: unknown) => (useIB && typeof value === 'string' ? value : '');
  // Read once, and awaited by each restart. The empty handler lets a restart go on when the read
  // fails.
  const sessionRead = storage.session.get([ibkrRelaySessionKey, providers.accessKey]).then(
    stored => {
      if (!changedKeys.has(ibkrRelaySessionKey)) changeRelay(state, codeOf(stored[ibkrRelaySessionKey]));
      if (!changedKeys.has(providers.accessKey)) state.access = stored[providers.accessKey];
    },
    () => {},
  );

  function stop(): void {
    controller?.abort();
    polling = state.loop = undefined;
  }

  async function restart(): Promise<void> {
    stop();
    if (!state.series.size) return;
    controller = new AbortController();
    const loop = createLoop(controller.signal);
    state.loop = loop;
    if (state.relay.code) state.ibProblem = '';
    // The grace time starts before the session read, so a slow read uses up part of it.
    state.fallbackFrom = Date.now() + grace;
    await sessionRead;
    // Another restart or dispose may have ended this loop during the wait; without the check two
    // sets of pollers could run.
    if (loop.signal.aborted) return;
    polling = { ...options, state, loop, notify };
    startPollers(polling);
  }

  function retrySources(): void {
    forgetRefusals(state);
    if (polling) pollFinviz(polling);
    notify();
  }

  function changed(updates: StorageChanges, area: 'local' | 'session'): void {
    if (area === 'local' && updates[providers.eodhdKey]) {
      state.eodQuotaUntil = 0;
      retrySources();
    }
    if (area !== 'session') return;
    const [code, access] = [updates[ibkrRelaySessionKey], updates[providers.accessKey]];
    if (code) {
      changedKeys.add(ibkrRelaySessionKey);
      // The change comes before restart, which looks at state.relay without waiting first.
      changeRelay(state, codeOf(code.newValue));
      void restart();
      notify();
    }
    if (access) {
      changedKeys.add(providers.accessKey);
      // The pause after a failure of the former access doesn't bind the new one.
      Object.assign(state, { access: access.newValue, eliteRetry: 0 });
      resetElite(state);
      retrySources();
    }
  }

  async function checkFinvizPermission(event?: object): Promise<void> {
    const permitted = await providers.isPermitted().catch(() => undefined);
    // A failed check leaves the known right as it is. An event retries the sources even when the
    // answer is unchanged; the first check does so only on a difference.
    if (permitted === undefined || (!event && permitted === state.permitted)) return;
    state.permitted = permitted;
    if (event) resetElite(state);
    retrySources();
  }

  const permissionEvents = [permissions?.onAdded, permissions?.onRemoved];
  // Added in the same synchronous run that starts the session read, so a change during that read
  // is heard and changedKeys can give it precedence.
  storage.onChanged.addListener(changed);
  for (const event of permissionEvents) event?.addListener(checkFinvizPermission);
  void checkFinvizPermission();

  return {
    use(units, time, counts = new Map(), { extendedHours = true } = {}) {
      if (takeWishes(state, { units, time, counts, extendedHours })) void restart();
    },
    read(symbol) {
      const series = state.series.get(symbol);
      return series && readSeries(state, series, Date.now());
    },
    status: () => readStatus(state, Date.now()),
    async authorizeFinviz() {
      state.permitted = await providers.askPermission().catch(() => false);
      if (!state.permitted) return notify();
      // Ends the grace time, so that the poll below asks for missing candles even if IBKR hasn't
      // answered yet.
      state.fallbackFrom = 0;
      retrySources();
    },
    dispose() {
      stop();
      storage.onChanged.removeListener(changed);
      for (const event of permissionEvents) event?.removeListener(checkFinvizPermission);
    },
  };
}
