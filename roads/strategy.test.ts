/*
 * Follows an armed strategy live, in two windows on one account, and then in a replay. In the live
 * road the broker's price is moved across two thresholds, and signals come from closed 5 s
 * candles, so each move is followed by a wait for such a candle. Position and orders are counted
 * in the broker's book, while warnings are read on screen. The replay road steps bar by bar and
 * compares the state before and after a step back.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { started, walk } from './open';
import { canSend, chooseAccount, loadReplay } from './steps';

const account = 4101;

/**
 * The account is chosen before `canSend`, which asks about the account on the chart. A window
 * needs this again after a reload, before it can be armed.
 */
async function getReady(page: Page): Promise<void> {
  await started(page);
  await chooseAccount(page, account);
  await page.waitForFunction(() => panel.market?.historyLoaded);
  await canSend(page);
}

async function arm(page: Page): Promise<void> {
  await page.dispatchEvent('#chart-strategy-edit', 'reveal');
  await page.click('#chart-strategy-edit');
  // Playwright's `uncheck` does nothing to an empty box. Taking the tick out first therefore makes
  // the next line a real change, also where the window was armed already.
  await page.uncheck('#strategy-auto');
  await page.check('#strategy-auto');
  await page.click('#strategy-dialog .options-header button');
}

/** Waits until a candle of 5 s has closed at this price. */
const closedAt = (page: Page, price: number) =>
  page.waitForFunction(price => panel.market?.series.get('5s')?.closed.at(-1)?.c === price, price);

test('two armed windows enter once, and what goes wrong stays on screen', () =>
  walk({ at: '2026-03-06T09:40' }, async ({ page, desk, press, reads, reload, openWindow }) => {
    const { broker, faults } = desk;
    const price = broker.hold();
    await getReady(page);
    await press('chart-strategy-enabled');
    // A fraction of a contract must be refused with a message, and the same form must then accept
    // 2.
    await page.fill('#strategy-form [name=quantity]', '1.5');
    await page.click('#strategy-save');
    await reads('strategy-status', /^Indique un nom et un nombre entier de contrats\.$/);
    await page.fill('#strategy-form [name=quantity]', '2');
    for (const [side, level] of [
      ['buy', price + 2],
      ['sell', price - 2],
    ]) {
      const row = page.locator(`#strategy-${side}-conditions`);
      await row.locator('.condition-type select').selectOption('price-level');
      await row.getByLabel('Timeframe').selectOption('5s');
      await row.getByLabel('Seuil').fill(String(level));
    }
    await page.click('#strategy-save');
    await reads('strategy-status', /^Stratégie enregistrée/);
    await page.click('#strategy-dialog .options-header button');
    await arm(page);

    const other = await openWindow('/');
    await getReady(other);
    // The first window is armed by now, but that must not arm the second.
    expect(await other.isHidden('#chart-strategy-armed')).toBe(true);
    // Where a busy machine leaves neither window the time to enter, both wait for the next signal.
    while (!broker.quantity(account)) {
      // Without lag both windows can settle on a neutral candle first. At `price` neither rule
      // holds, since BUY needs `price + 2` and SELL `price - 2`.
      faults.set({ broker: { listLag: 0, eventDelay: 0 } });
      broker.moveTo(price);
      await Promise.all([page, other].map(window => closedAt(window, price)));
      for (const window of [page, other]) await arm(window);
      // Now the broker's news comes late, so a window can't count on seeing the other's order in
      // time. The move to `price + 4` then gives both the same BUY signal.
      faults.set({ broker: { listLag: 3000, eventDelay: 1500 } });
      broker.moveTo(price + 4);
      // Both windows must be through with the signal before the loop looks at the quantity again.
      // Otherwise it could start another round while an entry is still on its way.
      for (const window of [page, other]) {
        await closedAt(window, price + 4);
        // One that is slower than the other's entry already sees the position, and says nothing.
        await window.waitForFunction(
          () =>
            panel.ideas!.accounts.strategyScope()?.position() ||
            !/^Ordres automatiques actifs/.test(document.querySelector('#strategy-status')!.textContent!),
        );
      }
    }
    // One order of 2 contracts. If both windows had entered, this would be [4, 2].
    expect([broker.quantity(account), broker.book.orders.length]).toEqual([2, 1]);
    await other.close();

    faults.set({
      broker: { listLag: 0, eventDelay: 0 },
      answers: [{ path: '/Position/closeContract', answer: 'cut' }],
    });
    // The page must know its 2 contracts before the SELL comes, or it would have nothing to close.
    await page.waitForFunction(() => panel.ideas?.accounts.strategyScope()?.position() === 2);
    // At `price - 4` the SELL rule holds, but the answer to the closing request is cut. The
    // strategy must then disarm itself and say so in the warnings.
    broker.moveTo(price - 4);
    await expect
      .poll(() => page.textContent('#zirivez-warnings'))
      .toMatch(/Stratégie · .*Automatisation désactivée/);
    await page.locator('#chart-strategy-armed').waitFor({ state: 'hidden' });

    // Armed again on a SELL that is true already, it waits for the next one.
    faults.set({ answers: [] });
    await arm(page);
    broker.moveTo(price);
    await closedAt(page, price);
    expect(broker.quantity(account)).toBe(2);
    page.on('dialog', dialog => void dialog.accept());
    await reload();
    await reads('zirivez-warnings', /Stratégie · .*4101.* n’est plus armée/);
    // A dialog that opens hides no danger.
    await press('open-options');
    await page.locator('#alert-options #zirivez-warnings').click();
    await page.click('#close-options');
    await getReady(page);
    await arm(page);
    // A neutral candle has to close first, so that the fall to `price - 4` is a new SELL and not
    // one that was true when the window was armed.
    await closedAt(page, price);
    broker.moveTo(price - 4);
    await expect.poll(() => broker.quantity(account)).toBe(0);
    // The close tells its result on the same line, after the broker's book has it.
    await reads('strategy-status', /Position à plat/);
    await page.selectOption('#zirivez-chart-account', '4102');
    await page.locator('dialog[open]').getByText('Changer de compte', { exact: true }).click();
    await reads('strategy-status', /après un changement de contexte/);
    // He has just agreed to that.
    const lines = await page.evaluate(() => panel.trading!.desk.warnings().map(({ text }) => text));
    expect(lines.join()).not.toContain('Aucun ordre automatique');
  }));

