/*
 * Checks what a newly opened panel has without preparation by the user: the sample archive,
 * figures from demo keys, large storage, Daily cards and daily candles from another feed. Each
 * test walks in a world of its own with a set time, and mostly asks the panel's objects directly
 * instead of reading the screen. Since much arrives in the background, the tests poll or wait for
 * a state before they judge.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../desk/clock';
import { started, walk } from './open';

const at = '2026-03-06T09:40';

test.each(['/', '/android'])('%s finds the sample archive without a click', path =>
  walk({ at, path, demoKeys: true, sampleArchive: true }, async ({ page }) => {
    const activeArchive = async () => {
      // The button answers only once the panel has connected it.
      await page.locator('#open-nq-archive').dispatchEvent('click');
      return page.locator('#nq-archive-active').textContent();
    };
    await expect.poll(activeArchive).toMatch(/simule.*719\s880 bougies/);
  }),
);

test('the demo keys fill the Nasdaq-100, and the switch at /desk leaves a bare installation', () =>
  walk({ at, demoKeys: true }, async ({ page, desk }) => {
    await page.locator('#chart-open-nasdaq100').dispatchEvent('click');
    await page.locator('#journal-fundamental-sources summary').click();
    await page.locator('[data-ndx=source-provider]').selectOption('finviz');
    const status = page.locator('[data-ndx=source-status]');
    await expect.poll(() => status.textContent()).toMatch(/^101\/101 titres/);

    await page.goto(`${desk.url}/desk`);
    await page.getByText('demo-finviz-elite').waitFor();
    // The answer to the switch is awaited before the page is left; otherwise leaving could cut the
    // request off.
    await Promise.all([
      page.waitForResponse(reply => reply.request().method() === 'POST'),
      page.locator('#bare').check(),
    ]);
    await page.goto(desk.url);
    await started(page);
    // The two keys must be undefined, and any name left in the session area would make the list
    // longer than the two expected entries.
    const left = await page.evaluate(async () => [
      await panel.earnings!.alphaVantageCredential(),
      panel.finviz?.screener(),
      ...Object.keys(await panel.session.get(null)),
    ]);
    expect(left).toEqual([undefined, undefined]);
  }));

test('the storage holds more than web storage would', () =>
  walk({ at }, async ({ page, reload }) => {
    // Twelve million characters, well over the 5 MiB or so that browsers allow for local storage.
    await page.evaluate(() => panel.local.set({ large: 'x'.repeat(12e6) }));
    await reload();
    // The reload has dropped what the page held in memory, so the text comes from storage. Only
    // its length crosses over to the test.
    expect(await page.evaluate(async () => String((await panel.local.get('large')).large).length)).toBe(12e6);
  }));

test('the Daily cards go with the Globex close', () =>
  walk({ at: '2026-03-11T16:55' }, async ({ page }) => {
    await page.evaluate(() => {
      panel.journal!.demand('predictions', () => true);
      panel.journalChoices!.set({ tradeMinutes: 1440 });
    });
    // The cards must exist at 16:55 first; without this wait, their absence at the close would
    // prove nothing.
    await page.waitForFunction(() => panel.journalGrades!(panel.market, Date.now()));
    const closed = newYorkTime('2026-03-11T17:00');
    // The same market is asked about a later time, so the test needn't wait five minutes for
    // 17:00.
    expect(await page.evaluate(time => panel.journalGrades!(panel.market, time), closed)).toBeUndefined();
  }));

test('on the IBKR feed the journal gets its days', () =>
  walk({ at }, async ({ page }) => {
    await page.waitForFunction(() => panel.market?.historyLoaded);
    await page.locator('#chart-data-feed').selectOption('ibkr', { force: true });
    // The number of days alone could still be that of the former feed, so the provider is checked
    // with it.
    await page.waitForFunction(
      () => panel.market?.feedProvider === 'ibkr' && panel.market.series.get('1d')!.closed.length >= 60,
    );
  }));

test('a question for Finviz that the browser can’t put is not told as a refusal', () =>
  walk(
    {
      at,
      demoKeys: true,
      prepare: ({ faults }) => faults.set({ browser: { withholdFinviz: true, failPrompt: true } }),
    },
    async ({ page }) => {
      await page.locator('#chart-open-nasdaq100').dispatchEvent('click');
      const connect = async () => {
        // Until the view has read the key, the button opens the form for one.
        await page.locator('[data-ndx=connect]').dispatchEvent('click');
        return page.locator('[data-ndx=status]').textContent();
      };
      // Each round clicks again until the message is there. The text is compared whole, so a
      // message about a refusal wouldn't pass.
      await expect.poll(connect).toBe('Impossible de connecter Finviz Elite.');
    },
  ));
