/*
 * Walks through chart recognition: on the desktop with a sample archive, on the phone, and on both
 * pages with an archive of minute candles imported by hand. Results are read from three places:
 * the page's text, the state behind `panel`, and the words painted on the canvas, which no DOM
 * query can see. `listenToChart` makes those words readable. The analogs and forecasts take time
 * to compute, so they are polled with a long timeout.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { walk } from './open';
import { loadReplay } from './steps';

const at = '2026-03-06T09:40';
/**
 * By default `expect.poll` gives up after one second; what depends on the analogs gets ninety.
 */
const patient = { timeout: 90_000 };
/**
 * Returns the poll and not a number, so the caller has to add a matcher and await that.
 */
const cards = (page: Page) => expect.poll(() => page.locator('.recognition-card').count(), patient);

/** Notes the texts that the chart writes from now on. */
async function listenToChart(page: Page): Promise<() => Promise<string>> {
  // The handle keeps the Set in the page, where the replaced `fillText` goes on filling it between
  // calls.
  const written = await page.evaluateHandle(() => {
    const texts = new Set<string>();
    // A canvas gives the same 2D context object for each `getContext('2d')`, so replacing a method
    // on it also catches the chart's own drawing.
    const context = document.querySelector<HTMLCanvasElement>('#live-chart')!.getContext('2d')!;
    // Bound before it is replaced: the native method fails without its context as `this`, and the
    // wrapper must still paint.
    const fillText = context.fillText.bind(context);
    context.fillText = (text, ...place) => {
      texts.add(text);
      fillText(text, ...place);
    };
    return texts;
  });
  return () =>
    written.evaluate(async texts => {
      // Clearing first limits the answer to what is painted from here on. Otherwise old labels
      // would stay in the Set, and the later check that the forecast has left the chart could not
      // pass.
      texts.clear();
      panel.scheduleChartRender();
      await new Promise(requestAnimationFrame);
      return [...texts].join('|');
    });
}

test('with an archive the analogs, the projection and its frequencies come without a click', () =>
  walk({ at, sampleArchive: true }, async ({ page, reads, press }) => {
    await cards(page).toBe(50);
    await reads('chart-forecast-scenarios', /Forecast 10 min.*Continuation [↑↓].* pts → .*%/s);
    const drawn = await listenToChart(page);
    await expect.poll(drawn, patient).toMatch(/RÉEL.*Cont\. [↑↓]/);
    // Compares frequency and target of the scenarios in the journal's summary with those of the
    // chart's forecast. Two missing forecasts would be equal as well, hence the test for
    // undefined.
    const isSame = () =>
      page.evaluate(() => {
        const [told, shown] = [
          panel.journalReaders.recognition?.()?.summary,
          panel.recognitionForecast?.(),
        ].map(forecast => forecast?.allScenarios?.map(({ frequency, target }) => [frequency, target]).join());
        return told !== undefined && told === shown;
      });
    await expect.poll(isSame, patient).toBe(true);
    await page.keyboard.press('p');
    const riskSource = () => page.evaluate(() => panel.chartGrades?.().summary?.scenarioRisk?.source ?? '');
    await expect.poll(riskSource, patient).toMatch(/^Chart Recognition/);
    await page.keyboard.press('f');
    await expect.poll(drawn, patient).not.toMatch(/RÉEL|Cont\. [↑↓]/);

    await page.selectOption('#chart-forecast-horizon', '30');
    await page.selectOption('#chart-frame', '1m');
    // Candle size and horizon are matched in one pattern, so a text that has taken over only one
    // of the two choices does not end the wait.
    await expect
      .poll(() => page.locator('#chart-forecast-scenarios').textContent(), patient)
      .toMatch(/ 1 min · Forecast 30 min/);
    await page.locator('.recognition-card').first().click();
    await reads('recognition-zoom-info', /suite \+30 min/);
    await page.keyboard.press('Escape');

    await press('chart-open-replay');
    await loadReplay({ page, reads }, '2026-03-04T10:00');
    // A replay must not use candles from after its own clock: the result has to be dated exactly
    // at the replay time, and the future of each match has to end before it. While there is no
    // result this does not become true, and the poll goes on.
    const knowsOnlyThePast = () =>
      page.evaluate(() => {
        const clock = panel.displayMarket()?.replayTime;
        const result = panel.chartRecognition?.state.current?.result;
        return result?.asOf === clock && result?.matches.every(({ futureEnd }) => futureEnd < clock!);
      });
    await expect.poll(knowsOnlyThePast, patient).toBe(true);
    await reads('chart-nq-study', /NY matin/);
    await page.click('#replay-live');
    await reads('chart-title', /^Graphique en direct/);

    await page.click('#chart-recognition-title');
    const rows = Array.from({ length: 40 }, (_, index) => {
      // Row 4 opens at 20 000 + 12 + 7 = 20 019, with high 20 028, low 20 015 and close 20 024.
      // The fixed offsets keep the candle valid, and the minutes run from 10 to 49, so they need
      // no padding.
      const open = 20_000 + 3 * index + 7 * (index % 3);
      return `2026-03-05 10:${index + 10}:00,${open},${open + 9},${open - 4},${open + 5}`;
    });
    const buffer = Buffer.from(rows.join('\n'));
    await page.setInputFiles('#recognition-file', { name: 'nq.csv', mimeType: 'text/csv', buffer });
    await reads('recognition-file-status', /^nq\.csv · 40 bougies lues/);
    await cards(page).toBe(50);

    await press('chart-open-recognition');
    await page.locator('#recognition-sidebar').waitFor({ state: 'hidden' });
    await page.locator('.forecast-scenario-grid').waitFor({ state: 'hidden' });
  }));

