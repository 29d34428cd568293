/*
 * Times three backtests over the same imported minutes in one open page: without bias, with
 * entries by bias, and once more with only the target changed. The order counts, because each run
 * takes the form as the one before left it. The first run is the anchor of both rows.
 */
import { withFileWindow } from './file-window';
import { type Job, type Measuring, seconds } from './job';
import { writeMinutes } from './minute-files';

/** Runs a backtest with entries by bias over a year of minutes, then again with another target. */
export const measureBiasBacktest = ({ pages, isSmall }: Measuring): Promise<Job[]> =>
  withFileWindow(pages, async ({ page, folder, measure }) => {
    const field = (name: string) => page.locator(`#bt-form [name=${name}]`).first();
    const path = await writeMinutes(folder, 1);
    await page.locator('#chart-open-backtest').dispatchEvent('click');
    await page.locator('#backtest-dialog').waitFor();
    await field('files').setInputFiles(path);
    // The form shows the period only after it has read the file, so neither the fields nor the
    // first run may come earlier.
    await page.locator('#bt-file-period', { hasText: /^Données disponibles/ }).waitFor();
    if (isSmall) await field('start').fill('2026-03-04T00:00');
    await field('capital').fill('10000000');

    async function run(name: string): Promise<number> {
      const ms = await measure(name, async () => {
        await page.click('#bt-run');
        // A failed run ends the wait too and still yields a time; the status printed below tells
        // the two apart.
        await page.locator('#backtest-stats-dialog[open], #bt-status.bt-failed').waitFor();
      });
      console.log(await page.textContent('#bt-status'));
      await page.keyboard.press('Escape');
      // The next run changes fields of this form, so it is opened again here, outside the measured
      // time.
      await page.locator('#chart-open-backtest').dispatchEvent('click');
      return ms;
    }
    const plain = await run('Backtest without bias');
    await field('biasEntryEnabled').check();
    for (const bias of ['bull-normal', 'bull-strong'])
      await page.locator(`#bt-form [data-trade-bias][data-horizon="5m"][value=${bias}]`).check();
    const first = await run('Backtest by bias');
    await field('target').fill('45');
    const again = await run('Backtest by bias with another target');

    const anchor = `without bias: ${seconds(plain)}`;
    const span = isSmall ? 'three days' : 'a year';
    return [
      { job: `Backtest by bias, ${span} of minutes`, anchor, now: seconds(first), aim: '3 min' },
      { job: 'The same with another target', anchor, now: seconds(again), aim: '2 s' },
    ];
  });