test('in a replay the bias opens a position, and a step back disarms, keeps the marks and sends nothing', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ page, press, reads }) => {
    await reads('status', /^Flux connecté$/);
    await press('chart-open-replay');
    await loadReplay({ page, reads });
    await press('chart-strategy-enabled');
    await page.selectOption('#strategy-form [name=mode]', 'both');
    // With two bullish and two bearish states ticked, and both directions allowed, the bias can
    // open a position whichever way it points. The status below therefore accepts BUY or SELL.
    for (const state of ['Haussier modéré', 'Haussier fort', 'Baissier modéré', 'Baissier fort'])
      await page.getByLabel(`1 min · ${state}`, { exact: true }).first().check();
    await page.check('#strategy-form [name=biasEntryEnabled]');
    await page.click('#strategy-save');
    await page.check('#strategy-auto');
    await reads('strategy-status', /^Ordres automatiques actifs · Replay · /);

    // All steps run within one call in the page, and position and marks are read in that same
    // call, so both belong to the bar just reached.
    const move = (steps: number, direction: 1 | -1) =>
      page.evaluate(
        ([steps, direction]) => {
          for (let step = 0; step < steps; step++) panel.replay!.moveReplayByBar(direction, '1m');
          return { held: panel.ideas!.accounts.strategyScope()!.position(), marks: panel.chartMarks!.read() };
        },
        [steps, direction] as const,
      );
    const straight = await move(40, 1);
    await reads('strategy-status', /^Stratégie · (BUY|SELL) 1 · prochaine cotation en Replay\.$/);
    expect([straight.marks.length > 0, Math.abs(straight.held!) <= 1]).toEqual([true, true]);
    await move(1, 1);
    // From bar 40 to 41 and back to 40: position and marks must equal those noted at 40 before.
    expect(await move(1, -1)).toEqual(straight);
    await reads('strategy-status', /après un changement de contexte/);
  }));
