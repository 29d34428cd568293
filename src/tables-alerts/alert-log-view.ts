/*
 * Shows the log of alerts and the pinned ones in two tables that share one set of filters. The
 * caller hands over the lists, which are kept here so that a changed filter can redraw both tables
 * without asking for them again. Each draw reads the filters from the fields, picks the matching
 * alerts and updates the rows and counts. Rows are kept from one draw to the next as long as their
 * alert stays in the list. A headline without a link opens a dialog instead of an article.
 */
import { html, nothing, render } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { alertDate, missing, newsClock } from '../shell/formats';
import { $ } from '../shell/lookup';
import { paint } from '../shell/paint';
import { type AlertFilter, alertDateRange, matchesAlertFilter } from './alert-filter';
import {
  type AlertEntry,
  alertFrames,
  alertIndicators,
  alertLocalMinute,
  alertLogLimit,
  alertTone,
  pinnedAlertLimit,
  publishedNewsType,
} from './alert-journal';
import { newsLink } from './important-news';
import { fillTimeframeOptions } from './timeframe-options';

/**
 * The label is also the option's value, because an alert's `scope` is compared with it and not
 * with the key.
 */
const unitScopes = alertFrames.map(({ key, label, rolling }) => ({ key, label, rolling, value: label }));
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
  const rows = $('alert-log')!;
  const pinnedSection = $('pinned-alerts')!;
  const pinnedCount = $('pinned-alert-count')!;
  const pinnedRows = $('pinned-alert-log')!;

  // What the last call handed over. The filters only choose from these lists and never change
  // them.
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
    // The unit labels go in first. A set keeps the order of insertion, which the slice below
    // relies on to find the others.
    const wanted = new Set(unitScopes.map(({ label }) => label));
    for (const entry of [...shown, ...pinned]) wanted.add(entry.scope);
    // The current choice stays on offer even when no alert has that scope any more; otherwise
    // refilling the list could drop the filter.
    if (scope.value) wanted.add(scope.value);
    const offered = new Set([...scope.options].map(({ value }) => value));
    // The one option more is the entry for all scopes. Twelve wanted labels thus match thirteen
    // offered values, and the list is then left as it is.
    if (offered.size === wanted.size + 1 && [...wanted].every(label => offered.has(label))) return;
    const others = [...wanted]
      .slice(unitScopes.length)
      .map(label => ({ key: label, label, group: 'Sessions et autres alertes' }));
    fillTimeframeOptions(scope, [...unitScopes, ...others], everyScope);
  }

  function statusText({ range, ...wanted }: AlertFilter, matching: number): string {
    // Dates that make no valid range come before any count, which would mean little here.
    if (range.invalid) return 'Vérifie les dates. La fin doit être égale ou postérieure au début.';
    const filtered =
      wanted.scope ||
      wanted.indicator ||
      wanted.search.trim() ||
      range.from ||
      range.to ||
      range.field === 'out';
    // The count is out of the alerts held here, not out of all that were recorded.
    if (filtered) return `${matching} / ${shown.length} alertes récentes correspondent aux filtres`;
    if (!total) return 'Aucune alerte enregistrée.';
    return `${Math.min(total, limit)} alertes affichées · dernières détections en haut`;
  }

  function drawRows(body: HTMLElement, entries: readonly AlertEntry[]): void {
    // A new alert adds one row: the others are neither rewritten nor worked out again.
    const row = (entry: AlertEntry) => guard([entry.endTime], () => alertRow(entry));
    // The alert object itself is the key, so a row moves along with its alert when newer ones come
    // in above. Because of the guard, an alert changed in place is drawn anew only when its
    // `endTime` differs.
    render(
      repeat(entries, entry => entry, row),
      body,
    );
  }

  function draw(): void {
    const filter = readFilter();
    const matching = shown.filter(entry => matchesAlertFilter(entry, filter));
    drawRows(rows, matching);
    paint(status, statusText(filter, matching.length), 'detail');
    // The pinned alerts go through the same filter, read once for both tables.
    drawPinned(filter);
  }

  function drawPinned(filter: AlertFilter): void {
    const matching = pinned.filter(entry => matchesAlertFilter(entry, filter));
    // The whole section disappears when no pinned alert matches, also when the filters alone are
    // the cause.
    pinnedSection.hidden = !matching.length;
    paint(pinnedCount, `${matching.length}/${pinnedAlertLimit}`);
    drawRows(pinnedRows, matching);
  }

  fillTimeframeOptions(scope, unitScopes, everyScope);
  indicator.replaceChildren(
    new Option('Tous les indicateurs', ''),
    ...alertIndicators.map(([key, label]) => new Option(label, key)),
  );
  for (const control of [scope, indicator, timeField, from, to]) control.addEventListener('change', draw);
  // The search redraws at each keystroke; the other fields wait for a finished change.
  search.addEventListener('input', draw);
  $('alert-log-reset')!.addEventListener('click', () => {
    // Setting a value from code fires no event, so the redraw below has to be called by hand. The
    // time field goes back to 'in', as only 'out' counts as a filter in the status.
    for (const control of [scope, indicator, search, from, to]) control.value = '';
    timeField.value = 'in';
    draw();
  });

  return {
    drawAlertLog(entries, recorded, most, options) {
      shown = entries.slice(0, most);
      total = recorded;
      limit = most;
      pinned = options.pinned;
      // The scopes are refilled after the lists are set, which they are gathered from, and before
      // the draw, which reads the chosen scope.
      offerScopes();
      draw();
    },
    drawPinnedAlerts(entries) {
      // Redraws the pinned section only; the log and its status stay as they are.
      pinned = entries;
      drawPinned(readFilter());
    },
  };
}

