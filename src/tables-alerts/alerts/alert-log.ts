import type { AlertDetails, AlertEntry } from '../../feeds/alert-records';
import type { MarketState, ReplayMarketState } from '../../feeds/types';
import { missing } from '../../shell/formats';
import { guard } from '../../shell/guard';
import {
  alertLogLimit,
  createPinnedAlertHistory,
  endAlertPeriod,
  keptAlerts,
  protectionAlertType,
} from './alert-journal';
import type { AlertLogView } from './alert-log-view';

/** An alert as delivery gets it. */
export type DeliveredAlert = AlertEntry & { replay?: true };

/** What the alert log needs. */
export interface AlertLogContext {
  /** The window shows a table of another window: that one's log, not its own. */
  readonly detached: boolean;
  /** The replay on screen. */
  replay(): ReplayMarketState | undefined;
  view: AlertLogView;
  /**
   * Delivers one alert and tells whether the trader wants it; `showLocally` is false when only messages may leave the
   * computer.
   */
  notify(alert: DeliveredAlert, options: { showLocally: boolean }): boolean;
  /** The composite rules whose alerts stay pinned. */
  pinnedRuleIds(): Iterable<string>;
  /** All composite rules. */
  ruleIds(): ReadonlySet<string>;
}

/** The alerts of the market on screen. */
export interface ShownAlerts {
  /** Newest first. */
  entries: AlertEntry[];
  /** Every alert recorded, also those that the log no longer holds. */
  total: number;
  pinned: AlertEntry[];
}

const isReplay = (state: MarketState): state is ReplayMarketState => state.replayTime !== undefined;

/**
 * Keeps the alerts of the live market, and writes those of a replay into the replay's own log. Every alert becomes an
 * entry of its own: nothing is merged, also when it was raised twice.
 */
export function createAlertLog(context: AlertLogContext) {
  let history: AlertEntry[] = [];
  /** Recorded since the last flush, oldest first. */
  let pending: AlertEntry[] = [];
  let total = 0;
  let periodsChanged = false;
  const liveConditionalAlerts = createPinnedAlertHistory();
  const chosen = new WeakSet<AlertEntry>();
  const isChosen = (entry: AlertEntry) => chosen.has(entry);

  /** Logs and delivers one alert; undefined while the market has no contract. */
  function recordAlert(
    state: MarketState,
    scope: string,
    name: string,
    value: string,
    time: number,
    type?: string,
    details?: AlertDetails,
  ): AlertEntry | undefined {
    if (!state.contract) return undefined;
    const entry: AlertEntry = { time, contract: state.contract.name, scope, name, value, type, ...details };
    if (isReplay(state)) recordReplay(state, entry);
    else recordLive(entry);
    return entry;
  }

  /** Logs and rings a danger to a position or an account: it needs no market, which may have gone with its session. */
  function recordDanger(scope: string, value: string, contract = missing): void {
    recordLive({ time: Date.now(), contract, scope, name: protectionAlertType, value });
  }

  function recordReplay(state: ReplayMarketState, entry: AlertEntry): void {
    state.conditionalAlerts.add(entry);
    state.alerts.unshift(entry);
    if (state.alerts.length > alertLogLimit) state.alerts.pop();
    state.alertTotal++;
    state.alertDirty = true;
    if (!state.rebuildingAlerts) deliver({ ...entry, replay: true }, true);
  }

  function recordLive(entry: AlertEntry): void {
    liveConditionalAlerts.add(entry);
    pending.push(entry);
    // Nothing is flushed during a replay, which may last for hours.
    if (pending.length >= 2 * alertLogLimit) pending = keptAlerts(pending.reverse(), isChosen).reverse();
    total++;
    // A position in danger is no matter of what is on screen.
    const showLocally = !context.replay() || entry.name === protectionAlertType;
    if (deliver(entry, showLocally)) chosen.add(entry);
  }

  function deliver(alert: DeliveredAlert, showLocally: boolean): boolean | undefined {
    return guard('alert delivery', () => context.notify(alert, { showLocally }));
  }

  /** Takes the live alerts recorded since the last time into the log and draws it, if anything is new. */
  function flushAlertLog(): void {
    if (!pending.length && !periodsChanged) return;
    if (pending.length) {
      // Sorting keeps the order of equal times, so of two the later recorded one stays above.
      const merged = [...pending.reverse(), ...history].sort((a, b) => b.time - a.time);
      history = keptAlerts(merged, isChosen);
      pending = [];
    }
    periodsChanged = false;
    drawShownAlerts();
  }

  /** Ends an alert whose condition no longer holds. */
  function closeRecordedAlert(state: MarketState, entry: AlertEntry, time: number): void {
    if (!endAlertPeriod(entry, time)) return;
    if (isReplay(state)) state.alertDirty = true;
    else periodsChanged = true;
  }

  /** The latest alerts of the pinned composite rules, for the market on screen. */
  function pinnedAlerts(): AlertEntry[] {
    const shown = context.replay()?.conditionalAlerts ?? liveConditionalAlerts;
    return shown.read(context.pinnedRuleIds());
  }

  /** Follows a change of the composite rules. */
  function refreshPinnedAlerts(): void {
    if (context.detached) return;
    const rules = context.ruleIds();
    liveConditionalAlerts.retain(rules);
    context.replay()?.conditionalAlerts.retain(rules);
    context.view.drawPinnedAlerts(pinnedAlerts());
  }

  /** The log of the market on screen as it was last drawn. */
  function shownAlerts(): ShownAlerts {
    const replay = context.replay();
    const pinned = pinnedAlerts();
    return replay
      ? { entries: replay.alerts, total: replay.alertTotal, pinned }
      : { entries: history, total, pinned };
  }

  /** Draws the log of the market on screen, whether it changed or not. */
  function drawShownAlerts(): void {
    const { entries, total: recorded, pinned } = shownAlerts();
    context.view.drawAlertLog(entries, recorded, Math.max(alertLogLimit, entries.length), { pinned });
    const replay = context.replay();
    if (replay) replay.alertDirty = false;
  }

  return {
    recordAlert,
    recordDanger,
    flushAlertLog,
    closeRecordedAlert,
    refreshPinnedAlerts,
    shownAlerts,
    drawShownAlerts,
  };
}

/** The alert log of a window. */
export type AlertLog = ReturnType<typeof createAlertLog>;
