import { expect, test } from 'vitest';
import type { AndroidBridge } from '../src/shell/android/bridge';
import { type Road, type RoadOptions, walk } from './open';
import { listen, loadReplay } from './steps';

const falling = { at: '2026-03-12T12:00', scene: true, held: true };
/** One English headline, which a public feed alone carries. */
const withHeadline: RoadOptions = {
  ...falling,
  prepare: ({ faults }) => faults.set({ now: 'publishStory' }),
};

const hears = ({ page }: Road, text: RegExp) =>
  expect.poll(() => page.evaluate(() => said.join(' '))).toMatch(text);

/** From the logs beside the chart to the arguments behind a bias and behind a proposal. */
async function readLogs({ page, reads, press }: Road): Promise<void> {
  await page.locator('#chart-bias-log-entries button').first().click();
  await reads('chart-bias-reasons-title', /^5 min · (Baissier|Haussier|Neutre)/);
  await page.locator('#chart-bias-reasons-groups button').first().click();
  await page.click('#chart-bias-reasons-clear');
  await page.click('#chart-bias-reasons >> text=Fermer');

  await press('chart-consensus-log-toggle');
  await page.locator('.consensus-arguments').first().click();
  await reads('chart-trade-reasons-title', /^Arguments du consensus · SHORT$/);
  await expect.poll(() => page.getAttribute('#live-chart', 'aria-label')).toMatch(/Consensus · SHORT [ABC]/);
  await page.locator('#chart-trade-reasons-panel button.chart-trade-reason').first().click();
  await reads('chart-trade-reasons-status', /1 repère affiché$/);
  await page.click('#chart-trade-reasons-close');
}

test('the journal reads its report in French, explains itself on the chart and follows into a replay', () =>
  walk(withHeadline, async road => {
    const { page, reads, press } = road;
    await listen(page);
    await page.waitForFunction(() => panel.journal?.latest(panel.market, Date.now())?.context.news?.items[0]);
    await press('market-commentary-audio');
    await hears(road, /du Journal.*L’action Nvidia bondit.*Décision finale/);

    // An arrow takes the chart back from a pressed argument.
    const pressed = page.locator('#market-outlook [aria-pressed=true]');
    await page.locator('#market-outlook-bear button').first().dispatchEvent('click');
    await page.click('#market-chart-audio-previous');
    await expect.poll(() => pressed.count()).toBe(0);

    await page.click('.chart-trade-grade-hit[data-side="-1"]');
    await reads('chart-trade-reasons-title', /^Arguments du Journal · Carte SHORT$/);
    await page.locator('#chart-trade-reasons-panel button.chart-trade-reason').first().click();
    await reads('chart-audio-focus', /Motifs SHORT · 1 repère/);
    await page.click('#chart-trade-reasons-close');
    await readLogs(road);

    await page.selectOption('#chart-frame', '1m');
    await page.selectOption('#market-outlook-horizon', '1h');
    await press('chart-open-replay');
    await loadReplay(road);
    await reads('chart-journal-context', /^Horizon 1 min/);
    await expect.poll(() => page.locator('.consensus-proposal', { hasText: '5 min' }).count()).toBe(0);
  }));

test('the phone speaks the report through the app, and keeps both logs', () =>
  walk({ ...falling, path: '/android' }, async road => {
    const { page, reads } = road;
    await page.evaluate(() => {
      const app = globalThis as unknown as {
        ZirivezAndroid: AndroidBridge;
        androidSpeechEvent(number: unknown, event: string): void;
      };
      globalThis.said = [];
      app.ZirivezAndroid.speak = (number, text) => {
        said.push(text);
        for (const event of ['start', 'end']) setTimeout(() => app.androidSpeechEvent(number, event));
      };
    });
    await reads('chart-journal-bias', /Baissier/);
    await page.tap('#android-mobile-preferences');
    await page.tap('#chart-journal-audio-toggle');
    await hears(road, /du Journal.*Décision finale/);
    await page.tap('#chart-bias-log-toggle');
    await readLogs(road);

    await page.tap('#market-commentary > summary');
    await page.tap('#market-tp-sl-button');
    await page.fill('#market-tp-sl-short', '40');
    await page.tap('#market-tp-sl-apply');
    await reads('market-tp-sl-short-result', /^Entrée .* · TP .*\(40 pts/);
    await page.tap('#market-tp-sl-close');
    await page.tap('#market-pot-enabled');
    await reads('market-pot-ladder-rows', /TP.*%.*Dernier.*SL.*%/s);
  }));
