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
  const start = await pointOf(page, from);
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  // The scale moves whenever a forecast or a line under the chart comes or goes: follow the price, as a hand would.
  let [reached, aim] = [start, await pointOf(page, to)];
  for (let tries = 0; tries < 10 && Math.abs(aim.y - reached.y) > 0.01; tries++) {
    await page.mouse.move(aim.x, aim.y, { steps: 4 });
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
    [reached, aim] = [aim, await pointOf(page, to)];
  }
  await page.mouse.up();
}
