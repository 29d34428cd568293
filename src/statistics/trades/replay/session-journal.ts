/*
 * Holds a snapshot of each recorded replay in a map by id and mirrors it to a store whose writes
 * are not awaited. `record` measures a state through its tracking, compares the result with the
 * snapshot held before, and writes or announces what differs. `load` fills the same map from the
 * store, and `chart` measures the running replay afresh but asks the store for other sessions.
 */
import type { RoundTrip, TradeChart } from '../types';
import type { ReplayFeed } from '../view/feeds';
import type { JournalStore } from './database';
import { closingKey, type Tracking, trackReplay } from './tracking';
import type { RecordedReplay, ReplaySessionSnapshot } from './types';

/** The journal of all replays, with the way to write the running one into it. */
export interface SessionJournal extends ReplayFeed {
  /** Keeps a state that stands between two advances. `trades: false` follows only its equity and its beta series. */
  record(state: RecordedReplay, options?: { trades: boolean }): void;
}

function snapshotOf(state: RecordedReplay, tracking: Tracking, trades: ReplaySessionSnapshot['trades']) {
  return {
    id: state.statsId,
    created: state.statsCreated,
    start: state.statsStart,
    contract: state.contract.name,
    costs: state.costs,
    trades,
    equity: tracking.equity(),
    startingBalance: state.startingBalance,
    capitalPolicy:
      state.cashFlowsKnown === false ? 'replay-external-flows-unknown' : 'replay-realized-capital-v1',
    cashFlows: state.cashFlows ?? [],
    beta: tracking.beta(),
  } satisfies ReplaySessionSnapshot;
}

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

/** Keeps every replay in memory and in the store; a failed write is repeated by the next `record`. */
export function createSessionJournal(
  running: () => RecordedReplay | undefined,
  store: JournalStore,
  changed: () => void,
): SessionJournal {
  const trackings = new WeakMap<RecordedReplay, Tracking>();
  const records = new Map<string, ReplaySessionSnapshot>();
  // Ids whose latest write failed. `record` writes them again even when nothing has changed.
  const unsaved = new Set<string>();
  /** The keys of the charts that are stored, or on their way. */
  const charted = new Set<string>();
  let revision = 0;
  let storageFailed = false;

  // A tracking holds for one costs object, compared by identity: replacing `costs` on the state
  // drops the cached measures, changing it in place does not.
  function trackingOf(state: RecordedReplay): Tracking {
    if (trackings.get(state)?.costs !== state.costs) trackings.set(state, trackReplay(state));
    return trackings.get(state)!;
  }

  function fail(): void {
    storageFailed = true;
    revision++;
    changed();
  }

  function saveCharts(id: string, trades: readonly RoundTrip[], tracking: Tracking): void {
    const charts = new Map<string, TradeChart>();
    for (const trade of trades) {
      const key = closingKey(id, trade);
      // The key is marked before the write ends, so a `record` during the write does not send the
      // chart twice. A failure takes the marks back.
      if (!charted.has(key)) charts.set(key, tracking.chart(trade));
      charted.add(key);
    }
    if (!charts.size) return;
    store.saveCharts(charts).catch(() => {
      for (const key of charts.keys()) charted.delete(key);
      fail();
    });
  }

  function save(snapshot: ReplaySessionSnapshot): void {
    records.set(snapshot.id, snapshot);
    unsaved.delete(snapshot.id);
    store.saveSession(snapshot).catch(() => {
      // A newer snapshot has its own write, so the failure of an older one no longer matters.
      if (records.get(snapshot.id) !== snapshot) return;
      unsaved.add(snapshot.id);
      fail();
    });
  }

  function record(state: RecordedReplay, options = { trades: true }): void {
    const tracking = trackingOf(state);
    const before = records.get(state.statsId);
    // Without trades the earlier list is passed on as the same array, so it cannot count as news
    // below.
    const snapshot = snapshotOf(state, tracking, options.trades ? tracking.trades() : (before?.trades ?? []));
    const { id, trades, equity, beta, costs } = snapshot;
    if (options.trades) saveCharts(id, trades, tracking);
    if (!before && !trades.length && !equity && !beta.points.length) return;
    const isNews =
      !isSame(before?.trades, trades) || !isSame(before?.costs, costs) || !isSame(before?.beta, beta);
    // Equity alone is worth a write but no announcement: `revision` and `changed` stay out of it.
    if (isNews || unsaved.has(id) || !isSame(before?.equity, equity)) save(snapshot);
    if (!isNews) return;
    revision++;
    changed();
  }

  return {
    record,
    sessions: () => records.values(),
    revision: () => revision,
    storageFailed: () => storageFailed,
    running() {
      const state = running();
      return state && { id: state.statsId, equity: trackingOf(state).equity() };
    },
    async load() {
      // The running replay goes in first, because a stored session never replaces an id that the
      // map already holds.
      const state = running();
      if (state) record(state);
      try {
        for (const stored of await store.sessions())
          if (!records.has(stored.id)) records.set(stored.id, stored);
        revision++;
      } catch {
        fail();
      }
    },
    async chart(sessionId, trade) {
      const state = running();
      return state?.statsId === sessionId
        ? trackingOf(state).chart(trade)
        : store.chart(closingKey(sessionId, trade));
    },
  };
}
