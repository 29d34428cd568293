/*
 * Plays the backtest dialog from form to result, on the desktop and on the phone. The helpers take
 * the whole `Road`: `open` brings up the form, `field` and `giveSample` fill it, and `run` starts
 * it and returns the rows of the trades, which serve as the reference for later runs. The form
 * keeps its values between runs of one page, so the order of steps matters: a later run inherits
 * what an earlier one has set.
 */
import { expect, test } from 'vitest';
import { type Road, walk } from './open';

const at = '2026-03-06T09:40';

const field = ({ page }: Road, name: string) => page.locator(`#bt-form [name=${name}]`).first();

/**
 * The sample is fetched by the test, not by the page, and handed to the file input from memory, so
 * nothing is written to disk.
 */
async function giveSample(road: Road, input: string, name: string): Promise<void> {
  const answer = await fetch(`${road.desk.url}/desk/samples/${name}`);
  const buffer = Buffer.from(await answer.arrayBuffer());
  await field(road, input).setInputFiles({ name, mimeType: 'text/plain', buffer });
}

async function open(road: Road): Promise<void> {
  // The results of an earlier run lie over the page and would catch the press on the menu, so they
  // are closed first.
  if (await road.page.isVisible('#backtest-stats-dialog')) await road.page.keyboard.press('Escape');
  await road.press('chart-open-backtest');
  await road.page.locator('#backtest-dialog').waitFor();
}

/** Runs the strategy, and reads the first page of its trades. */
async function run({ page }: Road): Promise<string[]> {
  await page.click('#bt-run');
  // Waits for success or failure, whichever comes. A failed run then ends at the next check, which
  // shows its message, instead of in a timeout.
  await page.locator('#backtest-stats-dialog[open], #bt-status.bt-failed').waitFor();
  expect(await page.textContent('#bt-status')).toMatch(/^[1-9]\d* trades terminés\.$/);
  return page.locator('#bt-trades tr').allInnerTexts();
}

async function choosePeriod(road: Road): Promise<void> {
  await field(road, 'start').fill('2026-03-04T00:00');
  await field(road, 'end').fill('2026-03-05T16:00');
  await field(road, 'warm').fill('1');
  await field(road, 'capital').fill('100000');
}

test('one tape gives the same trades from VevozudU, a file and Rithmic; a failed run keeps the result', () =>
  walk({ at }, async road => {
    const { page, desk, reads } = road;
    await open(road);
    await reads('bt-file-period', /^Sélectionne un fichier FirstRate/);
    expect(await page.isDisabled('#bt-run')).toBe(true);
    await field(road, 'source').selectOption('zirivez');
    await choosePeriod(road);
    const trades = await run(road);
    await reads('bt-summary', /^MNQH\d+ · OHLC 60 s · \d+ trades · PnL net/);
    // The chosen period covers 4 and 5 March 2026, a Wednesday and a Thursday, so a filter on
    // Monday must leave no trade.
    await page.selectOption('#bt-filters [name=day]', 'Lundi');
    await reads('bt-summary', / 0 trade /);
    await page.click('#bt-clear-filters');

    await open(road);
    await field(road, 'source').selectOption('firstrate');
    await giveSample(road, 'files', 'NQH26_simule_1min.txt');
    await reads('bt-file-period', /^Données disponibles · 2025-12-0/);
    await choosePeriod(road);
    // The rows are compared as text, so every displayed cell must be the same whichever source the
    // candles came from.
    expect(await run(road)).toEqual(trades);

    await page.keyboard.press('Escape');
    await page.evaluate(() => panel.rithmic!.open());
    const codes = await (await fetch(`${desk.url}/relays/codes`)).json();
    await page.fill('#rithmic-connect [name=code]', codes[8766]);
    await page.click('#rithmic-connect button');
    await reads('rithmic-status', /^Connecté/);
    await page.click('#rithmic-backtest');
    // The period is not filled in again: this run relies on the form still holding the one given
    // for the file.
    expect(await run(road)).toEqual(trades);

    desk.faults.set({ relays: { historyHole: true } });
    await open(road);
    // Pressed directly, since the helper `run` accepts only a finished test and this one has to be
    // refused for its two gaps.
    await page.click('#bt-run');
    await reads('bt-status', /^2 plage\(s\) sans bougies · première plage 2026-03-04 11 h 00/);
    await page.click('#bt-show-results');
    // The refused run must not have replaced or emptied the earlier result.
    expect(await page.locator('#bt-trades tr').allInnerTexts()).toEqual(trades);
    await open(road);
    // With this box ticked the same gaps no longer stop the run, but the summary has to name them.
    await field(road, 'rithmicPartial').check();
    await run(road);
    await reads('bt-summary', /sans données · 2 plage\(s\) sans bougies/);

    await open(road);
    await field(road, 'rithmicExpiry').fill('NQH2026');
    await giveSample(road, 'rithmicFirstRate', 'NQ_continuous_absolute_adjusted_1min_simule.txt');
    // `innerText` parts the cells of a row with tabs. The first five are compared, and differences
    // in later columns are ignored.
    const prices = (rows: string[]) => rows.map(row => row.split('\t').slice(0, 5));
    expect(prices(await run(road))).toEqual(prices(trades));
  }));

