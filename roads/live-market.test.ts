import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { BarLength } from '../desk/market/tape';
import type { Desk } from '../desk/server';
import { walk } from './open';

const busy = { at: '2026-03-06T10:31', speed: 5 };
const price = /^\d{2}\s\d{3},\d\d$/;
const mnq = { offset: 0, volume: 'mnq' } as const;

const units: Record<string, BarLength> = {
  '5s': { ms: 5000 },
  '30s': { ms: 30_000 },
  '1m': { ms: 60_000 },
  '5m': { ms: 300_000 },
  '1d': { days: 1 },
};

/** What the page holds of each unit, and how far it has followed the market. */
const readBars = (page: Page) =>
  page.evaluate(keys => {
    const { series, last } = panel.market!;
    const units = keys.map(key => {
      const { closed, current, partial, loadedAt = 0 } = series.get(key)!;
      return {
        key,
        loadedAt,
        closed: closed.slice(-40),
        // A second candle that began before the connection is marked so, and never closed.
        current: partial ? undefined : current,
      };
    });
    return { units, last: last!.time, now: Date.now() };
  }, Object.keys(units));

/** Every bar that the page shows is the one that its trades make, each trade counted once. */
async function expectTrueBars(desk: Desk, page: Page): Promise<void> {
  // What was missed before the trades came is there after one more refresh.
  const connected = await page.evaluate(() => Date.now());
  await page.waitForFunction(
    time => [...panel.market!.series.values()].slice(1).every(({ loadedAt }) => loadedAt! > time),
    connected,
  );
  const { units: shown, last, now } = await readBars(page);
  for (const { key, loadedAt, closed, current } of shown) {
    // The clock closes a second candle a second after its end: a trade that came later waits for the next refresh.
    const { start } = desk.tape.bounds(units[key], loadedAt);
    const settled = closed.filter(({ time }) => time < start);
    expect(
      settled.map(({ time, o, h, l, c, v }) => ({ time, o, h, l, c, v })),
      key,
    ).toEqual(desk.tape.bars(mnq, units[key], settled[0].time, start, 1000));
    if (!current) continue;
    // The trades of the last milliseconds may be in the bar or still on their way.
    const { end } = desk.tape.bounds(units[key], current.time);
    const volume = (time: number) =>
      desk.tape.bars(mnq, units[key], current.time, Math.min(time + 1, end), 1)[0].v;
    expect(current.v, key).toBeGreaterThanOrEqual(volume(last));
    expect(current.v, key).toBeLessThanOrEqual(volume(now));
  }
}

/** Waits until the page has read every unit once and receives trades. */
const followsMarket = (page: Page) =>
  page.waitForFunction(() => {
    const market = globalThis.panel?.market;
    return market?.historyLoaded && market.feedReady;
  });

test('the workstation opens signed in and shows a moving price', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ page, press, reads }) => {
    await reads('price', price);
    const first = await page.locator('#price').textContent();
    await expect.poll(() => page.locator('#price').textContent()).not.toBe(first);
    await press('open-accounts-menu');
    await reads('open-zirivez-accounts', /^Comptes VevozudU$/);
    await reads('contract', /^MNQH6$/);
  }));

test('a cut connection is told and mended, and no trade is lost or counted twice', () =>
  walk(busy, async ({ desk, page, reads }) => {
    await followsMarket(page);
    desk.faults.set({ now: 'cut', hubs: { refuseHandshake: true } });
    await reads('status', /reconnexion en cours/);
    desk.faults.clear();
    await followsMarket(page);
    await expectTrueBars(desk, page);
  }));

test('a session that the service ends is told, and the next one brings the market back', () =>
  walk(busy, async ({ desk, page, reads }) => {
    await followsMarket(page);
    const path = '/Auth/loginKey';
    desk.faults.set({ now: 'expire', answers: [{ path, status: 503 }] });
    await reads('status', /^Session VevozudU expirée|^Connexion VevozudU interrompue/);
    await reads('contract', /^—$/);
    desk.faults.clear();
    await followsMarket(page);
    await expectTrueBars(desk, page);
  }));

test('a service that answers 429 is left alone for a while, and the page says so', () =>
  walk(
    {
      ...busy,
      prepare: ({ faults }) => faults.set({ answers: [{ path: '/Contract/available', status: 429 }] }),
    },
    async ({ desk, page, reads }) => {
      await reads('status', /limite API atteinte \(HTTP 429\)\. Nouvelle tentative dans 30 s\.$/);
      desk.faults.clear();
      await followsMarket(page);
      await expectTrueBars(desk, page);
    },
  ));
