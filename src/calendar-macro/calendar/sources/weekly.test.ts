import { afterEach, expect, test, vi } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createWeeklyCalendar } from './weekly';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a week that stops half-way is a failure, and is read again', async () => {
  vi.useFakeTimers({ now: Date.parse('2026-03-06T13:31:00Z') });
  const half = () => new Response(new ReadableStream({ start: body => body.enqueue(new Uint8Array(9)) }));
  vi.stubGlobal('fetch', async () => half());
  const calendar = createWeeklyCalendar(
    createMemoryArea(),
    () => {},
    () => {},
  );
  void calendar.refresh(false);
  await vi.advanceTimersByTimeAsync(12_000);
  expect([calendar.loading, calendar.failed]).toEqual([false, true]);

  const payrolls = { title: 'Payrolls', country: 'USD', impact: 'High', date: '2026-03-06T13:30:00Z' };
  vi.stubGlobal('fetch', async (url: string) =>
    url.includes('thisweek') ? Response.json([payrolls]) : new Response('', { status: 429 }),
  );
  await vi.advanceTimersByTimeAsync(10 * minute);
  await calendar.refresh(false);
  expect([calendar.failed, calendar.rows.length]).toEqual([false, 1]);
});
