/*
 * Brings the page into its fullest states, such as a blocked account, an open position, a failed
 * load and opened dialogs, and collects the texts that do not fit, at several window sizes. The
 * searches return lists of findings, so an empty list is the pass and a failure names what was
 * cut. Some places get the longest wording they may have to hold, and a list of selectors excuses
 * those that may be cut. The desktop runs also look for covered controls. States follow one
 * another on one page, so each has to be reached, and waited for, before it is measured.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { coveredControls } from './covered-controls';
import { cutTexts } from './cut-texts';
import { type Road, walk } from './open';
import { candles } from './phone-candles';
import { canSend, chooseAccount } from './steps';

/** What may be cut: a click or a tap opens the rest of each, and its most important part comes first. */
const opensAtClick = [
  '.chart-journal-facts',
  '#chart-journal-breakout',
  '#chart-journal-context',
  '#market-current-session',
  '#zirivez-realized-pnl',
  '#zirivez-account-line',
  '.account-risk > p',
  '#dom-zirivez-status',
];

/** The day's releases scroll sideways in their row, and a price's levels in the ladder have a tooltip. */
const elsewhere = ['.chart-releases', '#dom-rows'];

/** On the phone, too: a tap opens the news of a headline, a slider moves the variations, and rows go on to the side. */
const onPhone = [
  '#android-order-status',
  '#dom-zirivez-message',
  '#nasdaq100-content',
  '#chart-live-news',
  '#variation-timeline',
  '.dom-scroll',
  '#market-calendar-types',
];

const rupture = 'Rupture prix-volume baissière en formation, clôture à confirmer · 30 min continu';

/** The market would have to move for hours to bring them all. */
const longest = {
  '.quote-bias': rupture,
  '.quote-summary-consensus': '12/12 alignées',
  '#chart-journal-bias': rupture,
  '#chart-journal-gap': 'partiellement comblé (37,4 %) · 112,25 pts restants',
};

/**
 * Every search shares the excused places and the longest wordings; a caller can only add to what
 * is excused.
 */
const found = (page: Page, more: readonly string[] = []) =>
  cutTexts(page, { allowed: [...opensAtClick, ...elsewhere, ...more], longest });

/** On the desktop nothing scrolls under a bar of the page: a covered control is out of reach. */
const foundOnDesktop = async (page: Page) => [...(await found(page)), ...(await coveredControls(page))];

/** The longest warnings above the chart, each beside the longest bias that it comes with. */
const warnings = [
  {
    bias: `Consensus · ${rupture} · Au-dessus du range (102,34 %)`,
    warning: 'Réintégration du range après des mèches au-delà des deux bornes · 30 min continu',
  },
  {
    bias: 'Consensus · Baissier modéré · Transition baissière confirmée · 30 min continu',
    warning:
      'Rupture prix-volume baissière confirmée · 30 min continu · seuil 21 762,25 · amplitude 12,06× · volume 12,13×',
  },
];

/** What may be cut above the chart of a wide window: neither bias and warning, nor the units and the state of the gap. */
const givesWay = ['#chart-journal-context', '#chart-journal-range', '#chart-journal-session'];

async function foundAboveWideChart(page: Page, givesWay: readonly string[]): Promise<string[]> {
  // Matches whatever is neither the summary, nor inside it, nor around it, so only cuts within the
  // summary are reported. Its ancestors are kept out of the excuse as well.
  const others = ':not(#chart-journal-summary, #chart-journal-summary *, :has(#chart-journal-summary))';
  const cut: string[] = [];
  for (const { bias, warning } of warnings) {
    // The later keys win: the warning's own bias replaces the one in longest, while the other
    // wordings stay.
    const said = { ...longest, '#chart-journal-bias': bias, '#chart-journal-breakout': warning };
    cut.push(...(await cutTexts(page, { allowed: [...givesWay, others], longest: said })));
  }
  return cut;
}

