/*
 * Exercises the sizing policy against an in-memory storage area: what normalising makes of a
 * stored record, how two policies on one area merge their fields, and that a failed write rejects
 * while the change stays in force.
 */
import { expect, test } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createSizingPolicy } from './policy';
import { normalizePositionSizingSettings } from './saved-settings';

test('a stored record keeps what is valid', () => {
  // The comma becomes a decimal point, 25 % and the fractional ticks are refused and give way to
  // defaults, and the repeated 50 is dropped with the order kept.
  const stored = {
    accountSize: '50000,5',
    riskPercent: 25,
    slippageTicks: 1.5,
    simulationRiskBudgets: '50 ; 25;50',
  };
  expect(normalizePositionSizingSettings(stored)).toMatchObject({
    mode: 'auto',
    accountSize: 50_000.5,
    riskPercent: 0.25,
    slippageTicks: 2,
    simulationRiskBudgets: [50, 25],
  });
});

test('two windows keep each other’s fields, and custom values wait behind the automatic profile', async () => {
  const area = createMemoryArea();
  const [one, other] = [0, 1].map(() => createSizingPolicy(area, () => {}));
  await Promise.all([one.change({ riskPercent: 1 }), other.change({ maxContracts: 5 })]);
  // The mode is still automatic, so the stored 1 and 5 don't show yet.
  expect(one.effective()).toMatchObject({ riskPercent: 0.25, maxContracts: 3 });
  await other.change({ mode: 'custom' });
  await expect.poll(one.effective).toMatchObject({ riskPercent: 1, maxContracts: 5 });
});

test('a change that can’t be stored is told and stays in force', async () => {
  const policy = createSizingPolicy(
    { ...createMemoryArea(), set: () => Promise.reject(new Error('full')) },
    () => {},
  );
  await expect(policy.change({ mode: 'custom', riskPercent: 1 })).rejects.toThrow();
  expect(policy.effective().riskPercent).toBe(1);
});
