/*
 * Draws the recent alerts and the pinned ones through one shared set of filters. A drawing call
 * stores its entries and counts; after that, any change of a control filters the stored entries
 * again without asking the log. The filter is read from the controls at each drawing and kept
 * nowhere else, so the page itself holds its state. Rows are left to `createAlertRows`, one
 * instance for each table.
 */
import type { AlertEntry } from '../../feeds/alert-records';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paint } from '../../shell/paint';
import { type AlertFilter, alertDateRange, matchesAlertFilter } from './alert-filter';
import { alertFrameChoices, alertIndicators, alertLogLimit, pinnedAlertLimit } from './alert-journal';
import { createAlertRows } from './alert-rows';
import { fillTimeframeOptions } from './timeframe-options';

const everyScope = 'Tous les timeframes / sessions';

/** The tables of the alert log. */
export interface AlertLogView {
  /** Shows these alerts, newest first, of `total` that were recorded. */
  drawAlertLog(
    entries: readonly AlertEntry[],
    total: number,
    limit: number,
    options: { pinned: readonly AlertEntry[] },
  ): void;
  /** Shows the latest alerts of the pinned composite rules. */
  drawPinnedAlerts(entries: readonly AlertEntry[]): void;
}

/** Fills the filters of the alert log and redraws its tables whenever one of them changes. */
export function setupAlertLogFilters(): AlertLogView {
  const scope = $<HTMLSelectElement>('alert-log-timeframe')!;
  const indicator = $<HTMLSelectElement>('alert-log-indicator')!;
  const search = $<HTMLInputElement>('alert-log-search')!;
  const timeField = $<HTMLSelectElement>('alert-log-time-field')!;
  const from = $<HTMLInputElement>('alert-log-date-from')!;
  const to = $<HTMLInputElement>('alert-log-date-to')!;
  const status = $('alert-log-status')!;
  const drawRows = createAlertRows($('alert-log')!);
  const pinnedSection = $('pinned-alerts')!;
  const pinnedCount = $('pinned-alert-count')!;
  const drawPinnedRows = createAlertRows($('pinned-alert-log')!);

  let shown: readonly AlertEntry[] = [];
  let pinned: readonly AlertEntry[] = [];
  let total = 0;
  let limit = alertLogLimit;

  const readFilter = (): AlertFilter => ({
    scope: scope.value,
    indicator: indicator.value,
    search: search.value,
    range: alertDateRange(timeField.value, from.value, to.value),
  });

  /** Offers every unit, and the sessions and families that the alerts bring along. */
  function offerScopes(): void {
    // The frame choices go in first and a set keeps the order of insertion, which the slice
    // further down relies on to split off the other scopes.
    const wanted = new Set(alertFrameChoices.map(({ label }) => label));
    for (const entry of [...shown, ...pinned]) wanted.add(entry.scope);
    // A chosen session stays on offer after its last alert has left the log. Otherwise the select
    // would lose its value and the filter would change unasked.
    if (scope.value) wanted.add(scope.value);
    const offered = new Set([...scope.options].map(({ value }) => value));
    // The one extra option is `everyScope`. With the same labels on offer the list is left alone,
    // so it isn't rebuilt at every drawing.
    if (offered.size === wanted.size + 1 && [...wanted].every(label => offered.has(label))) return;
    const others = [...wanted]
      .slice(alertFrameChoices.length)
      .map(label => ({ key: label, label, group: 'Sessions et autres alertes' }));
    fillTimeframeOptions(scope, [...alertFrameChoices, ...others], everyScope);
  }

  function statusText({ range, ...wanted }: AlertFilter, matching: number): string {
    if (range.invalid) return 'Vérifie les dates. La fin doit être égale ou postérieure au début.';
    // The choice `out` counts as a filter even without dates, while a search of nothing but spaces
    // doesn't.
    const filtered =
      wanted.scope ||
      wanted.indicator ||
      wanted.search.trim() ||
      range.from ||
      range.to ||
      range.field === 'out';
    if (filtered) return `${matching} / ${shown.length} alertes récentes correspondent aux filtres`;
    if (!total) return 'Aucune alerte enregistrée.';
    // With 700 recorded and a limit of 500 this says 500; with 3 recorded it says 3.
    return `${counted(Math.min(total, limit), 'alerte affichée')} · dernières détections en haut`;
  }

  function draw(): void {
    // One reading serves both tables and the status, so they can't disagree about the filter.
    const filter = readFilter();
    const matching = shown.filter(entry => matchesAlertFilter(entry, filter));
    drawRows(matching);
    paint(status, statusText(filter, matching.length), 'detail');
    drawPinned(filter);
  }

  function drawPinned(filter: AlertFilter): void {
    const matching = pinned.filter(entry => matchesAlertFilter(entry, filter));
    // The pinned section disappears when no pinned alert matches, also when some exist that the
    // filter hides.
    pinnedSection.hidden = !matching.length;
    paint(pinnedCount, `${matching.length}/${pinnedAlertLimit}`);
    drawPinnedRows(matching);
  }

  fillTimeframeOptions(scope, alertFrameChoices, everyScope);
  indicator.replaceChildren(
    new Option('Tous les indicateurs', ''),
    ...alertIndicators.map(([key, label]) => new Option(label, key)),
  );
  for (const control of [scope, indicator, timeField, from, to]) control.addEventListener('change', draw);
  search.addEventListener('input', draw);
  // Values set by a script fire no `change`, so the tables are redrawn once, after the last
  // control is reset.
  $('alert-log-reset')!.addEventListener('click', () => {
    for (const control of [scope, indicator, search, from, to]) control.value = '';
    timeField.value = 'in';
    draw();
  });

  return {
    drawAlertLog(entries, recorded, most, options) {
      // The copy matters: a replay adds to its own array between drawings, and a filter change
      // must work on the alerts as they were last handed over.
      shown = entries.slice(0, most);
      total = recorded;
      limit = most;
      pinned = options.pinned;
      // The scopes come before the drawing, which reads the filter from the very select that this
      // may refill.
      offerScopes();
      draw();
    },
    drawPinnedAlerts(entries) {
      pinned = entries;
      drawPinned(readFilter());
    },
  };
}
