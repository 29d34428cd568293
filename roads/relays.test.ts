/*
 * Tests the chart's relayed data feeds when a relay goes down, refuses a code or starts again. The
 * first test changes to IBKR, lives through an outage and returns to the zirivez feed; the second
 * links Rithmic and loads older candles; the third chooses Rithmic just after its relay has
 * restarted. Each waits for loaded history first, so that the change of feed meets a market that
 * is ready.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

test('the trader charts IBKR, loses and regains its relay, and goes back without a trace', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ desk, page, reads, press }) => {
    // Before the page has defined `panel`, the bare name would throw; read from `globalThis` it is
    // merely undefined, and the wait goes on.
    await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded);
    await page.selectOption('#chart-data-feed', 'ibkr');
    await reads('chart-data-feed-status', /^IBKR · connecté et stable$/);
    expect(await page.inputValue('#chart-data-feed-inline')).toBe('ibkr');

    desk.faults.set({ relays: { down: true, noConnector: true } });
    await reads('chart-data-feed-status', /^IBKR · non connecté$/);
    await reads('status', /Le connecteur Windows est introuvable/);
    // Nothing is clicked after this: the feed has to come back by itself.
    desk.faults.clear();
    await reads('chart-data-feed-status', /^IBKR · connecté et stable$/);

    await page.selectOption('#symbol', 'IBKR.STK.AAPL');
    await reads('chart-title', /^Graphique en direct · AAPL$/);
    await press('chart-equity-extended-hours');
    // Candles from before the session: 04:00 New York is 09:00 UTC.
    await page.waitForFunction(() =>
      panel.market!.series.get('1h')!.closed.some(({ time }) => new Date(time).getUTCHours() === 9),
    );

    await page.selectOption('#chart-data-feed-inline', 'zirivez');
    await reads('chart-title', /^Graphique en direct · MNQH6$/);
    await page.locator('#chart-equity-extended-control[hidden]').waitFor({ state: 'attached' });
    // Hiding the control is not enough for a return without a trace; the state kept for the
    // broker's charts must be gone as well.
    expect(await page.evaluate(() => panel.market!.brokerChartArchives)).toBeUndefined();
  }));

test('the trader links a Rithmic relay by its code and reads older candles', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ page, reads }) => {
    await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded);
    await page.selectOption('#chart-data-feed', 'rithmic');
    await reads('chart-feed-empty-message', /^Connecte le relais dans Comptes Rithmic\./);
    await page.click('#chart-feed-open-ibkr');
    const connect = async (code: string) => {
      await page.fill('#rithmic-connect [name=code]', code);
      await page.click('#rithmic-connect button');
    };
    await connect('not-the-code');
    await reads('rithmic-status', /^Code du relais Rithmic refusé\.$/);
    // The valid code is fetched from the running world, so the test does not depend on a fixed
    // one. It goes into the same form that has just refused a wrong code.
    const codes = await page.evaluate(async () => (await fetch('/relays/codes')).json());
    await connect(codes[8766]);
    await reads('rithmic-status', /^Connecté · LucidTrading · 2 compte\(s\)/);
    await page.click('#rithmic-dialog .options-header button');
    await reads('chart-data-feed-status', /^Rithmic · connecté et stable$/);

    // The maximum of the history slider serves as the measure of how many candles are loaded.
    const count = () =>
      page.evaluate(() => Number(document.querySelector<HTMLInputElement>('#chart-history')!.max));
    const before = await count();
    await page.click('#chart-history-older');
    // Asking for more than 500 additional steps keeps a few new live candles from passing as older
    // history.
    await expect.poll(count).toBeGreaterThan(before + 500);
  }));

test('a Rithmic relay that has started again brings its chart at once', () =>
  walk({ at: '2026-03-06T10:31', demoKeys: 'relays', speed: 0.2 }, async ({ desk, page, reads }) => {
    await page.waitForFunction(() => panel.rithmic?.connected && panel.market?.historyLoaded);
    // The order matters: the page is connected first, then the relay restarts, and only after that
    // is its feed chosen.
    desk.faults.set({ now: 'recode' });
    await page.selectOption('#chart-data-feed', 'rithmic');
    // The next try would come after 15 s of this slow world, which are 75 of ours.
    await page.waitForFunction(() => panel.market?.contract?.name);
    await reads('chart-data-feed-status', /^Rithmic · connecté et stable$/);
  }));
