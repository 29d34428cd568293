import type { Page } from 'playwright-core';
import { palette } from '../src/chart/palette';

/** Where the candles in sight begin and end on the screen, from the lines of their grid in the next drawing. */
export const candles = (page: Page) =>
  page.evaluate(async color => {
    const canvas = document.getElementById('live-chart') as HTMLCanvasElement;
    const context = canvas.getContext('2d')!;
    const { reset, lineTo } = CanvasRenderingContext2D.prototype;
    let lines: number[] = [];
    context.reset = () => {
      lines = [];
      reset.call(context);
    };
    context.lineTo = (x, y) => {
      const { d, f } = context.getTransform();
      if (context.strokeStyle === color) lines.push(y + f / d);
      lineTo.call(context, x, y);
    };
    const { top } = canvas.getBoundingClientRect();
    while (lines.length < 6) await new Promise(requestAnimationFrame);
    Reflect.deleteProperty(context, 'reset');
    Reflect.deleteProperty(context, 'lineTo');
    const edge = (id: string, side: 'top' | 'bottom') =>
      document.getElementById(id)!.getBoundingClientRect()[side];
    // The enlarged chart lies over the orders.
    const end = document.querySelector('[data-expanded]')
      ? innerHeight
      : edge('android-mobile-footer', 'top');
    return {
      from: Math.max(edge('status', 'bottom'), top + Math.min(...lines)),
      to: Math.min(end, top + Math.max(...lines)),
    };
  }, palette.grid);
