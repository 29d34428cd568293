/*
 * Runs the AP form from stored settings through three reads, with the browser's storage,
 * permissions and fetch stubbed. The fetcher refuses the continuation and answers the feed, so the
 * order of the addresses shows when the cursor is dropped.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { setupAgencyNews } from './agency-news';

test('a continuation that AP no longer knows leads back to the feed', async () => {
  const endpoint = 'https://api.ap.org/media/v/content/feed?in_my_plan=true';
  const local = createMemoryArea({ agencyNewsAP: { endpoint, enabled: true } });
  const session = createMemoryArea({ agencyNewsSecretAP: 'key' });
  const permissions = { contains: async () => true };
  vi.stubGlobal('chrome', { storage: { local, session }, permissions });
  const next = `${endpoint}&seq=2`;
  const fetcher = vi.fn(async (address: string) =>
    address === next
      ? new Response('{}', { status: 400 })
      : Response.json({ data: { items: [], next_page: next } }),
  );
  vi.stubGlobal('fetch', fetcher);
  // Just Date is faked: expect.poll needs real timers, while the test moves the clock by hand.
  vi.useFakeTimers({ toFake: ['Date'] });

  document.body.innerHTML = '<div data-news-source-forms></div>';
  const refresh = setupAgencyNews(document.body, () => {});
  const status = () => document.querySelector('[data-agency-status]')!.textContent;
  await expect.poll(status).toContain('API connectée');
  // Each turn passes the 30 seconds of spacing. The first asks for the continuation and gets 400,
  // the second asks for the feed again.
  for (const answer of ['HTTP 400', 'API connectée']) {
    vi.setSystemTime(Date.now() + 30_000);
    await refresh();
    expect(status()).toContain(answer);
  }
  expect(fetcher.mock.calls.map(([address]) => address)).toEqual([endpoint, next, endpoint]);
});