/** A position with a local stop, under limits that are all set. */
async function trade({ desk: { broker }, page, reads }: Road): Promise<void> {
  broker.hold();
  await chooseAccount(page, 4102);
  await canSend(page);
  await page.click('#dom-zirivez-buy-market');
  await page.click('#zirivez-order-confirm');
  // The stop needs a position, so the line that marks it must be on the chart before the stop
  // button is used.
  await page.locator('#replay-position-line').waitFor();
  broker.moveBy(100);
  await page.click('#entry-place-sl');
  await page.locator('#live-chart.entry-target-ready').waitFor();
  const { x, y } = (await page.locator('#live-chart').boundingBox())!;
  const { left, top, bottom } = await page.evaluate(() => panel.chart!.view.plot!);
  // The plot's edges are relative to the chart, so the chart's place on the page is added. With
  // top 20 and bottom 420 the click lands 32 pixels above the bottom, at 388: low on the price
  // scale, where the stop of a bought position belongs.
  await page.mouse.click(x + left + 150, y + bottom - (bottom - top) * 0.08);
  await reads('dom-zirivez-message', /L’extension doit rester ouverte et connectée\.$/);
  await page.click('#open-zirivez-risk');
  for (const [limit, amount] of [
    ['daily', '500'],
    ['gain', '700'],
    ['maximum', '2000'],
  ])
    await page.fill(`#risk-${limit}`, amount);
  await page.click('#risk-save');
  await reads('zirivez-risk-status', /^Jour .* · Objectif .* · Total /);
}

/** Whether an alert would lie on the open dialog when that is as high as it gets. */
const isUnderAlert = (page: Page) =>
  page.evaluate(() => {
    const dialog = document.querySelector('dialog:modal');
    // An opener that shows no modal dialog has nothing an alert could hide.
    if (!dialog) return false;
    const more = document.createElement('div');
    // Twice the height of the window pushes the dialog to its greatest height, so the answer does
    // not depend on how much it happens to contain.
    more.style.cssText = 'flex: none; height: 200vh';
    dialog.append(more);
    const flash = document.getElementById('signal-flash')!;
    flash.textContent = 'Replay · MNQH6 · 5 min · Open franchi à la hausse · 22 017,25 · 09:40:12';
    flash.hidden = false;
    // What was shown last lies on top. Hiding and showing the alert again lifts it above a dialog
    // that opened after it.
    flash.hidePopover();
    flash.showPopover();
    // The lower inner edge, without the border: with top 40, border 1 and inner height 900 it is
    // 941. An alert that starts at 930 would lie on the last line, while a single pixel of overlap
    // is let pass.
    const end = dialog.getBoundingClientRect().top + dialog.clientTop + dialog.clientHeight;
    const isUnder = end > flash.getBoundingClientRect().top + 1;
    // Puts the page back as it was, since the same alert and dialog are used again by later
    // checks.
    flash.hidePopover();
    flash.hidden = true;
    more.remove();
    return isUnder;
  });

/** Opens each dialog that has a button, and notes which text it cuts and whether an alert would hide some. */
async function dialogTexts(page: Page, more?: readonly string[]): Promise<string[]> {
  // Takes only buttons that can be used now: not disabled, not in a hidden part, and not inside
  // another dialog, which would have to be opened first.
  const openers = await page.evaluate(() =>
    [...document.querySelectorAll('button[id][aria-haspopup="dialog"][aria-controls]')]
      .filter(button => !(button as HTMLButtonElement).disabled && !button.closest('[hidden], dialog'))
      .map(({ id }) => id),
  );
  // An empty list of openers would find no cut text and pass, so a fair number of them is
  // required.
  expect(openers.length).toBeGreaterThan(15);
  const cut: string[] = [];
  for (const id of openers) {
    // Clicks through the document and not with the pointer, so a button that is scrolled away or
    // lies in a closed menu opens its dialog too.
    await page.evaluate(id => document.getElementById(id)!.click(), id);
    // Leaves the dialog a tenth of a second to fill before its texts are measured.
    await page.evaluate(() => new Promise(done => setTimeout(done, 100)));
    cut.push(...(await found(page, more)).map(text => `${id} › ${text}`));
    if (await isUnderAlert(page)) cut.push(`${id} › the last line, under an alert`);
    // Closes whatever is open, including a dialog that another one opened, so that the next is
    // measured alone.
    await page.evaluate(() => {
      for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close();
    });
  }
  return cut;
}

