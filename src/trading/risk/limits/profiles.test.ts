import { afterEach, expect, test, vi } from 'vitest';
import type { StorageArea } from '../../../shell/host';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import type { RiskConfig, RiskMetrics } from '../types';
import { createLimitWatch } from './limit-watch';
import { defaultRisk } from './limits';
import { createRiskProfiles } from './profiles';

const key = 'tradingRisk:7';
const usd = (value: number) => ({ value, unit: 'usd' as const });
const limited: RiskConfig = {
  ...defaultRisk,
  daily: usd(500),
  reference: 50_000,
  referenceSource: 'account',
};
const at = (dailyPnl: number, session = 1): RiskMetrics => ({
  available: true,
  session,
  dailyPnl,
  accountBalance: 50_000,
  equity: 50_000 + dailyPnl,
});
const idle = () => new Promise(resolve => setImmediate(resolve));

afterEach(() => void vi.restoreAllMocks());

async function open(config?: RiskConfig, record: unknown = { config }) {
  const area = createMemoryArea({ [key]: record });
  const clock = { now: 0, broken: false };
  const check = async () => {
    if (clock.broken) throw new Error('Stockage en panne.');
  };
  const shaky: StorageArea = {
    ...area,
    get: request => check().then(() => area.get(request)),
    set: values => check().then(() => area.set(values)),
  };
  vi.spyOn(Date, 'now').mockImplementation(() => clock.now);
  const profiles = createRiskProfiles(shaky, () => {});
  await profiles.load(7);
  return { profiles, clock, stored: async () => (await area.get(key))[key] };
}

test('a save keeps the day’s lock, and lifts the maximum’s only with another maximum', async () => {
  const config = { ...limited, maximum: usd(600) };
  const { profiles } = await open(config);
  profiles.live('7', at(-600));
  await profiles.save(7, { ...config, daily: usd(0) });
  expect(profiles.profile(7).locks).toEqual({ daily: 1, dailyBlock: 1, maximum: true });
  await profiles.save(7, { ...config, maximum: usd(900) });
  expect(profiles.profile('7').locks).toEqual({ daily: 1, dailyBlock: 1 });
});

test('guards are verified, can’t be replaced, and end by themselves', async () => {
  const { profiles, clock } = await open();
  await expect(profiles.lock(7, 'pauseUntil', 9, () => Promise.reject(new Error('Non.')))).rejects.toThrow(
    'Non.',
  );
  await profiles.lock(7, 'pauseUntil', 10);
  await profiles.lock(7, 'settingsUntil', 10);
  await expect(profiles.lock(7, 'pauseUntil', 5)).rejects.toThrow('déjà actif');
  await expect(profiles.save(7, limited)).rejects.toThrow('verrouillés');
  await expect(profiles.runEntry(7, () => 'sent')).rejects.toThrow('Pause de trading active.');
  expect(await profiles.runEntry(7, () => 'closed', { riskExit: true })).toBe('closed');
  clock.now = 10;
  expect(await profiles.runEntry(7, () => 'sent')).toBe('sent');
});

test('a failing storage refuses entries, holds no exit back, loses no lock and is tried again', async () => {
  const { profiles, clock, stored } = await open(limited);
  clock.broken = true;
  profiles.live(7, at(-500));
  await profiles.load(8);
  await expect(profiles.runEntry(7, () => 'sent')).rejects.toThrow('Réglages de risque indisponibles.');
  expect(await profiles.runEntry(7, () => 'closed', { riskExit: true })).toBe('closed');
  expect(profiles.live(7, at(0)).dailyLocked).toBe(true);
  expect(profiles.live(8, at(0)).reason).toBe('Réglages de risque indisponibles.');

  Object.assign(clock, { broken: false, now: 5000 });
  for (const id of [7, 8]) profiles.live(id, at(0));
  await idle();
  expect(await stored()).toMatchObject({ locks: { daily: 1 } });
  expect(profiles.live(8, at(0))).toEqual({ active: false });
});

test.each([
  'text',
  { config: 'text' },
  { config: { daily: 300 } },
  { config: { daily: { unit: 'usd' } } },
  { config: { daily: { value: '300', unit: 'usd' } } },
  { config: limited, locks: 1 },
])('settings that are stored as %j refuse entries until new ones are saved', async damage => {
  const { profiles, clock, stored } = await open(limited, damage);
  expect(profiles.live(7, at(-400)).reason).toBe('Réglages de risque indisponibles.');
  await expect(profiles.runEntry(7, () => 'sent')).rejects.toThrow('Réglages de risque indisponibles.');
  clock.now = 5000;
  profiles.live(7, at(-400));
  await idle();
  expect(await stored()).toEqual(damage);
  await profiles.save(7, limited);
  expect(profiles.live(7, at(-600)).dailyLocked).toBe(true);
});

