import { expect, test } from 'vitest';
import type { StorageArea } from '../../../shell/host';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import type { RiskConfig, RiskLimit } from '../types';
import { defaultRisk } from './limits';
import { createRiskProfiles } from './profiles';
import { withConfig } from './record';

const usd = (value: number): RiskLimit => ({ value, unit: 'usd' });
const percent = (value: number): RiskLimit => ({ value, unit: 'percent' });
const sides = { daily: -1, gain: 1 };
const both = ['daily', 'gain'] as const;
const [closes, blocks] = ['liquidate', 'liquidate-block'];

/** What the trader changes in the settings of a limit. */
interface Change {
  limit?: RiskLimit;
  action?: string;
  contracts?: number;
}

/** A day of an account of 50,000 USD with a limit of 20 USD on its loss or its gain. */
async function openDay(key: keyof typeof sides, action = closes) {
  let config: RiskConfig = { ...defaultRisk, reference: 50_000, referenceSource: 'account' };
  const apply = ({ limit = config[key], action: next = config[`${key}Action`], contracts = 0 }: Change) => {
    config = { ...config, [key]: limit, [`${key}Action`]: next, contracts };
    return config;
  };
  const area = createMemoryArea({ 'tradingRisk:7': { config: apply({ limit: usd(20), action }) } });
  async function openWindow(storage: StorageArea = area) {
    const profiles = createRiskProfiles(storage, () => {});
    await profiles.load(7);
    return {
      save: (change: Change) => profiles.save(7, apply(change)),
      /** What becomes of a position at a loss, or a gain, of so many USD. */
      async meets(amount: number, whileItCloses = async () => {}) {
        const dailyPnl = sides[key] * amount;
        const readings = { available: true, session: 1, dailyPnl, equity: 50_000 + dailyPnl };
        const rule = profiles.live(7, readings).liquidation;
        await whileItCloses();
        if (rule) await profiles.completeLiquidation(7, rule);
        return rule ? (rule.blocked ? 'blocked' : 'closed') : 'open';
      },
    };
  }
  /** A window that hears of no change that another one makes. */
  const openDeaf = () => openWindow({ ...area, onChanged: { addListener() {}, removeListener() {} } });
  return { ...(await openWindow()), openDeaf };
}

test.each<[what: string, action: string, changes: Change[], then: Record<number, string>]>([
  ['another figure', closes, [{ limit: usd(100) }], { 99: 'open', 100: 'closed', 300: 'open' }],
  ['another unit', closes, [{ limit: percent(20) }], { 9999: 'open', 10000: 'closed' }],
  ['a lower figure', closes, [{ limit: usd(10) }], { 25: 'closed' }],
  ['none, then the same', closes, [{ limit: usd(0) }, { limit: usd(20) }], { 19: 'open', 20: 'closed' }],
  ['one that blocks', closes, [{ limit: usd(100), action: blocks }], { 99: 'open', 100: 'blocked' }],
  ['only a cap', closes, [{ contracts: 3 }], { 25: 'open', 300: 'open' }],
  ['only that it blocks', closes, [{ action: blocks }], { 0: 'blocked' }],
  [
    'that it blocks, and at once another that only closes',
    closes,
    [{ action: blocks }, { limit: usd(100), action: closes }],
    { 99: 'open', 100: 'closed' },
  ],
  ['another figure after a block', blocks, [{ limit: usd(100) }], { 0: 'blocked' }],
  ['none after a block, then another', blocks, [{ limit: usd(0) }, { limit: usd(100) }], { 0: 'blocked' }],
  ['one that only closes after a block', blocks, [{ action: closes }, { limit: usd(100) }], { 0: 'blocked' }],
])('a day’s limit is reached, and the trader sets %s', async (_, action, changes, then) => {
  for (const key of both) {
    const { meets, save } = await openDay(key, action);
    await meets(25);
    for (const change of changes) await save(change);
    for (const [amount, becomes] of Object.entries(then))
      expect([key, amount, await meets(Number(amount))]).toEqual([key, amount, becomes]);
  }
});

test('a lock that blocks outlives another figure also before it is judged again', () => {
  const config = { ...defaultRisk, daily: usd(20) };
  const { locks } = withConfig({ config, locks: { daily: 1 } }, { ...config, daily: usd(100) });
  expect(locks).toEqual({ daily: 1 });
});

test.each(both)('another %s limit is watched though the last one closes until after the save', async key => {
  const { save, meets } = await openDay(key);
  await meets(25, () => save({ limit: usd(100) }));
  expect([await meets(99), await meets(100)]).toEqual(['open', 'closed']);
});

test.each(both)('a window that still knows only the last %s limit spends nothing of another', async key => {
  const { openDeaf, save, meets } = await openDay(key);
  const deaf = await openDeaf();
  await save({ limit: usd(100) });
  expect(await deaf.meets(25)).toBe('closed');
  expect([await meets(99), await meets(100)]).toEqual(['open', 'closed']);
});
