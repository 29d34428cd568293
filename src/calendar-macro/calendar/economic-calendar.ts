import { isAndroid } from '../../shell/android';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createCalendarData } from './calendar-data';
import { createCalendarDialog } from './dialog/calendar-dialog';
import { setupDetachableDialog } from './dialog/calendar-window';
import { createChartHistory } from './dialog/chart-history';
import type { EventActions } from './dialog/event-list';
import { createCalendarLane } from './dialog/lane';
import { eventsWithin } from './event-lists';
import type { SupplementSource, TimedEvent } from './types';

/** What the economic calendar needs of the panel. */
export interface EconomicCalendarCallbacks extends EventActions {
  area: StorageArea;
  settings: Settings;
  supplementSource?: SupplementSource;
  scheduleChartRender(): void;
  /** Hears of every change of the publications. */
  onEventsChanged(): void;
}

/** Builds the economic calendar: its data, its dialog and its lane on the chart. */
export function setupEconomicCalendar(callbacks: EconomicCalendarCallbacks) {
  const { area, settings, supplementSource, scheduleChartRender, onEventsChanged } = callbacks;
  const onChart = $<HTMLInputElement>('chart-economic-calendar')!;
  const status = $('economic-calendar-status')!;
  const retry = $('economic-calendar-retry')!;

  const data = createCalendarData({
    area,
    supplementSource,
    isOnChart: () => onChart.checked,
    isDialogOpen: () => dialog.isOpen,
    isPeriodShown: () => dialog.periodShown,
    changed(announce) {
      if (announce) onEventsChanged();
      dialog.drawPeriod();
      dialog.updateSelection();
      scheduleChartRender();
    },
    drawn() {
      drawStatus();
      dialog.drawPeriod();
    },
  });
  const dialog = createCalendarDialog(settings, () => data, { ...callbacks, focus: () => floating?.focus() });
  const lane = createCalendarLane({
    isOn: () => onChart.checked,
    events: data.getAllEvents,
    showEvents: dialog.showEvents,
    loadHistory: createChartHistory(() => data),
  });
  const floating = isAndroid ? undefined : detachable();

  function detachable() {
    const failure = $('economic-calendar-window-status')!;
    return setupDetachableDialog(
      $<HTMLDialogElement>('economic-calendar-dialog')!,
      $<HTMLButtonElement>('economic-calendar-detach')!,
      {
        url: new URL('calendar-window.html', location.href).href,
        report(message) {
          failure.textContent = message;
          failure.hidden = !message;
        },
      },
    );
  }

  function drawStatus(): void {
    const text = data.sourceMessage();
    paintText(status, text);
    status.hidden = !onChart.checked || !text;
    retry.hidden = !onChart.checked || !data.weekly.failed || data.weekly.loading;
  }

  function show(enabled: boolean): void {
    onChart.checked = enabled;
    drawStatus();
    void data.refresh(false, false);
    scheduleChartRender();
  }

  $('economic-calendar-detach')!.hidden = isAndroid;
  retry.addEventListener('click', () => void data.refresh(true, false));
  onChart.addEventListener('change', () => {
    void settings.save({ chartEconomicCalendar: onChart.checked });
    show(onChart.checked);
  });

  return {
    getEvents: data.getEvents,
    getAllEvents: data.getAllEvents,
    getDateOnlyEvents: data.getDateOnlyEvents,
    setPreferredSource: data.setPreferredSource,
    loadHistory: data.loadHistory,
    importHistory: data.importHistory,
    refreshForMacro: (force: boolean) => data.refreshForMacro(force),
    /** Takes over what the preferred and the supplement source know now. */
    syncPreferredSource(): void {
      data.merge();
      drawStatus();
    },
    /** Brings the week up to date for a reader outside the calendar. */
    refreshForStats: (): Promise<void> => data.refresh(false, true),
    /** Looks for new results, while the calendar is in use. */
    refreshForNews: (now: number): Promise<void> => data.refreshResults(now),
    /** The publications due in the minute after a time; `live` also brings the week up to date. */
    upcomingAnnouncements(time: number, live: boolean): TimedEvent[] {
      if (live) void data.refresh(false, true);
      const from = Math.floor(time) + 1;
      return eventsWithin(data.getEvents(), from, from + 60_000).filter(
        event => !event.allDay && event.impact !== 'Non-Economic' && dialog.matches(event),
      );
    },
    /** Shows the publications on the chart or not, as the trader had chosen. */
    restore: show,
    /** The publications are shown on the chart. */
    get enabled() {
      return onChart.checked;
    },
    /** The lane of the main chart. */
    lane,
    /** Every minute: reads the week when it is due. */
    refresh: (): Promise<void> => data.refresh(false, false),
    /** Every second: brings waiting results up to date. */
    tick(): void {
      const now = Date.now();
      dialog.tick(now);
      void data.refreshResults(now);
    },
  };
}

/** The economic calendar of a window. */
export type EconomicCalendar = ReturnType<typeof setupEconomicCalendar>;
