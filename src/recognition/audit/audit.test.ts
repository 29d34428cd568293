/*
 * Runs the audit and the builders of its candidates on made-up prices with small times counted
 * from zero. A close at minute n is 10,000 + n, so a fixture forecast of 10,000 due at minute 10
 * misses by 10. Records can thus be compared whole and errors worked out by hand.
 */
import { expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { createForecastAudit } from './audit';
import { forecastAt } from './audit.fixture';
import { journalAuditRecord, recognitionAuditRecord } from './candidates';
import { auditConfigurationSignature } from './record';
import type { ForecastRecord } from './types';

/**
 * The mock stays the same function between calls, which is how the audit recognises minutes that
 * it has already read.
 */
const closes = (...ends: number[]) =>
  vi.fn(() => ends.map(end => ({ endTime: end * minute, c: 10_000 + end })));

// The first forecast spans minutes 0 to 10. One from minute 9 overlaps it, one from minute 10 just
// follows, and one of another frame belongs to another group.
test('a forecast is frozen once, without its outcome, and none may overlap it', () => {
  const { observe } = createForecastAudit();
  const first = observe(forecastAt(0, 5));
  expect(first).toEqual(forecastAt(0));
  expect(observe(forecastAt(0, undefined, { predicted: 1 }))).toEqual(first);
  expect(observe(forecastAt(9))).toBeUndefined();
  expect(observe(forecastAt(9, undefined, { frame: '5m' }))).toBeDefined();
  expect(observe(forecastAt(10))).toBeDefined();
});

test('only the exact close scores, the same minutes are read once, and the past sees no later outcome', () => {
  const { observe, settle, read } = createForecastAudit();
  observe(forecastAt(0));
  // Minute 10 is lacking while minute 11 is there: the target has been passed without its close,
  // so the record is marked and counted as changed.
  const holed = { scope: 'live', bars: closes(9, 11), now: 11 * minute };
  expect(settle(holed)).toBe(1);
  holed.bars.mockClear();
  settle(holed);
  expect(holed.bars).not.toHaveBeenCalled();
  expect(read().records).toEqual([
    { ...forecastAt(0), unscorableReason: expect.stringContaining('absente') },
  ]);
  settle({ scope: 'live', bars: closes(9, 10, 11), now: 12 * minute });
  expect(read().records).toEqual([{ ...forecastAt(0, 10), observedAt: 12 * minute }]);
  // The outcome was observed at minute 12, so a view at minute 11 must hide it. A view before the
  // origin holds no record at all.
  expect(read({ now: 11 * minute }).records).toEqual([forecastAt(0)]);
  expect(read({ now: -1 }).records).toEqual([]);
});

test('a band comes from the outcomes observed by the origin', () => {
  const { observe, settle } = createForecastAudit();
  const origins = Array.from({ length: 30 }, (_, index) => index * 10);
  for (const origin of origins) observe(forecastAt(origin));
  // The errors run from 10 to 300 in steps of 10, all observed at minute 305. The forecast from
  // minute 300 knows none of them, the one from 310 all 30. The lower quantile of 0.025 lies at
  // 0.025 × 29 = 0.725 steps above 10, which gives 17.25.
  settle({ scope: 'live', bars: closes(...origins.map(origin => origin + 10)), now: 305 * minute });
  expect(observe(forecastAt(300))!.lower).toBeUndefined();
  expect(observe(forecastAt(310))).toMatchObject({ bandCalibrationN: 30, lower: expect.closeTo(10_017.25) });
});

test('a failed write says so and is made up for', async () => {
  const save = vi
    .fn(async (records: readonly ForecastRecord[]) => [...records])
    .mockRejectedValueOnce(new Error('full'));
  const audit = createForecastAudit({ load: async () => [], save });
  await audit.ready;
  audit.observe(forecastAt(0));
  await audit.flush();
  expect(audit.read().status).toContain('non sauvegardé');
  // The failed records were put back among the unsaved ones, so this flush sends them again and
  // clears the status.
  await audit.flush();
  expect(save).toHaveBeenLastCalledWith([forecastAt(0)], 6000);
  expect(audit.read().status).toBe('');
});

test('a forecast that is seen too late, or stops short, is no candidate', () => {
  const at = (now: number) => ({ scope: 'live', symbol: 'NQ', source: 'x', frame: '1m', now });
  const journal = (now: number) =>
    journalAuditRecord(
      { key: '5m', anchor: 1, paths: [[], [2, 3], []] },
      { ...at(now), frameDuration: 5 * minute, closedEnd: 0 },
    );
  expect(journal(30_000)).toMatchObject({
    frame: '5m',
    predicted: 3,
    originTime: 30_000,
    targetTime: 10 * minute,
  });
  // The limit of 30 seconds after the close is inclusive, so one second more is too late.
  expect(journal(31_000)).toBeUndefined();
  const recognition = (now: number, offset: number, sampleSize = 30, isProvisional = false) =>
    recognitionAuditRecord(
      { isProvisional, sampleSize, asOf: 0, horizon: 10, anchor: 1, meanPath: [{ offset, c: 2 }] },
      at(now),
    );
  expect(recognition(1, 10)!.id).toBe(recognition(2, 10)!.id);
  // In turn: the target is already reached, the path ends at 5 of 10 minutes, and 29 samples fall
  // short of 30.
  const unfit = [recognition(10 * minute, 10), recognition(1, 5), recognition(1, 10, 29)];
  expect([...unfit, recognition(1, 10, 30, true)].filter(Boolean)).toEqual([]);
  expect(auditConfigurationSignature(undefined)).toBe('nf0rvp');
});