test('settings without a reference take the first balance, and keep it', async () => {
  const { profiles, stored } = await open({ ...defaultRisk, maximum: usd(600) });
  profiles.live(7, at(0));
  expect(profiles.live(7, { ...at(-600), accountBalance: 49_400 }).liquidation?.key).toBe('maximum');
  await idle();
  expect(await stored()).toMatchObject({ config: { reference: 50_000 }, locks: { maximum: true } });
});

test('the watch closes a question before it waits, says when an exit is late, and records it once', async () => {
  const { profiles, clock } = await open({ ...limited, dailyAction: 'liquidate' });
  const [dismissReview, warn, exit] = [vi.fn(), vi.fn(), vi.fn(async () => true)];
  const limits = createLimitWatch({ profiles, dismissReview, warn });
  vi.spyOn(performance, 'now').mockImplementation(() => clock.now);
  let busy = true;
  limits.watch({ id: 7, metrics: () => at(-500), exposed: () => false, busy: () => busy, exit });
  limits.check();
  expect([dismissReview, warn, exit].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0]);
  clock.now = 5000;
  busy = false;
  limits.check();
  limits.check();
  await idle();
  limits.check();
  expect([warn, exit].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  expect(profiles.live(7, at(-500)).reason).toBe('');
});

/** Two windows act at random over a storage whose answers and news come late. Gives what went wrong. */
async function playTwoWindows(seed: number): Promise<string[]> {
  let state = seed;
  const below = (count: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * count);
  };
  const lag = async (most: number) => {
    for (let turns = below(most); turns > 0; turns--) await undefined;
  };
  const config = { ...limited, gain: usd(300), gainAction: 'liquidate' };
  const area = createMemoryArea({ [key]: { config } });
  const late = <Value>(run: () => Promise<Value>) =>
    lag(20)
      .then(run)
      .finally(() => lag(20));
  const slow: StorageArea = {
    ...area,
    get: request => late(() => area.get(request)),
    set: values => late(() => area.set(values)),
    onChanged: {
      ...area.onChanged,
      addListener: hear => area.onChanged.addListener(changes => void lag(600).then(() => hear(changes))),
    },
  };
  const truth = { day: 1, lockedDay: 0, closedDay: 0, pauseUntil: 0, saved: 0 };
  const faults: string[] = [];
  vi.spyOn(Date, 'now').mockImplementation(() => truth.day);
  const windows = [0, 1].map(() => createRiskProfiles(slow, () => {}));
  await Promise.all(windows.map(profiles => profiles.load(7)));

  const moves: ((profiles: (typeof windows)[number], step: number) => unknown)[] = [
    (profiles, step) => profiles.save(7, { ...config, contracts: step }).then(() => (truth.saved = step)),
    profiles => {
      const until = truth.day + 1;
      return profiles.lock(7, 'pauseUntil', until).then(
        () => (truth.pauseUntil = until),
        () => {},
      );
    },
    profiles => {
      if (profiles.live(7, at(-500, truth.day)).dailyLocked) truth.lockedDay = truth.day;
    },
    async profiles => {
      const { lockedDay } = truth;
      const enter = async () => {
        const { day, pauseUntil } = truth;
        if (profiles.live(7, at(0, day)).reason) return;
        if (lockedDay === day || pauseUntil > day) faults.push(`${seed}: an entry passed a lock`);
        await lag(50);
      };
      await profiles.runEntry(7, enter).catch(() => {});
    },
    async profiles => {
      const rule = profiles.live(7, at(300, truth.day)).liquidation;
      if (!rule || rule.blocked) return;
      await profiles.runEntry(7, () => profiles.completeLiquidation(7, rule), { riskExit: true });
      truth.closedDay = rule.session;
    },
    () => truth.day++,
  ];
  const running: unknown[] = [];
  for (let step = 1; step <= 24; step++) {
    running.push(moves[below(moves.length)](windows[below(2)], step));
    await lag(250);
  }
  await Promise.all(running);
  await idle();
  for (const { config: known, locks, guards } of windows.map(profiles => profiles.profile(7))) {
    if (known.contracts !== truth.saved) faults.push(`${seed}: a save was lost`);
    if ((locks.daily ?? 0) !== truth.lockedDay) faults.push(`${seed}: a lock was lost`);
    if (truth.closedDay === truth.day && locks.liquidated?.gain !== truth.day)
      faults.push(`${seed}: a finished exit was lost`);
    if ((guards.pauseUntil ?? 0) !== truth.pauseUntil) faults.push(`${seed}: a pause was lost`);
  }
  return faults;
}

test('nothing passes a lock, nothing is lost and nobody waits for ever', { timeout: 300_000 }, async () => {
  // Locks within the process: the turns of all waits are then those of the seed.
  vi.stubGlobal('navigator', undefined);
  const faults: string[] = [];
  for (let seed = 1; seed <= Number(process.env.RISK_SCHEDULES ?? 300); seed++)
    faults.push(...(await playTwoWindows(seed)));
  vi.unstubAllGlobals();
  expect(faults).toEqual([]);
});
