import { html, render } from 'lit-html';
import { dailyMinutes } from '../../feeds/mini/symbols';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { createSight } from '../../shell/sight';
import { drawSessionChart } from '../quick-views/session-chart';
import { miniPrice } from './source-detail';

/** What a card shows. */
export interface CardContent {
  ticker: string;
  /** What it is called when read aloud: "MES", "MNQH6 en 1 h". */
  subject: string;
  price?: number;
  detail: string;
  /** Its candles are no longer kept up. */
  stale?: boolean;
  /** Drawn again only when this is another list. */
  bars?: readonly Bar[];
  count: number;
  /** Absent for the 100-tick candles. */
  minutes?: number;
  tickSize?: number;
}

/** A small chart with its price and a line on its source, which is a button. */
export interface Card {
  element: HTMLButtonElement;
  show(content: CardContent): void;
}

/** Makes the card that calls `choose` when it is clicked. */
export type CardMaker = (choose: () => void) => Card;

function draw(canvas: HTMLCanvasElement, { bars = [], count, minutes, tickSize = 0.01 }: CardContent): void {
  drawSessionChart(canvas, bars.slice(-count), tickSize, {
    interval: minutes && minutes * minute,
    showDates: minutes === dailyMinutes,
    seconds: !minutes || minutes < 1,
    formatPrice: miniPrice,
  });
}

const inside = html`<span><strong></strong><data>—</data></span><canvas role="img" hidden></canvas><small></small>`;

/** Makes cards. They ask for a paint when they are resized or scrolled into sight. */
export function cardMaker(queue: () => void): CardMaker {
  const drawn = new WeakMap<Element, CardContent>();
  const sight = createSight(queue);
  const sizes = new ResizeObserver(entries => {
    for (const { target } of entries) drawn.delete(target);
    queue();
  });

  return choose => {
    const element = document.createElement('button');
    Object.assign(element, { type: 'button', className: 'chart-mini-card', hidden: true });
    element.setAttribute('aria-controls', 'live-chart');
    render(inside, element);
    const [ticker, price, detail] = ['strong', 'data', 'small'].map(tag => element.querySelector(tag)!);
    const canvas = element.querySelector('canvas')!;
    element.addEventListener('click', choose);
    sight.follow(element);
    sizes.observe(canvas);

    function show(content: CardContent): void {
      const action = `Afficher ${content.subject} dans le graphique principal`;
      paintAttribute(element, 'title', action);
      paintAttribute(element, 'aria-label', action);
      paintAttribute(canvas, 'aria-label', `Chandeliers japonais de ${content.subject}`);
      element.toggleAttribute('data-stale', Boolean(content.stale));
      paintText(ticker, content.ticker);
      paintText(price, miniPrice(content.price));
      paintText(detail, content.detail);
      paintAttribute(detail, 'title', content.detail);
      paintHidden(canvas, !content.bars?.length);
      const known = drawn.get(canvas);
      if (canvas.hidden || !sight.sees(element)) return;
      if (known && known.bars === content.bars && known.count === content.count) return;
      drawn.set(canvas, content);
      draw(canvas, content);
    }
    return { element, show };
  };
}
