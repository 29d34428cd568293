/*
 * Checks that stored closes are read one by one: the valid one is watched, the damaged ones are
 * dropped, and ending it empties the record.
 */
import { expect, test, vi } from 'vitest';
import { steadyNow } from '../../shell/steady-clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { type BegunClose, createBegunCloses } from './begun-closes';

const close: BegunClose = { account: 'DU1', contract: 7, about: 'DU1 · MNQH6', side: 1, stopped: 1, at: 0 };

test('a damaged close hides no other, and one from a clock that was ahead begins when it is found', async () => {
  const ahead = { ...close, at: steadyNow() + 3_600_000 };
  // 'DU1:8' is no record, 'DU1:9' has a time but no account, and `x` is null, which leaves
  // 'DU1:7'.
  const area = createMemoryArea({ closes: { 'DU1:7': ahead, 'DU1:8': 'text', 'DU1:9': { at: 5 }, x: null } });
  const found: BegunClose[] = [];
  const closes = createBegunCloses(area, 'closes', one => void found.push(one));
  await vi.waitFor(() => expect(found).toHaveLength(1));
  const [only] = found;
  // The time, stored an hour ahead, has been pulled back, and `stands` compares with the corrected
  // one.
  expect(only.at).toBeLessThanOrEqual(steadyNow());
  expect(closes.stands(only)).toBe(true);
  closes.end(only);
  await vi.waitFor(async () => expect((await area.get('closes')).closes).toEqual({}));
});
