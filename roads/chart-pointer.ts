import type { Page } from 'playwright-core';

/** Where a price stands in the window, in the free part of the plot. */
export async function pointOf(page: Page, price: number): Promise<{ x: number; y: number }> {
  const point = await page.waitForFunction(price => {
    const anchor = panel.chart?.view.chartPriceAnchor(price);
    const { left, top, width } = document.getElementById('live-chart')!.getBoundingClientRect();
    return anchor && { x: left + width * 0.58, y: top + anchor.y };
  }, price);
  return (await point.jsonValue())!;
}

/** Drags what lies at one price of the chart to another. */
export async function dragPrice(page: Page, from: number, to: number): Promise<void> {
  const [start, end] = [await pointOf(page, from), await pointOf(page, to)];
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(end.x, end.y, { steps: 4 });
  await page.mouse.up();
}
