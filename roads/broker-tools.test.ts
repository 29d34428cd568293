/*
 * Walks through the tools around the chart: options analysis, cTrader chart, order journal and the
 * update of the extension. Orders are placed straight at the simulated brokers and then looked for
 * in the panel's journal, so the tests check the way from a broker to the screen and not the order
 * form. Faults spoil a release or delay an answer.
 */
import { test } from 'vitest';
import { nextVersion } from '../desk/releases/release';
import { version } from '../package.json';
import { started, walk } from './open';

const at = '2026-03-06T09:40';

// Held: the relay keeps its strikes until the trader has it choose anew, and far from the price none is reliable.
test('the options reach the journal, cTrader is charted, and the order journal lists both relays', () =>
  walk({ at, held: true, demoKeys: true }, async ({ desk, page, press, reads }) => {
    await press('chart-open-options-analysis');
    await reads('options-analysis-quality', /^9\/9 paires fiables/);
    await page.keyboard.press('Escape');
    await page.locator('#market-outlook-intermarket').dispatchEvent('reveal');
    await reads('market-outlook-intermarket', /Options NQ .* pts sur le score/);

    await press('open-accounts-menu');
    await press('open-ctrader');
    await reads('ctrader-chart-status', /420 bougies clôturées/);
    await page.keyboard.press('Escape');

    desk.relayBrokers.ibkr.place('DU4100112', { kind: 'limit', limit: 20_000 });
    // Placed without a kind, this one is a market order and fills at once, 1 / 1, while the limit
    // order above stays open at 0 / 1. The journal has to show both states.
    desk.relayBrokers.rithmic.place('LT-50K-7781', {});
    await press('open-order-journal');
    await reads(
      'order-journal-rows',
      /IBKR · DU4100112\s*MNQH6[^≈]*?Limit\s*Achat\s*0 \/ 1\s*20\s000,00\s*—\s*Ouvert/,
    );
    await reads('order-journal-rows', /LT-50K-7781\s*MNQH6[^≈]*?Market\s*Achat\s*1 \/ 1/);
    await reads('order-journal-status', /^2 ordre\(s\)$/);
  }));

test('a spoiled release is refused, and the next try ends in the new version', () =>
  walk({ at }, async ({ desk, page, press, reads }) => {
    desk.faults.set({ releases: { site: 'spoiled-part' } });
    await press('open-extension-update');
    await reads('extension-update-status', /endommagée/);
    desk.faults.clear();
    // The retry loads the page anew. The wait for that load begins before the press, so that the
    // event cannot slip by.
    await Promise.all([page.waitForEvent('load'), press('extension-update-retry')]);
    // Derived from the version in `package.json`, so the test needs no change when that number
    // rises.
    await reads('program-version', new RegExp(nextVersion(version)));
    await started(page);
    await press('open-extension-update');
    await reads('extension-update-status', /est à jour/);
    await reads('extension-update-path', /^C:.*\.zip$/);
  }));

test('the phone lists the orders of VevozudU, and says where the options are', () =>
  walk({ at, path: '/android' }, async ({ desk, page, reads, reload }) => {
    desk.broker.place(4101, { kind: 'limit', limit: 20_000 });
    // The accounts come after the dialog has opened.
    desk.faults.set({ answers: [{ path: '/Account/search', delay: 6000 }] });
    // Makes the page ask for its accounts again, now with the answer held back.
    await reload();
    await page.tap('#android-mobile-preferences');
    await page.tap('#open-order-journal');
    await reads('order-journal-rows', /VevozudU · .*MNQH6[^≈]*?Limit\s*Achat/);
    await page.tap('#order-journal-dialog .options-header button');
    await page.tap('#chart-open-options-analysis');
    await reads('options-analysis-status', /exigent le relais IBKR sur PC/);
  }));
