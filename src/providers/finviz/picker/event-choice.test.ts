/*
 * Checks the stored choice of companies and event kinds, and the ranking behind the ten heaviest.
 * Two choices over one memory area stand for two windows, which learn of each other's writes
 * through the area's change events. Because changes show at once and are written later, the tests
 * look both before and after the writes have settled.
 */
import { expect, test, vi } from 'vitest';
import { ndxConstituents, ndxWeightStorageKey } from '../../../market-time/nasdaq-roster';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createEventChoice } from './event-choice';
import { rankCompanies } from './ranking';

/**
 * A timer runs after the promise callbacks already queued, so the in-memory writes are finished by
 * then.
 */
const settle = () => new Promise(resolve => setTimeout(resolve));

test('each company and kind is chosen for all windows, whatever these change at the same time', async () => {
  const area = createMemoryArea({ 'chartFinvizSelectionV1:AMD:rating': false });
  const windows = [createEventChoice(area, vi.fn()), createEventChoice(area, vi.fn())];
  await Promise.all(windows.map(({ ready }) => ready));
  // One stored refusal leaves one company fewer for ratings. For dividends nothing is refused, and
  // undefined stands for all.
  expect(windows[0].selection('rating')).toHaveLength(ndxConstituents.length - 1);
  expect(windows[0].selection('dividend')).toBeUndefined();

  windows[0].change([['AAPL', 'earnings', false]]);
  // Read before the write has settled, and with a symbol in small letters.
  expect(windows[0].allows({ symbol: 'aapl', kind: 'earnings' })).toBe(false);
  windows[1].change([['MSFT', 'earnings', false]]);
  await settle();
  for (const choice of windows) {
    expect(choice.allows({ symbol: 'AAPL', kind: 'earnings' })).toBe(false);
    expect(choice.allows({ symbol: 'MSFT', kind: 'earnings' })).toBe(false);
    expect(choice.allows({ symbol: 'MSFT', kind: 'dividend' })).toBe(true);
    // IBM isn't in the index, so it is refused although no choice is stored for it.
    expect(choice.allows({ symbol: 'IBM', kind: 'dividend' })).toBe(false);
  }
});

test('a choice that could not be stored is taken back', async () => {
  const area = createMemoryArea();
  // The area reads normally but refuses each write, so the change shows at first and falls back to
  // the default, shown.
  const choice = createEventChoice({ ...area, set: () => Promise.reject(new Error('full')) }, () => {});
  await choice.ready;
  choice.change([['AAPL', 'earnings', false]]);
  await settle();
  expect(choice.isShown('AAPL', 'earnings')).toBe(true);
  expect(choice.notice()).toBe('Sélection non enregistrée. Réessaie.');
});

test('observed weights rank the companies when there are enough of them', async () => {
  const time = Date.parse('2026-12-01T12:00Z');
  const weights = (count: number) => ({
    time,
    entries: ndxConstituents.slice(0, count).map(([symbol]) => [symbol, symbol === 'AEP' ? 50 : 0.5]),
  });
  const first = (stored: unknown, now = time) => rankCompanies(stored, now).rows[0][0];
  // AEP is given a weight of 50 so that it leads if the observed weights are used. With 95 they
  // are; with 94, or when observed a millisecond after now, the built-in order puts AAPL first.
  expect(first(weights(95))).toBe('AEP');
  expect(first(weights(94))).toBe('AAPL');
  expect(first(weights(95), time - 1)).toBe('AAPL');

  const choice = createEventChoice(createMemoryArea({ [ndxWeightStorageKey]: null }), () => {});
  await choice.ready;
  expect(choice.topTenSymbols()).toEqual([
    'AAPL',
    'NVDA',
    'MSFT',
    'AMZN',
    'SPCX',
    'GOOGL',
    'GOOG',
    'AVGO',
    'META',
    'TSLA',
  ]);
});
