import type { Page } from 'playwright-core';

/** Opens a dialog and closes it: its elements are on the page from then on. */
export async function glimpse(page: Page, opener: string): Promise<void> {
  const button = page.locator(`#${opener}`);
  const dialog = page.locator(`#${await button.getAttribute('aria-controls')}`);
  await button.evaluate((element: HTMLElement) => element.click());
  await dialog.evaluate((element: HTMLDialogElement) => element.close());
}