test.each([
  { width: 1920, height: 1080 },
  { width: 1440, height: 900 },
  { width: 1280, height: 720 },
])('no text is cut and no control covered at $width x $height', size =>
  walk({ at: '2026-03-06T09:40', demoKeys: true, news: true }, async road => {
    const { page, desk, reads, press } = road;
    await page.setViewportSize(size);
    await chooseAccount(page, 'ibkr:DU4100112');
    await press('chart-mini-timeframes');
    await page.keyboard.press('Escape');
    await page.locator('.chart-mini-card').first().waitFor();
    await press('open-dom');
    await page.locator('#dom-ibkr-buy:enabled').waitFor();
    // Starts from the top of the dock, so that what is covered does not depend on where earlier
    // steps scrolled it.
    await page.locator('#chart-right-tools').evaluate(dock => dock.scrollTo(0, 0));
    expect(await foundOnDesktop(page), 'IBKR, the ladder and mini charts').toEqual([]);
    await press('chart-mini-timeframes');
    await page.keyboard.press('Escape');

    await chooseAccount(page, 4105);
    await reads('dom-zirivez-message', /Lecture seule$/);
    expect(await foundOnDesktop(page), 'a blocked account').toEqual([]);
    // Only the widest of the three sizes comes here. The window ends at its own width again, as
    // that is the last in the list, so the steps below run at the size in the test's name.
    if (size.width >= 1800) {
      for (const width of [1800, 2100, size.width]) {
        await page.setViewportSize({ ...size, width });
        // At rest the context, the range and the session may be cut. Under the pointer nothing in
        // the summary may be, which is why the second search excuses none of it.
        expect(await foundAboveWideChart(page, givesWay), `above the chart at ${width}`).toEqual([]);
        const lastUnit = page.locator('#chart-journal-consensus > :last-child');
        const { y } = (await lastUnit.boundingBox())!;
        await lastUnit.hover();
        expect(await foundAboveWideChart(page, []), `under the pointer at ${width}`).toEqual([]);
        // The summary may open up under the pointer, but the unit being pointed at must not move
        // up or down.
        expect(await lastUnit.boundingBox()).toMatchObject({ y });
        // Takes the pointer away, so that the next width is first measured at rest.
        await page.mouse.move(0, 0);
      }
    }
    await trade(road);
    expect(await foundOnDesktop(page), 'a position').toEqual([]);

    // A cut line opens as a whole at a click, which is what allows it to be among the excused;
    // Escape must remove it again.
    await page.click('#zirivez-account-line');
    await expect.poll(() => page.textContent('.whole-text')).toMatch(/Solde VevozudU .* USD$/);
    await page.keyboard.press('Escape');
    await expect.poll(() => page.locator('.whole-text').count()).toBe(0);

    // Set just before the longer history is asked for, so that this load fails, and cleared before
    // the dialogs, which are to be measured without it.
    desk.faults.set({ answers: [{ path: '/History/retrieveBars', status: 500 }] });
    await page.click('#chart-history-max');
    await reads('chart-history-status', /indisponible/);
    expect(await foundOnDesktop(page), 'a failed load').toEqual([]);
    desk.faults.clear();
    expect(await dialogTexts(page)).toEqual([]);
  }),
);

test.each([
  { width: 360, height: 740 },
  { width: 740, height: 360 },
])('no text is cut on a phone of $width x $height', size =>
  walk({ at: '2026-03-06T09:40', path: '/android', demoKeys: true, news: true }, async road => {
    const { page, desk, reads } = road;
    await page.setViewportSize(size);
    await reads('status', /^Flux connecté$/);
    await page.selectOption('#zirivez-chart-account', '4105');
    await reads('android-order-status', /^Lecture seule/);
    expect(await found(page, onPhone), 'a blocked account').toEqual([]);

    desk.broker.hold();
    await page.selectOption('#zirivez-chart-account', '4102');
    await page.locator('#android-order-buy:enabled').waitFor();
    // The disabled button must explain itself at a tap. A tap by selector would wait for it to
    // become enabled, so the test scrolls to it and taps at its coordinates.
    await page
      .locator('#entry-place-sl:disabled')
      .evaluate(button => button.scrollIntoView({ block: 'center' }));
    const { x, y } = (await page.locator('#entry-place-sl').boundingBox())!;
    await page.touchscreen.tap(x + 9, y + 9);
    await expect.poll(() => page.textContent('.whole-text')).toBe('Une position ouverte est requise.');
    await page.tap('#android-order-buy');
    await page.tap('#zirivez-order-confirm');
    await page.locator('#replay-position-line').waitFor();
    await page.tap('#entry-place-sl');
    await page.locator('#live-chart.entry-target-ready').waitFor();
    const { from, to } = await candles(page);
    // As on the desktop, the stop goes 8 % of the height above the lower end of the candles.
    await page.touchscreen.tap(60, to - (to - from) * 0.08);
    await reads('android-order-status', /L’extension doit rester ouverte et connectée\.$/);
    expect(await found(page, onPhone), 'a position').toEqual([]);

    await page.tap('#android-mobile-preferences');
    desk.faults.set({ answers: [{ path: '/History/retrieveBars', status: 500 }] });
    // Sends the click straight to the button, without the checks that a real tap makes on whether
    // it is in view and uncovered.
    await page.locator('#chart-history-max').dispatchEvent('click');
    await reads('chart-history-status', /indisponible/);
    expect(await found(page, onPhone), 'a failed load').toEqual([]);
    desk.faults.clear();
    expect(await dialogTexts(page, onPhone)).toEqual([]);
  }),
);
