import type { MarketState } from '../../feeds/types';
import { type AndroidBridge, androidBridge } from '../../shell/android/bridge';
import { originPatterns } from '../../shell/endpoints';
import { quoteDateTime } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { askFor } from '../../shell/net/permission';
import type { StoredSettings } from '../../shell/settings';
import { createSight } from '../../shell/sight';
import {
  compositeAlertType,
  protectionAlertType,
  publicationReminderType,
} from '../../tables-alerts/alerts/alert-journal';
import { type AlertLog, createAlertLog } from '../../tables-alerts/alerts/alert-log';
import { type AlertLogView, setupAlertLogFilters } from '../../tables-alerts/alerts/alert-log-view';
import { createAlertProducers } from '../../tables-alerts/alerts/alert-producers';
import { type AlertSelection, setupAlertSelection } from '../../tables-alerts/alerts/alert-selection';
import { setupNotifications } from '../../tables-alerts/alerts/notifications';
import { unitAlertGroups } from '../../tables-alerts/alerts/unit-alert-catalogue';
import { passOrder } from '../../tables-alerts/panel-pass';
import {
  type PublicationAlerts,
  setupPublicationAlerts,
} from '../../tables-alerts/publications/publication-alerts';
import type {
  EarningsPublication,
  EconomicPublication,
} from '../../tables-alerts/publications/publication-reminders';
import { formatRiskDuration } from '../../tables-alerts/timers/duration';
import type { Panel } from '../panel';

/** Where publications to be reminded of come from. */
export interface PublicationSource<Publication> {
  read(): readonly Publication[];
  /** Asks for fresh ones, which may come later. */
  load(): unknown;
}

declare module '../panel' {
  interface Panel {
    alertLog?: AlertLog & AlertLogView & ReturnType<typeof createAlertProducers>;
    alertSelection?: AlertSelection;
    /** Hides the alert banner: when a replay starts and when it ends. */
    clearAlertFlash?(): void;
    /** Evaluates the composite rules, then the signals of the units; `prime` only notes how they stand. */
    observeAlertRules?(state: MarketState, time: number, prime?: boolean): void;
    /** The signals of the units alone. */
    observeUnitSignals?(state: MarketState, time: number, prime?: boolean): void;
    /** The composite rules, as far as their pinned alerts and a replay need them. */
    compositeAlerts?: {
      pinnedRuleIds(): Iterable<string>;
      ruleIds(): ReadonlySet<string>;
      observe(state: MarketState, time: number, prime?: boolean): void;
    };
    /** Whether the shown target plan, live or in a replay, is to alert. */
    targetAlertsEnabled?(replay: boolean): boolean;
    publicationAlerts?: PublicationAlerts;
    economicPublications?: PublicationSource<EconomicPublication>;
    earningsPublications?: PublicationSource<EarningsPublication>;
  }
}

/** Connects the alert log, the trader's choice of alerts and their delivery. The feeds are built after this. */
export function wireAlerts(panel: Panel): void {
  const detached = Boolean(panel.mode.detached);
  const selection = setupAlertSelection(panel.local, unitAlertGroups);
  panel.alertSelection = selection;

  const replayExits = $<HTMLInputElement>('signal-replay-exits')!;
  replayExits.addEventListener('change', () =>
    panel.settings.save({ replayExitAlerts: replayExits.checked }),
  );
  function restoreReplayExits({ replayExitAlerts }: StoredSettings): void {
    replayExits.checked = replayExitAlerts !== false;
  }
  panel.settings.add({
    name: 'alerts of replay exits',
    keys: ['replayExitAlerts'],
    restore: restoreReplayExits,
    follow: restoreReplayExits,
  });
  panel.settings.add({
    name: 'alerts',
    keys: ['alertSelection'],
    restore: ({ alertSelection }) => selection.restore(alertSelection),
  });

  /** Whether an alert is delivered; logged it is in any case. */
  function deliveryAllowed(scope: string, type: string, replay: boolean): boolean {
    if (detached) return false;
    if ([compositeAlertType, publicationReminderType, protectionAlertType].includes(type)) return true;
    if (type === 'TP/SL') return panel.targetAlertsEnabled?.(replay) ?? false;
    if (type === 'Exécution TP/SL replay') return replay && replayExits.checked;
    return selection.isEnabled(scope, type);
  }

  const notifications = setupNotifications(deliveryAllowed, {
    requestSmsAccess: async () => await askFor({ origins: originPatterns('twilio') }, 'allowed'),
    isReviewing: () => $('zirivez-embedded-review')?.hidden === false,
    notifyMarket: androidNotifier(),
  });
  panel.clearAlertFlash = notifications.clearFlash;

  const view = setupAlertLogFilters();
  const log = createAlertLog({
    detached,
    replay: () => (panel.replayMarket?.replayTime === undefined ? undefined : panel.replayMarket),
    view,
    notify: notifications.notify,
    pinnedRuleIds: () => panel.compositeAlerts?.pinnedRuleIds() ?? [],
    ruleIds: () => panel.compositeAlerts?.ruleIds() ?? new Set(),
  });
  const producers = createAlertProducers(log);
  panel.alertLog = { ...log, ...view, ...producers };
  panel.alerts = {
    record: log.recordAlert,
    closedBar: producers.logClosedBarSignals,
    indicators: (state, series, scope, time) =>
      producers.logIndicatorAlerts(state, series, scope, panel.tables?.ratioLimit() ?? 1.5, time),
    fibonacci: producers.trackFibonacciCrossings,
    observeRules: (state, time) => panel.observeAlertRules?.(state, time),
    isEnabled: selection.isEnabled,
  };

  $('open-options')!.addEventListener('click', () => {
    selection.fillDialog();
    $<HTMLDialogElement>('alert-options')!.showModal();
  });
}

/** Draws the alert log with the panel pass and starts the publication reminders, which write into it. */
export function wireAlertLog(panel: Panel): void {
  const log = panel.alertLog;
  if (!log || panel.mode.detached) return;
  function drawLog(): void {
    const market = panel.displayMarket();
    if (market?.replayTime === undefined) log!.flushAlertLog();
    else if (market.alertDirty) log!.drawShownAlerts();
  }
  const rows = $('alert-log')!;
  const section = rows.closest('section')!;
  const sight = createSight(drawLog);
  sight.follow(section);
  // On a busy market most rows are gone before anybody has looked at them.
  panel.pass?.add(passOrder.alertLog, 'alert log', () => {
    if (sight.sees(section) || !rows.hasChildNodes()) drawLog();
  });

  const reminders = setupPublicationAlerts(panel.local, {
    economic: () => panel.economicPublications?.read() ?? [],
    earnings: () => panel.earningsPublications?.read() ?? [],
    load: kind => (kind === 'economic' ? panel.economicPublications : panel.earningsPublications)?.load(),
    formatDuration: formatRiskDuration,
    canNotify: () => Boolean(panel.market?.contract),
    notify({ title, time }, now) {
      if (!panel.market || panel.replayMarket) return;
      const value = `Prévue à ${quoteDateTime(time)} NY`;
      log.recordAlert(panel.market, 'Publications', title, value, now, publicationReminderType);
      log.flushAlertLog();
    },
  });
  panel.publicationAlerts = reminders;
  panel.ticks.add(1000, 60, 'publication reminders', () => reminders.tick());
}

/** What shows a system notification; undefined outside the Android host. */
function androidNotifier(): AndroidBridge['notifyMarket'] {
  const bridge = androidBridge();
  return bridge?.notifyMarket && ((title, text, sound) => bridge.notifyMarket!(title, text, sound));
}
