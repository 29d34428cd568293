import type { AlertEntry } from '../../feeds/alert-records';
import { searchText } from '../../shell/values/search-text';
import { alertIndicator, alertLocalMinute } from './alert-journal';

/** New York minutes between which an alert begins ("in") or ends ("out"), both included. */
export interface AlertDateRange {
  field: 'in' | 'out';
  from: string;
  to: string;
  /** A bound is no minute, or the start lies after the end: nothing matches. */
  invalid: boolean;
}

function isMinute(text: string): boolean {
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(text)) return false;
  const time = Date.parse(`${text}Z`);
  return Number.isFinite(time) && new Date(time).toISOString().startsWith(text);
}

/** Reads the date filter of the alert log; an empty bound is open. */
export function alertDateRange(field: string, from = '', to = ''): AlertDateRange {
  const invalid = [from, to].some(bound => bound && !isMinute(bound)) || Boolean(from && to && from > to);
  return { field: field === 'out' ? 'out' : 'in', from, to, invalid };
}

/** Whether an alert lies in the range by the New York clock, as it is shown. */
export function alertInDateRange(
  { time, endTime }: Pick<AlertEntry, 'time' | 'endTime'>,
  { field, from, to, invalid }: AlertDateRange,
): boolean {
  if (invalid) return false;
  if (field === 'in' && !from && !to) return true;
  const minute = alertLocalMinute(field === 'in' ? time : endTime);
  return minute !== undefined && (!from || minute >= from) && (!to || minute <= to);
}

/** What the trader wants to see of the alert log; an empty text or a missing range wants everything. */
export interface AlertFilter {
  scope: string;
  indicator: string;
  search: string;
  range: AlertDateRange;
}

/** Whether an alert passes the filter. An alert of a composite rule also passes by the units that the rule reads. */
export function matchesAlertFilter(
  entry: AlertEntry,
  { scope, indicator, search, range }: AlertFilter,
): boolean {
  if (!alertInDateRange(entry, range)) return false;
  if (scope && entry.scope !== scope && !entry.frames?.includes(scope)) return false;
  if (indicator && alertIndicator(entry) !== indicator && !entry.indicators?.includes(indicator))
    return false;
  const wanted = searchText(search);
  const { name, contract, value } = entry;
  return !wanted || searchText([name, contract, value, entry.scope].join(' ')).includes(wanted);
}
