import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { glimpse } from './dialogs';
import { type Road, walk } from './open';
import { loadReplay } from './steps';

const friday = { at: '2026-03-06T10:31' };

async function loadThursday({ page, reads }: Road): Promise<void> {
  await loadReplay({ page, reads });
  await reads('replay-quote', /^5 mars, 09 h 30 min 00 s NY · VevozudU · 0 \//);
}

const chartControls = (page: Page) =>
  page.evaluate(() =>
    ['symbol', 'chart-frame', 'chart-bar-count', 'structure-timeframe', 'market-outlook-horizon'].map(id => {
      const { value, disabled, options } = document.getElementById(id) as HTMLSelectElement;
      return [value, disabled, [...options].filter(option => !option.disabled).length];
    }),
  );

/** The replay's controls that a proposal would cover, which opens by itself. */
const underProposal = (page: Page) =>
  page.evaluate(() => {
    const proposal = document.createElement('dialog');
    proposal.id = 'bias-auto-popup';
    proposal.style.height = '100px';
    document.getElementById('page-floats')!.append(proposal);
    proposal.show();
    const covered = [...document.querySelectorAll('#replay-controls :is(button, select, input)')].filter(
      control => {
        const { left, top, width, height } = control.getBoundingClientRect();
        return document.elementFromPoint(left + width / 2, top + height / 2) === proposal;
      },
    );
    proposal.remove();
    return covered.map(({ id }) => id);
  });

test('the trader plays, steps and jumps through a past hour, and finds the live panel as he left it', () =>
  walk(friday, async road => {
    const { page, reads, press } = road;
    await reads('status', /^Flux connecté$/);
    await page.selectOption('#chart-frame', '15m');
    await page.selectOption('#chart-bar-count', '120');
    await glimpse(page, 'open-structure');
    const live = await chartControls(page);
    await press('chart-open-replay');
    await loadThursday(road);
    await reads('chart-title', /^Graphique · Replay$/);
    for (const [width, height] of [
      [1366, 768],
      [1920, 1080],
      [1440, 1000],
    ]) {
      await page.setViewportSize({ width, height });
      expect(await underProposal(page), `under a proposal at ${width}`).toEqual([]);
    }

    await page.selectOption('#replay-speed', '50');
    await page.click('#replay-play');
    await reads('replay-quote', /09 h (3[1-9]|[45]\d)/);
    await page.click('#replay-reset');
    for (const id of ['next-bar', 'next-bar', 'next-bar', 'previous-bar']) await page.click(`#replay-${id}`);
    await reads('replay-quote', /09 h 32 min 00 s/);
    await reads('status', /^Replay · 5 mars, 09 h 32 min 00 s NY$/);
    await page.selectOption('#chart-frame', '1d');
    await reads('chart-history-status', /^60 \/ 60 bougies Daily · Replay$/);
    expect(await page.inputValue('#replay-timeframe')).toBe('1d');

    await page.fill('#replay-date-jump', '2026-03-07');
    await reads('replay-jump-status', /^Aucune bougie chargée pour la séance du 2026-03-07\.$/);
    expect(await page.inputValue('#replay-date-jump')).toBe('2026-03-05');
    await page.click('#open-replay-costs');
    await page.fill('#replay-trade-fee', '1.25');
    await page.press('#replay-trade-fee', 'Enter');
    await page.click('#replay-reset');
    expect(await page.evaluate(() => panel.replay?.state()?.costs)).toEqual({ commission: 0.5, fee: 1.25 });

    await page.selectOption('#chart-frame', '1w');
    await page.click('#replay-live');
    await reads('chart-title', /^Graphique en direct · MNQH6$/);
    await reads('status', /^Flux connecté$/);
    await expect.poll(() => chartControls(page)).toEqual(live);
  }));

/** Plays the loaded replay for twenty minutes and reads every tab and the chart. `noise` replaces all that follows. */
async function screenAfter(noise: boolean): Promise<string[]> {
  const replay = panel.replay!;
  const { data } = replay.status()!;
  const clock = data.start + 20 * 60_000;
  const bars = [...data.bars].map(bar =>
    noise && bar.time >= clock ? { time: bar.time, o: 900, h: 90_000, l: 9, c: 9000, v: 99_999 } : bar,
  );
  replay.play({ ...data, bars }, '5m');
  for (const direction of [1, 1, 1, 1, 1, -1] as const) replay.moveReplayByBar(direction, '5m');
  const drawn = async () => {
    panel.renderNow();
    for (const _ of [1, 2, 3]) await new Promise(requestAnimationFrame);
  };
  const screen: string[] = [];
  for (const tab of document.querySelectorAll<HTMLElement>('#drawer [data-tab]:not([hidden])')) {
    tab.dispatchEvent(new Event('reveal', { bubbles: true }));
    await drawn();
    await drawn();
    // The study of the past comes from a thread, on a busy machine long after the rest.
    const study = tab.querySelector('#market-continuation-summary');
    while (study && !/Continuation \d/.test(study.textContent)) await drawn();
    screen.push(...tab.textContent.split('\n'));
  }
  const read = (id: string) => document.getElementById(id)!.textContent.split('\n');
  return [
    ...screen,
    ...read('chart-viewport'),
    document.querySelector<HTMLCanvasElement>('#live-chart')!.toDataURL(),
  ];
}

test('nothing on the screen changes when all that follows the clock is noise', () =>
  walk(friday, async road => {
    await road.reads('status', /^Flux connecté$/);
    await road.press('chart-open-replay');
    await loadThursday(road);
    // Calendars and company events come in when they please: the noise is judged between two equal looks at the truth.
    const look = (noise: boolean) => road.page.evaluate(screenAfter, noise);
    let truth = await look(false);
    let noisy: string[] = [];
    const isSettled = async () => {
      const before = truth;
      noisy = await look(true);
      truth = await look(false);
      return truth.join() === before.join();
    };
    await expect.poll(isSettled, { interval: 1000 }).toBe(true);
    expect(truth.length).toBeGreaterThan(100);
    expect(noisy).toEqual(truth);
  }));

test('on the phone the controls of the replay lie under the chart', () =>
  walk({ ...friday, path: '/android' }, async road => {
    const { page, reads } = road;
    await reads('status', /^Flux connecté$/);
    await page.tap('#android-mobile-nav >> text=Replay');
    await loadThursday(road);
    await page.tap('#replay-next-bar');
    await reads('replay-quote', /09 h 31 min 00 s/);
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(360);
    /** Under a finger: neither outside the screen nor behind the orders. */
    const inReach = (id: string) =>
      page.evaluate(id => {
        const control = document.getElementById(id)!;
        const { left, top, width, height } = control.getBoundingClientRect();
        return control.contains(document.elementFromPoint(left + width / 2, top + height / 2));
      }, id);
    expect([await inReach('replay-live'), await inReach('replay-speed')]).toEqual([true, false]);
    await page.tap('#android-mobile-nav >> text=Replay');
    await expect.poll(() => inReach('replay-speed')).toBe(true);
    await page.tap('#replay-live');
    await reads('status', /^Flux connecté$/);
  }));

test('a replay does not start over a guarded position unless the trader says so', () =>
  walk(friday, async ({ page, reads, press }) => {
    await reads('status', /^Flux connecté$/);
    await page.evaluate(() =>
      panel.trading!.accounts.addGuarded(departure => (departure === 'replay' ? ['Un stop local.'] : [])),
    );
    await press('chart-open-replay');
    await page.click('#replay-load-button');
    const question = page.locator('dialog[open]', { hasText: 'Un stop local.' });
    await question.getByText('Rester').click();
    expect(await page.evaluate(() => panel.replayMarket)).toBeUndefined();
    await page.click('#replay-load-button');
    await question.getByText('Lancer le Replay', { exact: true }).click();
    await reads('chart-title', /^Graphique · Replay$/);
  }));
