/*
 * Checks the rules that sort, colour, end, filter and pin alerts, on plain entries without a page.
 * Times are built from New York minutes, because the date filter compares that clock and not UTC.
 */
import { expect, test } from 'vitest';
import type { AlertEntry } from '../../feeds/alert-records';
import { inNewYork } from '../../market-time/time/clock';
import { alertDateRange, alertInDateRange, matchesAlertFilter } from './alert-filter';
import { alertIndicator, alertTone, createPinnedAlertHistory, endAlertPeriod } from './alert-journal';

/**
 * Minutes count from midnight in New York: 570 is 09:30.
 */
const at = (minute: number, date = '2024-03-08') => inNewYork(Date.parse(date), minute);
/**
 * Builds a fresh object per call, which matters because `endAlertPeriod` writes to its entry.
 * There is no `type`, `endTime` or `ruleId` unless a test adds one.
 */
const entry = (fields: Partial<AlertEntry> = {}): AlertEntry => ({
  time: at(9 * 60 + 30),
  contract: 'MNQH4',
  scope: '1 h',
  name: 'Nouveau high',
  value: '18 000,00',
  ...fields,
});

// The type decides the family first, then a known `indicator`, then the text. So "La Fed ↑" is
// news, and its neutral direction wins over the arrow. "TP1 atteint" is found through its type,
// "Double sommet (M)" through the known chart patterns.
test.each<[Partial<AlertEntry>, family: string, tone: string]>([
  [{ name: 'Prix / EMA 20 ↑', type: 'Prix / EMA 20' }, 'ema', 'bull'],
  [{ name: 'SMA 200 High ↓', type: 'SMA 200 High' }, 'sma', 'bear'],
  [{ name: 'Perfect Strong Down Trend' }, 'sma', 'bear'],
  [{ name: 'Double sommet (M)' }, 'patterns', 'bear'],
  [{ name: 'Bollinger · Réintégration Bull' }, 'bollinger', 'bull'],
  [{ name: 'Volatilité anormale' }, 'volatility', 'volatility'],
  [{ name: 'TP1 atteint', type: 'TP/SL' }, 'targets', ''],
  [{ name: 'Nouveau low' }, 'levels', 'bear'],
  [{ name: 'Cassure ↑', type: 'Alerte personnalisée' }, 'custom', ''],
  [{ name: 'Cassure', type: 'Alerte personnalisée', direction: 'bear' }, 'custom', 'bear'],
  [{ name: 'Range', type: 'Alerte personnalisée', kind: 'volatility' }, 'custom', 'volatility'],
  [{ name: 'La Fed ↑', type: 'Nouvelle importante', direction: 'neutral' }, 'news', 'neutral'],
  [{ name: 'BOS ↑', type: 'unit:bos:1', indicator: 'structure' }, 'structure', 'bull'],
  [{ name: 'Inconnue' }, 'other', ''],
])('%j belongs to %s and is toned "%s"', (fields, family, tone) => {
  expect([alertIndicator(entry(fields)), alertTone(entry(fields))]).toEqual([family, tone]);
});

test('a period ends once, and never before it began', () => {
  const alert = entry();
  expect(endAlertPeriod(alert, alert.time - 1)).toBe(false);
  // NaN fails the comparison with the start. Both refusals leave `endTime` unset, so the next call
  // can still succeed.
  expect(endAlertPeriod(alert, Number.NaN)).toBe(false);
  expect(endAlertPeriod(alert, alert.time + 5)).toBe(true);
  expect(endAlertPeriod(alert, alert.time + 9)).toBe(false);
  expect(alert.endTime).toBe(alert.time + 5);
});

test('dates are compared by the New York minute, and impossible ones match nothing', () => {
  // The last millisecond of 09:30 still belongs to that minute, so a range from 09:30 to 09:30
  // matches it.
  const alert = entry({ time: at(570) + 59_999 });
  const matches = (field: string, from?: string, to?: string) =>
    alertInDateRange(alert, alertDateRange(field, from, to));
  expect(matches('in')).toBe(true);
  expect(matches('in', '2024-03-08T09:30', '2024-03-08T09:30')).toBe(true);
  expect(matches('in', '2024-03-08T09:31')).toBe(false);
  // An alert without an end matches no "out" range, even one with both bounds open.
  expect(matches('out')).toBe(false);
  // February 30 has the right shape, but fails whether the engine rejects it or rolls it over into
  // March, as the date must read back unchanged.
  expect(alertDateRange('in', '2024-02-30T10:00').invalid).toBe(true);
  expect(alertDateRange('in', '2024-03-09T00:00', '2024-03-08T00:00').invalid).toBe(true);
  // The hour that happens twice: both of its half hours are 01:30.
  const twice = '2024-11-03T01:30';
  for (const shift of [0, 3_600_000])
    expect(alertInDateRange({ time: at(90, '2024-11-03') + shift }, alertDateRange('in', twice, twice))).toBe(
      true,
    );
});

test('the filter finds accents, and composite rules by the units that they read', () => {
  const alert = entry({ name: 'Volatilité anormale', scope: 'Personnalisée', frames: ['5 min'] });
  const all = { scope: '', indicator: '', search: '', range: alertDateRange('in') };
  // The search ignores accents and outer spaces, and 5 min passes through `frames` although the
  // entry's own scope differs.
  expect(matchesAlertFilter(alert, { ...all, search: ' volatilite ', scope: '5 min' })).toBe(true);
  expect(matchesAlertFilter(alert, { ...all, scope: '1 min' })).toBe(false);
  expect(matchesAlertFilter(alert, { ...all, indicator: 'volatility' })).toBe(true);
});

test('pinned alerts are the newest recorded of the asked rules', () => {
  const history = createPinnedAlertHistory();
  // Rule b gets 3, 6, 9 and 12, rule a the other eight. Times run backwards, so sorting by time
  // instead of by order of recording would fail here.
  for (let i = 1; i <= 12; i++) history.add(entry({ ruleId: i % 3 ? 'a' : 'b', value: String(i), time: -i }));
  // Without a `ruleId` the entry isn't recorded.
  history.add(entry());
  const values = (rules: string[]) => history.read(rules).map(({ value }) => Number(value));
  // Asking for a twice doesn't repeat its alerts; the twelve found are cut to the ten newest,
  // dropping 2 and 1.
  expect(values(['b', 'a', 'a'])).toEqual([12, 11, 10, 9, 8, 7, 6, 5, 4, 3]);
  expect(values(['b'])).toEqual([12, 9, 6, 3]);
  history.retain(new Set(['b']));
  expect(values(['a'])).toEqual([]);
});
