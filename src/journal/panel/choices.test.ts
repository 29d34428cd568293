/*
 * Runs the journal's choice store against an in-memory storage area, to pin down which stored
 * values it accepts, which early choices outlast the restore and when the weights object is
 * replaced. Every test starts from one helper, which builds settings and store on the same area,
 * lets the test act early if it wants to, and then awaits the restore.
 */
import { expect, test, vi } from 'vitest';
import { createSettings, type StoredSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { type ChoiceChange, createJournalChoices } from './choices';

const references = ['1d', 'last-4h', 'last-2h', 'last-1h'];

async function open(
  stored: StoredSettings,
  before?: (store: ReturnType<typeof createJournalChoices>) => void,
) {
  const local = createMemoryArea(stored);
  const settings = createSettings(local);
  const refresh = vi.fn();
  const store = createJournalChoices({ settings, local, refresh });
  // The store has registered with the settings by now but nothing is restored yet, so choices made
  // here count as made early.
  before?.(store);
  await settings.restore();
  return { store, local, refresh };
}

// Refused values leave the usual ones in place: 45 is not among the durations, and a threshold of
// 11 exceeds the limit of 10, so 30 and 2 remain.
test.each<[string, StoredSettings, object]>([
  [
    'nothing stored',
    {},
    { horizon: '15m', tradeMinutes: 30, rewardRisk: 1.5, projection: false, squeezeThreshold: 2 },
  ],
  [
    'sound values',
    {
      marketOutlookHorizon: 'last-2-weeks',
      marketAudioTradeMinutes: 60,
      marketRewardRisk: 3,
      marketProjectionVisible: true,
    },
    { horizon: 'last-2-weeks', tradeMinutes: 60, rewardRisk: 3, projection: true },
  ],
  [
    'values that no control offers',
    {
      marketOutlookHorizon: '3h',
      marketAudioTradeMinutes: 45,
      marketRewardRisk: 2.5,
      marketProjectionVisible: 'yes',
      squeezeRiskSettings: { threshold: 11 },
    },
    { horizon: '15m', tradeMinutes: 30, rewardRisk: 1.5, projection: false, squeezeThreshold: 2 },
  ],
  ['one wave only', { marketWaveIndicators: { elliott: false } }, { elliott: false, squeeze: true }],
])('restores %s', async (_, stored, expected) => {
  const { store } = await open(stored);
  // Compares the named fields alone, so a row can leave out what it doesn't test.
  expect(store.read()).toMatchObject(expected);
});

test('a list of units from before the short ones keeps those; the reference units always count', async () => {
  const saved = { marketCommentaryFrames: ['1d', '15m'] };
  const former = await open(saved);
  expect([...former.store.read().units].sort()).toEqual([...references, '15m', '5s', '10s', '30s'].sort());
  // With this flag the stored list counts as complete, so the missing `5s` now means unticked.
  const { store } = await open({ ...saved, marketCommentarySeconds: true });
  const { enabled } = store.read();
  // `last-24h` is not among the units; it counts because `enabled` also accepts the supplemental
  // frames.
  expect(['15m', 'last-1h', 'last-24h', 'week', '5s', 'tick'].map(enabled)).toEqual([
    ...[true, true, true],
    ...[false, false, false],
  ]);
});

test('what the trader chose before the settings came stays, and is all that is stored', async () => {
  const changes: ChoiceChange[] = [];
  const { store, local } = await open({ marketOutlookHorizon: '1h', marketRewardRisk: 3 }, early => {
    early.onChange(change => changes.push(change));
    early.selectHorizon('5m');
    // Not a known horizon, so it is ignored without a notice and `5m` stays.
    early.selectHorizon('tick');
    early.set({ rewardRisk: 2 });
    expect(changes).toEqual(['horizon', 'rewardRisk']);
  });
  expect(store.read()).toMatchObject({ horizon: '5m', rewardRisk: 2 });
  // `selectHorizon` ran without `store`, so the stored `1h` survives, while `set` wrote its 2 over
  // the 3.
  expect(await local.get(null)).toEqual({ marketOutlookHorizon: '1h', marketRewardRisk: 2 });
});

test('weights keep their identity until they change, in every window', async () => {
  const { store, local } = await open({});
  const weights = store.weights();
  store.selectHorizon('1h', { store: true });
  // A new horizon leaves the cached object alone; changing a wave indicator drops it.
  expect(store.weights()).toBe(weights);
  store.set({ elliott: false });
  expect(store.weights().waveIndicators).toEqual({ elliott: false, squeeze: true });

  // A second store on the same area acts as another window. Its settings are never restored, so
  // the new weights can reach it only through the shared area.
  const other = createJournalChoices({ settings: createSettings(local), local, refresh: () => {} });
  // Five minutes with everything else as usual is what an older version stored by itself.
  await store.saveWeights({ ...weights, reversal: { ...weights.reversal, maxMinutes: 5 } });
  await vi.waitFor(() => expect(other.weights().reversal.maxMinutes).toBe(5));
  expect(store.weights().reversal.maxMinutes).toBe(5);
});
