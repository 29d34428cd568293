import type { Page } from 'playwright-core';
import type { Road } from './open';

/** Waits for the live market and puts an account on the chart. */
export async function chooseAccount(page: Page, key: string | number): Promise<void> {
  await page.locator('#status', { hasText: /^Flux connecté$/ }).waitFor({ state: 'attached' });
  await page.selectOption('#zirivez-chart-account', String(key));
}

/** Waits until the chart's VevozudU account has been read and no order of it is under way. */
export async function canSend(page: Page): Promise<void> {
  await page.waitForFunction(() => panel.trading?.zirivez.view()?.canSend);
}

/** Chooses an account over the minute chart of a held market. Gives the price. */
export async function sitDown({ desk, page }: Road, key: string | number): Promise<number> {
  const price = desk.broker.hold();
  await chooseAccount(page, key);
  await page.selectOption('#chart-frame', '1m');
  await page.waitForFunction(
    price => panel.market?.historyLoaded && panel.market.last?.price === price,
    price,
  );
  return price;
}

/** The row of an account in the open dialog of linked accounts. */
export const linkedAccount = (page: Page, key: string) =>
  page.locator(`.linked-account:has([data-key="${key}"])`);

/** Ticks an account there, again where its relay was away just then. */
export async function linkAccount(page: Page, key: string): Promise<void> {
  const box = linkedAccount(page, key).getByRole('checkbox');
  while (!(await box.isChecked())) await box.click();
}

/** What the panel says of a click that a busy machine has kept from its end: then the trader clicks again. */
const unfinished = /indisponible|non envoyé|relance/i;

/** Clicks a button of the armed group, and waits until its work is over. Gives what the panel says then. */
export async function pressGroup(page: Page, button: string): Promise<string> {
  await page.click(button);
  await page.waitForFunction(() => !panel.trading!.groups.busy());
  return (await page.textContent('#multi-trading-status')) ?? '';
}

/** Takes all accounts of the group out. Where that had no clear end, the group is suspended: the trader arms it again. */
export async function leaveGroup(page: Page, exit: string): Promise<void> {
  while (unfinished.test(await pressGroup(page, exit)));
  if ((await page.getAttribute('#ibkr-multi', 'data-state')) !== 'suspended') return;
  await page.click('#ibkr-multi');
  await page.click('#ibkr-multi-apply');
}

/**
 * Clicks an entry of the armed group, and waits until it is over. Where the machine leaves the page no time, the entry is
 * refused before it can leave late: then the trader takes out whoever is in all the same, and clicks again.
 */
export async function enterGroup(page: Page, entry: string, exit: string): Promise<void> {
  while (true) {
    const told = await pressGroup(page, entry);
    if (!unfinished.test(told)) return;
    const understood = page.locator('#risk-order-block[open] button');
    if (await understood.count()) await understood.click();
    if (told.includes(' | ')) await leaveGroup(page, exit);
  }
}

/** Sends an order. What a busy machine would send too late isn't sent, and the panel says so: then the trader clicks again. */
export async function sendSurely(page: Page, click: () => Promise<void>): Promise<void> {
  do {
    await click();
    await page.waitForFunction(() => panel.trading!.zirivez.view()?.pending === false);
  } while (unfinished.test((await page.textContent('#dom-zirivez-message'))!));
}

/** Loads an hour of minute candles from the open replay dialog, and waits until the chart shows it. */
export async function loadReplay(
  { page, reads }: Pick<Road, 'page' | 'reads'>,
  start = '2026-03-05T09:30',
): Promise<void> {
  await page.fill('#replay-start', start);
  await page.selectOption('#replay-duration', '60');
  await page.selectOption('#replay-timeframe', '1m');
  await page.click('#replay-load-button');
  await reads('chart-title', /^Graphique · Replay$/);
}

declare global {
  /** What the page has said, once a road listens. */
  var said: string[];
}

/** Takes the place of the voice: each text is noted and over at once. */
export const listen = (page: Page) =>
  page.evaluate(() => {
    globalThis.said = [];
    speechSynthesis.speak = utterance => {
      said.push(utterance.text);
      setTimeout(() => {
        for (const type of ['start', 'end']) utterance.dispatchEvent(new Event(type));
      });
    };
  });
