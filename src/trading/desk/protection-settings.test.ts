/*
 * Checks how an entry request changes with its account's protection setting, which distances can
 * be saved, and how saved settings travel between windows. The first two tests call pure functions
 * with small fixtures. The last one puts two settings objects on one in-memory storage area, so
 * each stands for a window.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { BracketLevel } from '../targets/types';
import {
  createProtectionSettings,
  type EntryProtection,
  levelsError,
  withProtection,
} from './protection-settings';

const tp: BracketLevel = { tag: 'TP1', value: 2.5, unit: 'points' };
const sl: BracketLevel = { tag: 'SL1', value: 8, unit: 'ticks' };
/**
 * Carries its own stop and OCO demand so that the platform row can show both being taken away.
 */
const order = { type: 'market', side: 'buy', quantity: 1, sl: 4, requireOco: true } as const;

test.each<[Partial<EntryProtection>, object]>([
  [{}, { levels: [tp, sl] }],
  [{ source: 'local' }, { levels: [tp, sl], localBracket: true }],
  [{ source: 'platform' }, { levels: [], sl: undefined, requireOco: false }],
  [{ levels: [] }, { error: 'Règle au moins un niveau TP ou SL, ou décoche Bracket.' }],
  [{ source: 'local', embedded: true }, { error: expect.stringMatching(/^Utilise l’extension/) }],
])('an entry is protected as its account is set (%#)', (set, request) => {
  const protection = {
    source: 'extension',
    bracket: true,
    levels: [tp, sl],
    embedded: false,
    ...set,
  } as const;
  expect(withProtection(order, protection)).toMatchObject(request);
});

// The same 2.5 that passes in points is refused in ticks.
test('ticks are whole, and a local bracket needs both levels', () => {
  expect(levelsError('extension', [tp])).toBeUndefined();
  expect(levelsError('extension', [{ ...tp, unit: 'ticks' }])).toMatch(/nombres entiers/);
  expect(levelsError('local', [tp])).toMatch(/^Renseigne TP1 et SL1/);
});

test('what one window saves protects the next order of all, and a failed save changes nothing', async () => {
  const area = createMemoryArea();
  const [here, there] = [createProtectionSettings(area, () => {}), createProtectionSettings(area, () => {})];
  const wide = [tp, { ...sl, value: 40 }];
  await there.save(2, { source: 'local', levels: wide });
  await here.save(1, { source: 'platform' });
  // Names no source, so account 3 stays with the default 'extension', while its levels replace the
  // wide ones for every account.
  await here.save(3, { levels: [tp, sl] });
  const isSame = { levels: [tp, sl], sources: ['platform', 'local', 'extension'] };
  // The window that didn't save hears of it through the area's change event and reads again
  // asynchronously, hence the wait.
  for (const { levels, source } of [here, there])
    await vi.waitFor(() => expect({ levels: levels(), sources: [1, 2, 3].map(source) }).toEqual(isSame));
  // The write rejects before the new values are taken over, so account 1 keeps 'platform' and the
  // old distances.
  area.set = () => Promise.reject(new Error('full'));
  await expect(here.save(1, { source: 'extension', levels: wide })).rejects.toThrow();
  expect([here.source(1), here.levels()]).toEqual(['platform', [tp, sl]]);
});
