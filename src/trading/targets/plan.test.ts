/*
 * Checks the prices and lines derived from a reference trade, and how its live plan is stored and
 * shared between windows. The drawing tests call pure functions on one sample plan. The others
 * open windows with `openWindow`; those given the same memory area see each other's saves, which
 * arrive asynchronously and are therefore awaited with `vi.waitFor`.
 */
import { expect, it, vi } from 'vitest';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createLiveTargetPlan, targetPlanKeys } from './live-plan';
import { chartTargetLevels, isDrawable, withoutEntry } from './plan';
import type { TargetPlan } from './types';

const contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
const plan: TargetPlan = {
  contractId: 'MNQ',
  side: 'long',
  entry: 100,
  contracts: 2,
  levels: [
    { tag: 'TP1', value: 100, unit: 'usd' },
    { tag: 'SL1', value: 98, unit: 'price' },
  ],
};

it('draws the entry unless the position stands at it', () => {
  // 100 dollars over two contracts at 2 dollars a point are 25 points, hence TP1 at 125. The entry
  // at 100 disappears only when the position's average equals it.
  const prices = (average: number) =>
    chartTargetLevels(plan, contract, average).map(({ level }) => level.price);
  expect(prices(101)).toEqual([100, 125, 98]);
  expect(prices(100)).toEqual([125, 98]);
});

it('refuses a plan with a level that has no price', () => {
  expect(isDrawable(plan, contract)).toBe(true);
  // With no tick value the dollar target can't be turned into a price, so fewer levels come back
  // than the plan has.
  expect(isDrawable(plan, { ...contract, tickValue: 0 })).toBe(false);
});

it('keeps distances when the entry is reset', () => {
  // The stop at 98 lies 2 points from the entry at 100. The dollar target is a distance already
  // and stays untouched.
  expect(withoutEntry(plan, 0.25).levels[1]).toEqual({ tag: 'SL1', value: 2, unit: 'points' });
});

/** The reference trade of a window; all windows of an area share it. */
async function openWindow(area = createMemoryArea(), shown = contract) {
  const settings = createSettings(area);
  const live = createLiveTargetPlan(() => shown, settings.save);
  // Loading and later changes both go through `adopt`, which replaces the plan, the alert switch
  // and the visibility together.
  settings.add({ name: 'plan', keys: targetPlanKeys, restore: live.adopt, follow: live.adopt });
  await settings.restore();
  return live;
}

it('lets levels alert again only when the plan has changed', async () => {
  const live = await openWindow();
  live.save(plan, true, 'dialog');
  live.watched.reached.add('MNQ:TP1');
  // A copy with equal content counts as unchanged, so a dialog save keeps the levels already
  // reached.
  live.save({ ...plan }, true, 'dialog');
  expect(live.watched.reached.size).toBe(1);
  live.save({ ...plan, entry: 101 }, true, 'dialog');
  expect(live.watched.reached.size).toBe(0);
});

it('hides a stored plan on another contract, and binds one that names none', async () => {
  const other = createMemoryArea({ targetPlan: { ...plan, contractId: 'NQ' } });
  const hidden = await openWindow(other);
  // Binding leaves a plan alone that already names a contract, so the one for NQ stays hidden.
  hidden.bindTargetPlan(contract);
  expect(hidden.plan()).toBeUndefined();
  const area = createMemoryArea({ targetPlan: { ...plan, contractId: undefined } });
  (await openWindow(area)).bindTargetPlan(contract);
  await vi.waitFor(async () => expect(await area.get('targetPlan')).toEqual({ targetPlan: plan }));
});

it('keeps the levels and alerts of one window when another freezes the entry a moment later', async () => {
  const area = createMemoryArea();
  const [here, there] = [await openWindow(area), await openWindow(area)];
  here.save(plan, true, 'dialog');
  // This window still holds no plan, so only the contract and the entry differ from its defaults
  // and are written over the stored plan. The empty levels and single contract don't replace the
  // other window's, and a freeze ignores the alerts argument.
  there.save({ ...there.defaults(), levels: [], contractId: 'MNQ', entry: 101 }, false, 'freeze');
  for (const live of [here, there, await openWindow(area)])
    await vi.waitFor(() => expect([live.plan(), live.alerts()]).toEqual([{ ...plan, entry: 101 }, true]));
  here.save({ ...plan, entry: 101, levels: [plan.levels[0]] }, true, 'dialog');
  // Both windows change the levels, and the later save replaces the whole list: SL1 alone remains,
  // not a mix with TP1.
  there.save({ ...plan, entry: 101, levels: [plan.levels[1]] }, true, 'dialog');
  await vi.waitFor(() => expect(here.plan()?.levels).toEqual([plan.levels[1]]));
});
