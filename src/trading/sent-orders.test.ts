/*
 * Checks that a stored order time lying in the future is taken as the moment this window finds it,
 * while an entry that isn't a number counts as no order at all.
 */
import { expect, test, vi } from 'vitest';
import { steadyNow } from '../shell/steady-clock';
import { createMemoryArea } from '../shell/storage/memory-area.fixture';
import { createSentOrders } from './sent-orders';

const hours = 3_600_000;

test('an order from a clock that was ahead counts as found now, whichever window sent it', async () => {
  const area = createMemoryArea({ sent: { '4101': steadyNow() + 3 * hours, '4102': 'soon' } });
  const { isSince } = createSentOrders(area, 'sent');
  const opened = steadyNow();
  await vi.waitFor(() => expect(isSince('4101', opened)).toBe(true));
  expect([isSince('4101', steadyNow()), isSince('4102', opened)]).toEqual([false, false]);

  // The window from before still counts by the old clock, and sends again.
  const before = steadyNow();
  // This later write has to count from its own discovery, so it must pass `before`, which was
  // taken after the first one was found.
  await area.set({ sent: { '4101': steadyNow() + 3 * hours + 5 } });
  await vi.waitFor(() => expect(isSince('4101', before)).toBe(true));
  expect(isSince('4101', steadyNow())).toBe(false);
});
