/*
 * Checks how loads that overlap are joined, queued or replaced. The source is a mock whose
 * promises stay open until a test calls the matching entry of runs, so each test decides when and
 * in which order the loads end.
 */
import { expect, test, vi } from 'vitest';
import { createMacroLoads, defaultMacroSettings } from './macro-loads';
import type { FxMacroSource } from './macro-source';

/** Loads over a source whose runs the test ends. */
function setup(key = 'cle') {
  const runs: ((message: string) => void)[] = [];
  const load = vi.fn<FxMacroSource['load']>(
    () =>
      new Promise(resolve => {
        // One entry is added per call of the source, so runs[0] ends the first load and runs[1]
        // the second.
        runs.push(message => resolve({ message } as Awaited<ReturnType<FxMacroSource['load']>>));
      }),
  );
  const messages: string[] = [];
  const loads = createMacroLoads({
    source: { load } as unknown as FxMacroSource,
    credential: async () => key,
    settings: () => defaultMacroSettings,
    isReplay: () => false,
    onStatus: message => messages.push(message),
    onBusy: () => {},
    onLoaded: () => {},
  });
  // A timer fires after the pending promise callbacks, so the awaits before source.load have
  // passed by then.
  const settle = () => new Promise(resolve => setTimeout(resolve));
  return { loads, load, runs, messages, settle };
}

test('releases that come during a load are read together after it', async () => {
  const { loads, load, runs, settle } = setup();
  const first = loads.load();
  // This request gets the promise of the running load; its indicator is put aside for the load
  // that follows.
  const joined = loads.load({ force: true, changedIndicators: ['gdp'] });
  loads.load({ force: true, changedIndicators: ['ppi', 'gdp'] });
  await settle();
  expect(load).toHaveBeenCalledTimes(1);
  runs[0]('fini');
  expect(await first).toEqual({ message: 'fini' });
  expect(await joined).toEqual({ message: 'fini' });
  await settle();
  // The follow-up starts by itself once the first load has ended, and gdp, named twice, appears
  // once.
  expect(load.mock.lastCall![0]).toMatchObject({ force: true, changedIndicators: ['gdp', 'ppi'] });
});

test('a click takes the place of a running load, whose end nobody hears of', async () => {
  const { loads, load, runs, messages, settle } = setup('');
  // Without takeKey the load ends before it reaches the source, so the two calls counted below
  // both come from clicks.
  expect(await loads.load()).toMatchObject({ missingCredential: true });
  const first = loads.load({ takeKey: async () => {} });
  await settle();
  const second = loads.load({ takeKey: async () => {} });
  await settle();
  expect(load).toHaveBeenCalledTimes(2);
  // The replaced load ends with its signal already aborted, so its message is dropped and its
  // outcome is skipped.
  runs[0]('ancien');
  runs[1]('nouveau');
  expect(await first).toEqual({ skipped: true });
  expect(await second).toEqual({ message: 'nouveau' });
  expect(messages).not.toContain('ancien');
  // The refusal is raised before the key is taken and before the source is called.
  expect(await loads.load({ takeKey: async () => {}, permission: Promise.resolve(false) })).toMatchObject({
    message: 'Accès FXMacroData refusé.',
  });
});
