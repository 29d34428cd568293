/*
 * Pins down how stored overlay choices are read, migrated and changed. The migration cases feed
 * whole stored records through `migrateOverlays`, and the store test runs `choose` against a small
 * in-memory record that stands for the shared storage. The last test checks that unsound period
 * settings fall back or drop out.
 */
import { describe, expect, test, vi } from 'vitest';
import { normalizedPeriodSettings } from './chart-period-settings';
import { createOverlayStore, migrateOverlays } from './overlays';

describe('the stored overlays', () => {
  const day = ['High / Low', 'Fibo'];
  // Name, stored record, expected overlays, expected `carriedOver`. Only a literal `true` counts
  // as a switch, so 'yes' adds no VWAP. An empty list is a choice and keeps the usual overlays of
  // 1d away, while 'SMA' for 1h isn't a list and is dropped.
  const cases: [string, Record<string, unknown>, Record<string, string[]>, boolean][] = [
    ['nothing stored', {}, { '1d': day }, true],
    [
      'a list from before the day’s levels',
      { chartOverlays: { '1d': ['POC'] } },
      { '1d': ['POC', ...day] },
      true,
    ],
    [
      'the single switches',
      { chartPoc: true, chartVwap: 'yes', chartFvg: true, chartOverlays: { '5m': ['FVG', 'SMA'] } },
      { '1d': [...day, 'POC'], '5m': ['FVG', 'SMA'] },
      true,
    ],
    [
      'a choice of today',
      {
        chartOverlays: { '1d': [], '1h': 'SMA', week: ['Open'] },
        chartLevelOptionsSaved: true,
        chartIndicatorsByUnit: true,
        chartPoc: true,
      },
      { '1d': [], week: ['Open'] },
      false,
    ],
  ];
  test.each(cases)('%s', (_, stored, overlays, carriedOver) => {
    expect(migrateOverlays(stored, '5m')).toEqual({ overlays, carriedOver });
  });
});

test('a choice is stored in the order of the menus, beside what other windows have stored meanwhile', () => {
  const stored: Record<string, unknown> = {
    chartOverlays: { '5m': ['Fibo'], '1h': ['SMA'] },
    chartRegressions: ['1h'],
  };
  // A change given as a function must get the value stored at that moment, or the merge with other
  // windows would not be exercised.
  const save = vi.fn((changes: Record<string, unknown>) => {
    for (const [key, change] of Object.entries(changes))
      stored[key] = typeof change === 'function' ? change(stored[key]) : change;
  });
  const changed = vi.fn();
  const store = createOverlayStore({ save, changed });
  const before = store.overlays;
  store.choose('5m', 'High / Low', true);
  expect(store.overlays).not.toBe(before);
  // The store was never restored, so it doesn't know the stored Fibo; only the record below gets
  // both.
  expect(store.overlays['5m']).toEqual(['High / Low']);
  store.choose('5m', 'Régression', true);
  expect(stored).toEqual({
    chartOverlays: { '1d': ['High / Low', 'Fibo'], '5m': ['High / Low', 'Fibo'], '1h': ['SMA'] },
    chartLevelOptionsSaved: true,
    chartRegressions: ['5m', '1h'],
  });

  // Clears the calls counted so far, but keeps the implementation of `save`.
  save.mockClear();
  changed.mockClear();
  store.choose('5m', 'Régression', true);
  expect(save).not.toHaveBeenCalled();
  expect(changed).not.toHaveBeenCalled();
});

test('only sound periods of known units come back', () => {
  // A period of 501 is expected to become 20 and a `smoothK` of 0 to become 3, while the sound
  // period 21 beside it stays.
  const settings = normalizedPeriodSettings({
    median: { '5m': { period: 501 }, '2m': { period: 9 } },
    adx: { '5m': { period: 7, showDI: false }, '1h': 'x', '1d': { period: 20 } },
    stochastic: { '5m': { period: 21, smoothK: 0 } },
  });
  expect(settings).toEqual({
    median: { '5m': { period: 20 } },
    adx: { '5m': { period: 7, showDI: false }, '1d': { period: 20, showDI: true } },
    stochastic: { '5m': { period: 21, smoothK: 3, smoothD: 3 } },
  });
  expect(normalizedPeriodSettings(null)).toEqual({ median: {}, adx: {}, stochastic: {} });
});