/**
 * An ordinary alert with any other tone gets no label, whereas news also has one for the neutral
 * side.
 */
const sideLabels = { bull: 'Bull', bear: 'Bear' };
const newsSideLabels = { bull: 'Haussier', bear: 'Baissier', neutral: 'Neutre / indéfini' };

function alertRow(entry: AlertEntry) {
  const isNews = entry.type === publishedNewsType;
  // An empty tone leaves the `data-direction` attribute out altogether instead of setting it to an
  // empty value.
  const tone = alertTone(entry);
  const labels: Partial<Record<string, string>> = isNews ? newsSideLabels : sideLabels;
  const side = labels[tone];
  // The style lays the rows out as grids, which would cost them their meaning without these roles.
  return html`<tr role="row" data-direction=${tone || nothing} ?data-news=${isNews}>
    <th scope="row" role="rowheader">${minute(entry.time)}</th>
    <td role="cell">${minute(entry.endTime)}</td>
    <td role="cell">${entry.contract}</td>
    <td role="cell">${entry.scope}</td>
    <td role="cell" class="alert-name">${side ? html`<span class="alert-direction">${side}</span> ` : nothing}${isNews ? newsName(entry) : entry.name}</td>
    <td role="cell">${entry.value}</td>
  </tr>`;
}

function minute(time: number | undefined) {
  const local = alertLocalMinute(time);
  // This return must come before `toISOString`, which throws when a missing time makes an invalid
  // date.
  if (!local) return missing;
  // The cell shows the local minute, while the tooltip and `datetime` give the exact instant in
  // UTC.
  const instant = new Date(time!).toISOString();
  return html`<time datetime=${instant} title=${instant}>${local.replace('T', ' ')}</time>`;
}

function newsName(entry: AlertEntry) {
  const link = newsLink(entry.link);
  // Without a usable link the headline becomes a button, so it can still be reached by keyboard
  // and opens the details in a dialog.
  return link
    ? html`<a class="news-alert-link" href=${link} target="_blank" rel="noopener noreferrer">${entry.name}</a>`
    : html`<button type="button" class="news-alert-link" @click=${() => showAlertNews(entry)}>${entry.name}</button>`;
}

/** Shows a headline that has no article to open. */
function showAlertNews({ name, value, time }: AlertEntry): void {
  $('alert-news-headline')!.textContent = name;
  $('alert-news-source')!.textContent =
    `${value || 'Source inconnue'} · ${alertDate(time)} · ${newsClock(time)} NY`;
  const dialog = $<HTMLDialogElement>('alert-news-detail')!;
  // `showModal` can throw on a dialog that is already open, so in that case only the texts above
  // are replaced.
  if (!dialog.open) dialog.showModal();
}
