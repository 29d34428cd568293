import { expect, it, vi } from 'vitest';
import { createLiveTargetPlan } from './live-plan';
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
  const prices = (average: number) =>
    chartTargetLevels(plan, contract, average).map(({ level }) => level.price);
  expect(prices(101)).toEqual([100, 125, 98]);
  expect(prices(100)).toEqual([125, 98]);
});

it('refuses a plan with a level that has no price', () => {
  expect(isDrawable(plan, contract)).toBe(true);
  expect(isDrawable(plan, { ...contract, tickValue: 0 })).toBe(false);
});

it('keeps distances when the entry is reset', () => {
  expect(withoutEntry(plan, 0.25).levels[1]).toEqual({ tag: 'SL1', value: 2, unit: 'points' });
});

it('lets levels alert again only when the plan has changed', () => {
  const live = createLiveTargetPlan(() => contract, vi.fn());
  live.save(plan, true, 'dialog');
  live.watched.reached.add('MNQ:TP1');
  live.save({ ...plan }, true, 'dialog');
  expect(live.watched.reached.size).toBe(1);
  live.save({ ...plan, entry: 101 }, true, 'dialog');
  expect(live.watched.reached.size).toBe(0);
});

it('hides a stored plan on another contract, and binds one that names none', () => {
  const store = vi.fn();
  const live = createLiveTargetPlan(() => contract, store);
  live.restore({ targetPlan: { ...plan, contractId: 'NQ' } });
  live.bindTargetPlan(contract);
  expect(live.plan()).toBeUndefined();
  live.restore({ targetPlan: { ...plan, contractId: undefined } });
  live.bindTargetPlan(contract);
  expect(store).toHaveBeenCalledExactlyOnceWith({ targetPlan: plan });
});
