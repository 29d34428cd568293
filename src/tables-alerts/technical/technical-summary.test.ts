/*
 * Checks how the votes of a unit become a bias, what changes the signature and which price a
 * snapshot uses. The summary tests pass a shown bar and ready-made averages; the snapshot test
 * passes a closed bar, a last price and a fixed clock.
 */
import { expect, test } from 'vitest';
import { smaDefinitions } from '../../market-time/indicators/averages';
import type { Bar } from '../../market-time/types';
import { summarizeFrame, technicalSnapshot } from './technical-summary';

const bar = (h: number, l: number, c = (h + l) / 2, o = c): Bar => ({ time: 0, o, h, l, c });
/** Averages that stand in order below (1) or above (-1) any price near 100. */
const averages = (side: number) =>
  smaDefinitions.map(([length]) => ({
    value: 100 - side * (length / 10),
    change: side,
    direction: side,
    count: 1,
    capped: false,
  }));
/**
 * An omitted mode or average leaves its vote null, not neutral. With no closed bars the structure
 * can't vote either, so at most four of the five votes are known.
 */
const summary = (price: number, mode: number | undefined, sma?: number, ema?: number, shown = bar(102, 98)) =>
  summarizeFrame(
    { closed: [], current: shown, smas: sma && averages(sma), emaMetrics: ema && averages(ema) } as never,
    price,
    mode === undefined ? undefined : { price: mode },
  );

// Price 101 over mode 100 scores 4 with both averages and the bar's middle. Mode 101 votes 0 and
// leaves 3; mode 102 votes -1 and leaves 2, too few for a direction.
test('the bias follows the votes that are known', () => {
  const bias = (...from: Parameters<typeof summary>) => summary(...from)?.bias;
  expect(bias(101, 100)).toBe('Données insuffisantes');
  expect(bias(101, 100, 1, 1)).toBe('Haussier · Fort');
  expect(bias(99, 100, -1, -1)).toBe('Baissier · Fort');
  expect(bias(101, 101, 1, 1)).toBe('Haussier · Modéré');
  expect(bias(101, 102, 1, 1)).toBe('Range');
  // A bar without range has no middle to stand above.
  expect(bias(101, 100, 1, 1, bar(100, 100))).toBe('Haussier · Modéré');
  expect(summary(101, 100, 1)?.reasoning).toBe(
    '3 à la hausse · 0 à la baisse · 0 neutre(s) · 2 indisponible(s)',
  );
});

test('the signature changes with the signals, not with the price', () => {
  const rising = bar(110, 100, 109, 101);
  const at = (price: number) => summary(price, 100, 1, 1, rising)?.signature;
  // All three prices lie above the mode of 100 and the middle of 105; what differs at 107 is the
  // pair of Fibonacci levels around it.
  expect(at(108.5)).toBe(at(109.5));
  expect(at(108.5)).not.toBe(at(107));
});

test('an old price gives way to the close of the last bar', () => {
  const series = { closed: [bar(102, 98, 101)] };
  const read = (age: number, ready = true) =>
    technicalSnapshot(series, { price: 150, time: 1_000_000 - age }, ready, 1_000_000);
  // The age limit is inclusive: 90 000 ms still counts as live.
  expect(read(90_000)).toMatchObject({ source: 'En direct', details: expect.stringContaining('Prix 150') });
  for (const old of [read(90_001), read(0, false)])
    expect(old).toMatchObject({
      source: 'Dernière bougie disponible',
      details: expect.stringContaining('Prix 101'),
    });
  expect(read(0)?.signature).not.toBe(read(90_001)?.signature);
});