test('the phone shows the same analogs and frequencies', () =>
  walk({ at, sampleArchive: true, path: '/android' }, async ({ page, reads }) => {
    await cards(page).toBe(50);
    await reads('chart-forecast-scenarios', /Continuation [↑↓].* pts → .*%/s);
    await page.locator('.recognition-card').first().tap();
    await reads('recognition-zoom-info', /suite \+10 min/);
  }));

test.each(['/', '/android'])('%s imports an archive, on which the reference model is then scored', path =>
  walk({ at, path }, async ({ page, reads, press }) => {
    await reads('chart-nq-study', /Étude historique NQ Open NY/);
    const rows = Array.from({ length: 900 }, (_, index) => {
      // `Date.UTC` counts months from 0, so 2 is March, and it carries minutes beyond 59 into
      // hours: the rows run from 06:00 to 20:59 UTC.
      const time = new Date(Date.UTC(2026, 2, 4, 6, index)).toISOString();
      // Index 40 gives 20 000 + 3 + 21 = 20 024. With periods of 37 and 11 the prices repeat only
      // after 407 candles.
      const open = 20_000 + (index % 37) + 3 * (index % 11);
      return `${time},${open},${open + 9},${open - 4},${open + 5},100`;
    });
    const buffer = Buffer.from(rows.join('\n'));
    // On the desktop this button would take the journal into a window of its own.
    if (path === '/android') await page.locator('#chart-market-commentary').dispatchEvent('click');
    await press('open-journal-nq-archive');
    await page.setInputFiles('#nq-archive-file', { name: 'nq.csv', mimeType: 'text/csv', buffer });
    await page.click('#nq-archive-import');
    await reads('nq-archive-active', /^nq\.csv · 900 bougies d’une minute/);
    await reads('nq-archive-session-status', /^Statistiques par créneau actualisées/);
    await page.keyboard.press('Escape');

    await press('market-model-analysis-button');
    // The leading `[1-9]` refuses a count of zero, so at least one forecast must really have been
    // scored.
    await reads('market-model-analysis-panel', /[1-9]\d* prévisions historiques évaluées sur l’archive/);
  }),
);
