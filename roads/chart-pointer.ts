import type { Page } from 'playwright-core';
import { expect, vi } from 'vitest';

/** Where a price stands in the window, in the free part of the plot. */
export async function pointOf(page: Page, price: number): Promise<{ x: number; y: number }> {
  const point = await page.waitForFunction(price => {
    const anchor = panel.chart?.view.chartPriceAnchor(price);
    const { left, top, width } = document.getElementById('live-chart')!.getBoundingClientRect();
    return anchor && { x: left + width * 0.58, y: top + anchor.y };
  }, price);
  return (await point.jsonValue())!;
}

/**
 * Drags the line at one price of the chart to another. The scale moves whenever a forecast or a row under the chart comes
 * or goes, and a drag keeps the scale of its press: a press during such a move is let go and made again.
 */
export async function dragPrice(page: Page, from: number, to: number): Promise<void> {
  const points = async () => [await pointOf(page, from), await pointOf(page, to)];
  await vi.waitFor(
    async () => {
      const [start, end] = await points();
      await page.mouse.move(start.x, start.y);
      await page.mouse.down();
      try {
        expect(await points()).toEqual([start, end]);
        await page.mouse.move(start.x, start.y + 1);
        await page.locator('#live-chart.replay-order-dragging').waitFor({ timeout: 5000 });
        await page.mouse.move(end.x, end.y, { steps: 4 });
      } finally {
        await page.mouse.up();
      }
    },
    { timeout: 60_000, interval: 250 },
  );
}