test('a trade from ticks plays to its exit, and the strategy is back after a reload', () =>
  walk({ at }, async road => {
    const { page, reads } = road;
    await open(road);
    await giveSample(road, 'files', 'ticks_simule_utf16.csv');
    // Passes on a text that begins with none of these three words. The same file is reported as
    // available data only after the source has been set to ticks.
    await reads('bt-file-period', /^(?!Lecture|Sélectionne|Données)/);
    await field(road, 'source').selectOption('ticks');
    await reads('bt-file-period', /^Données disponibles/);
    await field(road, 'frame').selectOption('30s');
    await field(road, 'stop').fill('5');
    await field(road, 'target').fill('5');
    await page.click('text=Filtres d’entrée · Biais et bougies');
    await field(road, 'rangeUse').check();
    await field(road, 'rangeThreshold').fill('0.5');
    await run(road);
    await reads(
      'bt-filter-summaries',
      /^Volatilité \(haut − bas\) · 5 min · Dernière bougie clôturée ≥ 0,5 pts/,
    );

    await page.click('#bt-trades button');
    await reads('bt-clock', /Tick \d+\/\d+ · 1×$/);
    await page.selectOption('#bt-speed', '100');
    await page.click('#bt-play');
    // `\1` repeats the first number, so this matches only at the end, as in "Tick 840/840".
    await reads('bt-clock', /Tick (\d+)\/\1 · 100×$/);
    // The button offers to play again, so the replay has stopped by itself at its last tick.
    await reads('bt-play', /^Lecture$/);
    await page.selectOption('#bt-replay-mode', 'bars');
    await reads('bt-replay-note', /^Lecture des bougies agrégées/);

    await road.reload();
    await open(road);
    const values = ['source', 'frame', 'stop', 'rangeThreshold'].map(name => field(road, name).inputValue());
    expect(await Promise.all(values)).toEqual(['ticks', '30s', '5', '0.5']);
    expect(await field(road, 'rangeUse').isChecked()).toBe(true);
  }));

test('on the phone a run is cancelled, made again and charted', () =>
  walk({ at, path: '/android' }, async road => {
    const { page, reads } = road;
    await reads('status', /^Flux connecté$/);
    await page.tap('#android-mobile-preferences');
    await open(road);
    await field(road, 'source').selectOption('zirivez');
    // Both happen in one script call. The page gets no turn in between, so the test cannot finish
    // before it is cancelled.
    await page.locator('#bt-form').evaluate((form: HTMLFormElement) => {
      form.requestSubmit();
      document.getElementById('bt-cancel')!.click();
    });
    await reads('bt-status', /^Test annulé\.$/);
    await choosePeriod(road);
    await run(road);
    await page.tap('#bt-chart-all');
    await reads('bt-clock', /Vue d’ensemble · [\d\s]+ bougies/);
    const overflows = await page.$$eval('dialog[open]', all =>
      all.map(one => one.scrollWidth > one.clientWidth),
    );
    // The length counts too: exactly two dialogs are open, and neither has content wider than
    // itself.
    expect(overflows).toEqual([false, false]);
  }));
