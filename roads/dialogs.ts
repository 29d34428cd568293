import type { Page } from 'playwright-core';

/** Opens a dialog and closes it: its elements are on the page from then on. */
export async function glimpse(page: Page, opener: string): Promise<void> {
  const button = page.locator(`#${opener}`);
  const dialog = page.locator(`#${await button.getAttribute('aria-controls')}`);
  await button.evaluate((element: HTMLElement) => element.click());
  await dialog.evaluate((element: HTMLDialogElement) => element.close());
}

/** Whether a proposal pops up, over whatever a road was about to click, depends on the bias of that second. */
export async function declinePopups(page: Page): Promise<void> {
  await glimpse(page, 'chart-strategy-edit');
  await page.evaluate(() => {
    const box = document.querySelector<HTMLInputElement>('#bias-auto-settings [name=popup]')!;
    if (box.checked) box.click();
  });
}
