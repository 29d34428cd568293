/*
 * Runs the history dialog in a real page against a stubbed relay that builds one-minute bars for
 * whatever end it is asked for. The fetch stub logs each requested end in `requests`, so the tests
 * can tell cached pages from fetched ones. A test swaps `answer` to make the relay refuse pages or
 * change contract, then waits on the dialog's texts, since loads run asynchronously.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RelayHistoryPage } from '../../feeds/relays/history-page';
import { minute } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { setupIbkrHistoryDialog } from './dialog';
import markup from './dom.html?raw';

const period = 300 * minute;
/** 10:00 in New York, on the grid of the pages. */
const now = Math.floor(Date.parse('2026-03-05T15:00Z') / period) * period + 200 * minute;
/**
 * The newest page holds 200 bars and three full pages of 300 lie before it, which makes the 1100
 * candles the tests expect.
 */
const oldest = now - 200 * minute - 3 * period;
const base: Partial<RelayHistoryPage> = {
  provider: 'IBKR',
  conId: 7,
  contract: 'MNQH6',
  relayVersion: '2.20.574',
};

let requests: number[];
let answer: (before: number, page: Partial<RelayHistoryPage>) => object;
let contracts = 100;

beforeEach(() => {
  // Content inside a template element can't be found by querySelector, so the tags go and their
  // content stays.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  // The dialog rounds down to the minute, so these 20 seconds vanish and its newest page ends
  // exactly at `now`.
  vi.spyOn(Date, 'now').mockReturnValue(now + 20_000);
  vi.stubGlobal('chrome', { storage: { session: createMemoryArea({ ibkrRelaySession: 'code' }) } });
  requests = [];
  // Cached pages are keyed by contract and outlive a test in the local database; a fresh number
  // keeps one test from finding another's pages.
  const conId = ++contracts;
  answer = (_, page) => page;
  vi.stubGlobal('fetch', async (url: string) => {
    const { symbol, frame, before: end } = Object.fromEntries(new URL(url).searchParams);
    const before = Number(end);
    requests.push(before);
    // Subtracting 1 makes an end that lies on the grid give the full page before it, not an empty
    // one.
    const start = Math.floor((before - 1) / period) * period;
    const bars = Array.from({ length: (before - start) / minute }, (_, index) => ({
      time: start + index * minute,
      o: 10,
      h: 12,
      l: 9,
      c: 11,
      v: 1,
    }));
    const complete = start <= oldest;
    const page = { ...base, conId, symbol, frame, before, bars, start, period, complete, nextBefore: start };
    return Response.json(answer(before, page));
  });
});
afterEach(() => {
  document.querySelector('dialog')!.close();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const part = <Kind extends HTMLElement = HTMLInputElement>(name: string) =>
  document.querySelector<Kind>(`[data-archive="${name}"]`)!;
const says = (name: string, text: RegExp) => vi.waitFor(() => expect(part(name).textContent).toMatch(text));
function open() {
  const show = setupIbkrHistoryDialog(document.querySelector('dialog'), {})!;
  const start = () => show({ symbol: 'MNQH6', frame: '1m', tickSize: 0.25, source: 'chart' });
  start();
  return start;
}
/** The browser tells of it with its next frame: told later, it would stop the next load. */
const close = () =>
  new Promise(closed => {
    const dialog = document.querySelector('dialog')!;
    dialog.addEventListener('close', closed, { once: true });
    dialog.close();
  });
const clock = (time: number) =>
  new Intl.DateTimeFormat('fr-CA', { timeStyle: 'short', timeZone: 'America/New_York' }).format(time);
const ends = (time: number) => new RegExp(`${clock(time)} NY$`);

test('the trader pages back and forth while the rest is fetched, and later nothing is fetched twice', async () => {
  const start = open();
  await says('progress', /^Historique disponible chargé · 1\s100 bougies · jusqu’au /);
  await says('status', ends(now - minute));
  // The newest page and the three older ones.
  expect(requests).toHaveLength(4);
  expect(part('next').disabled).toBe(true);

  part('previous').click();
  await says('status', ends(now - 201 * minute));
  // The older page starts at now - 500 minutes, so its bar 99 is the one at now - 401.
  part('range').value = '99';
  part('range').dispatchEvent(new Event('input'));
  await says('status', ends(now - 401 * minute));
  part('next').click();
  await says('status', ends(now - minute));
  // Only the newest page still changes.
  expect(requests).toHaveLength(5);

  await close();
  start();
  // Reopening hides the progress until the newest page has been read again. The text of the first
  // load is still in it, so the text alone would not prove that anything was reloaded.
  await vi.waitFor(() => expect(part('progress').hidden).toBe(false));
  await says('progress', /^Historique disponible chargé · 1\s100/);
  expect(requests).toHaveLength(6);
});

test('a refusal is told, and the load goes on where it ended', async () => {
  const refused = 'Historique IBKR · 162 · cadence dépassée';
  // The ends asked for are now, then 200, 500 and 800 minutes earlier. With a period of 300
  // minutes, the third is the first to be refused.
  answer = (before, page) => (before < now - period ? { error: refused } : page);
  open();
  await says('progress', /cadence dépassée$/);
  await says('status', ends(now - minute));
  answer = (_, page) => page;
  part('resume').click();
  await says('progress', /^Historique disponible chargé/);
  expect(part('resume').hidden).toBe(true);
  // Resuming walks from the first page again but takes the page already fetched from the cache, so
  // only the refused end is requested twice.
  expect(new Set(requests).size).toBe(requests.length - 1);
});

test('a failed page can be tried again, and another contract is never mixed in', async () => {
  answer = () => ({ error: 'TWS est fermé.' });
  open();
  await says('status', /^TWS est fermé\.$/);
  expect([part('retry').hidden, part('canvas').hidden, part('previous').disabled]).toEqual([
    false,
    true,
    true,
  ]);
  // The newest page sets the contract of the history; each older one then differs from it, which
  // stops the background load but leaves the shown page alone.
  answer = (before, page) => (before < now ? { ...page, conId: 5 } : page);
  part('retry').click();
  await says('progress', /^Le contrat IBKR a changé\./);
  await says('status', ends(now - minute));
});
