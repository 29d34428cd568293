/*
 * Drives one dialog in two modes. The period mode takes the events in memory, narrows them by date
 * and by the filters, and draws them again once a history load has answered. The selection mode
 * shows a fixed set of events handed in from outside. `periodShown` and `selection` tell the modes
 * apart, and each way in clears the other mode's state before it draws.
 */
import { counted } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { Settings } from '../../../shell/settings';
import type { CalendarData } from '../calendar-data';
import { calendarViewDates } from '../dates';
import { eventDay } from '../event-lists';
import type { CalendarEvent } from '../types';
import { createEventList, type EventActions, eventDate, eventKey } from './event-list';
import { createCalendarFilters } from './filters';

const title = 'Calendrier économique';

/**
 * Connects the calendar's dialog. It shows a period with its filters, or the events that were chosen on the chart;
 * `focus` brings the window to the front in which the dialog may stand.
 */
export function createCalendarDialog(
  settings: Pick<Settings, 'add' | 'save'>,
  data: () => CalendarData,
  actions: EventActions & { focus(): void },
) {
  const dialog = $<HTMLDialogElement>('economic-calendar-dialog')!;
  const status = $('economic-calendar-dialog-status')!;
  const filterBox = $('forex-factory-filters')!;
  const refreshButton = $<HTMLButtonElement>('economic-calendar-refresh-results')!;
  const list = createEventList($('economic-calendar-details')!, actions);
  // A new choice in the filters needs only a new drawing from memory. Another period can reach
  // months that are not loaded yet, so it also starts a load, but only while the period is on
  // show.
  const filters = createCalendarFilters(settings, period => {
    drawPeriod();
    if (period && periodShown) void loadPeriod();
  });
  let periodShown = false;
  /** The chosen events while the dialog shows no period. */
  let selection: { events: readonly CalendarEvent[]; referenceTime?: number } | undefined;
  // The latest history load. Aborting it takes away its right to write `loadStatus` later.
  let loading: AbortController | undefined;
  let loadStatus = '';

  function drawPeriod(): void {
    if (!periodShown) return;
    const { weekly, getAllEvents, getDateOnlyEvents, sourceMessage } = data();
    const { from, to } = calendarViewDates(filters.period, Date.now());
    // Days are compared as texts, which works because YYYY-MM-DD sorts like the dates themselves.
    // Both ends count: from 2026-03-01 to 2026-03-07, an event of the 7th stays and one of the 8th
    // goes.
    const candidates = [...getAllEvents(), ...getDateOnlyEvents()].filter(event => {
      const day = eventDay(event);
      return day >= from && day <= to;
    });
    const entries = candidates.filter(filters.matches);
    const outage =
      filters.period === 'this-week' && weekly.failed ? `${weekly.label} · connexion indisponible` : '';
    // The first fact sets what the filters let through against all events of the period, such as 3
    // of 12. A load status hides the outage text, and empty facts drop out before the join.
    const facts = [
      `${entries.length}/${counted(candidates.length, 'annonce')}`,
      `${from} au ${to}`,
      'heure de New York',
      'plus récentes en premier',
      loadStatus || outage,
      sourceMessage(),
    ];
    paintText(status, facts.filter(Boolean).join(' · '));
    const text = candidates.length
      ? 'Aucune annonce ne correspond aux filtres.'
      : 'Aucune annonce Forex Factory chargée.';
    list.show(entries, { text });
  }

  // Each call replaces the load before it. The signal is checked again after the wait, so that a
  // late answer for an earlier period can't overwrite the status of the newer one.
  async function loadPeriod(): Promise<void> {
    loading?.abort();
    const current = new AbortController();
    loading = current;
    loadStatus = 'chargement…';
    drawPeriod();
    const { from, to } = calendarViewDates(filters.period, Date.now());
    const report = await data()
      .loadHistory(from, to, { signal: current.signal })
      .catch(() => undefined);
    if (!report || current.signal.aborted) return;
    const { failures, blsMonths } = report;
    // The first failure outranks the note on the relay. With neither, the text is empty and an
    // outage can show again.
    loadStatus = failures[0]?.message ?? (blsMonths.length ? 'relais BLS · annonces USD' : '');
    drawPeriod();
  }

  function drawSelection(): void {
    if (!selection) return;
    const { events, referenceTime } = selection;
    const text =
      referenceTime === undefined
        ? 'Aucune annonce en mémoire.'
        : `Aucune annonce en mémoire pour la séance du ${eventDate(referenceTime)}.`;
    list.show(events, { text, referenceTime });
  }

  // `showModal` throws on a dialog that is already open without being modal, as it is in its own
  // window, so an open dialog only gets the focus.
  function open(period: boolean): void {
    periodShown = period;
    $('economic-calendar-title')!.textContent = title;
    status.hidden = !period;
    filterBox.hidden = !period;
    if (!dialog.open) dialog.showModal();
    actions.focus();
  }

  function leavePeriod(): void {
    periodShown = false;
    loading?.abort();
    loadStatus = '';
  }

  // Draws what is in memory at once, so the dialog never waits for the network. The two refreshes
  // run on their own; only the history load is awaited.
  async function openPeriod(): Promise<void> {
    selection = undefined;
    open(true);
    drawPeriod();
    void data().refresh(false, true);
    void data().refreshResults(Date.now());
    await loadPeriod();
  }

  $('open-economic-calendar')!.addEventListener('click', () => void openPeriod());
  refreshButton.addEventListener('click', async () => {
    refreshButton.disabled = true;
    await data().refresh(true, true);
    refreshButton.disabled = false;
  });
  dialog.addEventListener('close', () => {
    leavePeriod();
    selection = undefined;
  });

  return {
    get isOpen() {
      return dialog.open;
    },
    get periodShown() {
      return periodShown;
    },
    matches: filters.matches,
    drawPeriod,
    /** Shows events that were chosen on the chart; `referenceTime` names their day when there are none. */
    showEvents(events: readonly CalendarEvent[], referenceTime?: number): void {
      leavePeriod();
      selection = { events, referenceTime };
      drawSelection();
      open(false);
    },
    /** Draws the chosen events as they are after a merge. */
    updateSelection(): void {
      if (!selection || !dialog.open) return;
      // `eventKey` stays the same through a merge, so it finds the new state of each chosen event.
      // An event without a match stays as it was, and the order and `referenceTime` are kept.
      const merged = new Map(
        data()
          .getAllEvents()
          .map(event => [eventKey(event), event]),
      );
      selection = {
        ...selection,
        events: selection.events.map(event => merged.get(eventKey(event)) ?? event),
      };
      drawSelection();
    },
    tick(now: number): void {
      if (dialog.open) list.tick(now);
    },
  };
}
