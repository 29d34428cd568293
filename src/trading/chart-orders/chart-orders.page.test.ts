import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import './chart-orders.css';
import type { ChartMoment } from '../../chart/chart-input';
import { createChartTools } from '../../chart/chart-tools';
import { createChartView } from '../../chart/chart-view';
import type { ChartInput, ChartLayout } from '../../chart/types';
import type { Bar } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { createOneClose } from '../desk/one-close';
import { createChartOrders } from './chart-orders';
import markup from './dom.html?raw';
import type { ChartPosition, ChartVenue, OrderLevel } from './types';

const [drop, route, cancel, protect] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
let levels: OrderLevel[];
let orders: ReturnType<typeof createChartOrders>;
let isReplay: boolean;
let position: ChartPosition | undefined;
let holdsElsewhere: boolean;

/** The plot runs from 400 at its top to 0, a point a pixel. */
const at = (price: number) => ({ position: { x: 450, y: 400 - price } });
const canvas = () => $<HTMLCanvasElement>('live-chart')!;
const row = () => document.querySelector<HTMLElement>('#replay-line-orders > div')!;
const button = (name: string) => page.getByRole('button', { name, exact: true });
const dragCanvas = (from: number, to: number) =>
  userEvent.dragAndDrop(canvas(), canvas(), {
    sourcePosition: at(from).position,
    targetPosition: at(to).position,
  });

function line(id: string, price: number, more?: Partial<OrderLevel>): OrderLevel {
  const drag = () => ({ price, lineId: id, drop });
  return { id, role: 'order', kind: 'replay-order', label: id, color: '#fff', price, drag, ...more };
}

function pass(): void {
  orders.render({ last: { price: 200 } } as ChartMoment);
  orders.layer.after!({} as ChartLayout, {} as ChartInput);
}

/** The prices that the chart marks. */
const marked = () =>
  orders.layer.plan!({} as ChartInput, {} as never)!.marks!.map(({ level }) => level.price);

const venue: ChartVenue = {
  id: 'ibkr',
  active: () => true,
  scope: () => 'account',
  menu: () => ({
    family: 'relay',
    last: 200,
    visualBracket: false,
    oco: false,
    extras: [{ label: 'Placer SL', run: protect }],
  }),
  route,
  levels: () => levels,
  grab: ({ price }) => ({ price, placing: true, line: to => line('stop', to), drop }),
  position: () => position,
  holdsElsewhere: () => holdsElsewhere,
  close() {},
};

beforeEach(async () => {
  vi.clearAllMocks();
  isReplay = holdsElsewhere = false;
  position = { source: 'ibkr', quantity: -2, average: 210, canClose: false };
  await page.viewport(700, 600);
  document.body.innerHTML = `<style>[hidden] { display: none !important } body { margin: 0 }</style>
    <div style="position: relative; width: 600px; height: 400px">
    <canvas id="live-chart" width="600" height="400" style="display: block"></canvas>
    ${markup.replaceAll(/<\/?template[^>]*>/g, '')}</div>`;
  const view = createChartView();
  view.chartSelection([{ time: 0, c: 200 } as Bar], '1m', 0);
  const scale = { lower: 0, span: 400, tickSize: 1, readOnly: false };
  view.place(canvas(), { left: 0, right: 550, top: 0, bottom: 400, candleWidth: 500, ...scale });
  const nothing = () => undefined;
  orders = createChartOrders({
    closing: createOneClose(() => 1),
    view,
    replaying: () => isReplay,
    requestChart: nothing,
    hideConfirmationBar: nothing,
    ladderPreview: nothing,
  });
  orders.venues.add(venue);
  createChartTools(canvas(), view, nothing)(20, orders.tool);
  levels = [line('limit', 150)];
  pass();
});

test('a line keeps its distance from the pointer, and a slip of two pixels moves nothing', async () => {
  await dragCanvas(150, 148);
  expect(drop).not.toHaveBeenCalled();
  await dragCanvas(155, 105);
  expect(drop).toHaveBeenCalledExactlyOnceWith(100, true);
});

test('the cursor tells that a line can be moved', async () => {
  await userEvent.hover(canvas(), at(150));
  expect(getComputedStyle(canvas()).cursor).toBe('ns-resize');
  await userEvent.hover(canvas(), at(300));
  expect(getComputedStyle(canvas()).cursor).toBe('auto');
});

test('an order that fills under the pointer is not dropped', async () => {
  const fill = () => {
    levels = [];
    pass();
  };
  canvas().addEventListener('pointerdown', fill);
  await dragCanvas(150, 100);
  expect(drop).not.toHaveBeenCalled();
});

test('an armed placement shows its level under the pointer, and needs only a click', async () => {
  orders.state.arm({ for: 'ibkr', tag: 'SL1' });
  await userEvent.hover(canvas(), at(255));
  pass();
  expect(marked()).toContain(255);
  await userEvent.click(canvas(), at(260));
  expect(drop).toHaveBeenCalledExactlyOnceWith(260, false);
});

test('of several orders on one line only the picked one is cancelled or moved', async () => {
  const action = (id: string) => ({ text: id, title: `Annuler ${id}`, enabled: true, run: () => cancel(id) });
  const choices = ['#1', '#2'].map(id => ({
    id,
    text: id,
    cancel: action(id),
    drag: line('stops', 150).drag,
  }));
  const members = { label: 'Stops', placeholder: '2 ordres', choices };
  levels = [line('stops', 150, { drag: undefined, cancel: action('…'), members })];
  pass();
  const grip = row().querySelector<HTMLElement>('.order-line-grip')!;
  expect(grip.hidden).toBe(true);
  await page.getByLabelText('Stops').selectOptions('#2');
  pass();
  await button('Annuler #2').click();
  expect(cancel).toHaveBeenCalledExactlyOnceWith('#2');
  await userEvent.dragAndDrop(grip, canvas(), { targetPosition: at(100).position });
  expect(Math.abs(drop.mock.calls[0][0] - 100)).toBeLessThanOrEqual(1);

  for (const listed of [choices.slice(0, 1), choices]) {
    levels = [{ ...levels[0], members: { ...members, choices: listed } }];
    pass();
  }
  expect(row().querySelector('select')!.value).toBe('');
});

test('the click of a finger that lets go of a grip presses nothing that has just come under it', async () => {
  const pressed = vi.fn();
  const late = Object.assign(document.createElement('button'), { onclick: pressed });
  late.style.cssText = 'position: fixed; z-index: 9; inset: 0';
  drop.mockImplementationOnce(() => document.body.append(late));
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...ys: number[]) =>
    cdp().send('Input.dispatchTouchEvent', {
      type,
      touchPoints: ys.map(y => ({ x: frame.x + x * scale, y: frame.y + y * scale })),
    });
  const { left, top } = row().querySelector('.order-line-grip')!.getBoundingClientRect();
  const x = left + 5;
  await touch('touchStart', top + 5);
  await touch('touchMove', top + 11);
  await touch('touchEnd');
  await expect.poll(() => drop.mock.calls.length).toBe(1);
  await new Promise(done => setTimeout(done, 400));
  expect(pressed).not.toHaveBeenCalled();
  await userEvent.click(late);
  expect(pressed).toHaveBeenCalledOnce();
});

/** The entries of the open menu that a pointer can't reach, each scrolled to in its own pane. */
function unreachable(): string[] {
  const entries = [...$('replay-context-menu')!.querySelectorAll<HTMLElement>('button, input')];
  return entries
    .filter(entry => entry.checkVisibility())
    .filter(entry => {
      const pane = entry.closest<HTMLElement>('#replay-context-menu > div')!;
      pane.scrollTop += entry.getBoundingClientRect().bottom + 3 - pane.getBoundingClientRect().bottom;
      const { left, top, bottom } = entry.getBoundingClientRect();
      return [top + 2, bottom - 2].some(y => !entry.contains(document.elementFromPoint(left + 5, y)));
    })
    .map(({ id, textContent }) => id || textContent);
}

test.each([
  ['the row below lies over the plot’s end', 378, '--cursor-row: 22px'],
  ['a bar lies over the page’s edge', 250, 'scroll-margin-bottom: 350px'],
])('every entry of the menu can be clicked where %s', async (_case, from, told) => {
  const bar = `<div style="position: fixed; z-index: 9; inset: ${from}px 0 0; background: #000"></div>`;
  document.body.insertAdjacentHTML('beforeend', bar);
  $('replay-context-menu')!.style.cssText = told;
  await userEvent.click(canvas(), { ...at(170), button: 'right' });
  await button('Limit Buy @ 170,00').click();
  expect(unreachable()).toEqual([]);
});

test('the menu sends the typed price, never an empty one, and offers the venue’s own entries', async () => {
  await userEvent.click(canvas(), { ...at(120), button: 'right' });
  await button('Limit Buy @ 120,00').click();
  await userEvent.clear($('replay-context-order-price')!);
  await button('Limit Buy 3').click();
  expect($('replay-context-status')!.textContent).toBe('Saisis un prix valide.');
  await userEvent.keyboard('118');
  await button('Limit Buy 3').click();
  expect(route.mock.calls.map(([order]) => order)).toEqual([
    { side: 'buy', type: 'limit', limit: 118, quantity: 3 },
  ]);

  await userEvent.click(canvas(), { ...at(250), button: 'right' });
  await button('Placer SL @ 250,00').click();
  expect(protect).toHaveBeenCalledOnce();
});

/** What the position's line says. */
const positionLine = () =>
  [...$('replay-position-line')!.querySelectorAll(':not([hidden])')].map(node => node.textContent);

test('a position says of when an old price is, and stays named where the chart doesn’t show it', () => {
  const held: ChartPosition = { source: 'zirivez', quantity: 1, average: 210, canClose: true };
  const last = { price: 200, time: Date.parse('2026-03-06T14:41:07Z') };
  const market = { feedReady: true, last, contract: { name: 'MNQH6' } };
  const draw = (feedReady: boolean, shown?: ChartPosition, elsewhere = false) => {
    [position, holdsElsewhere] = [shown, elsewhere];
    orders.render({ last, market: { ...market, feedReady } } as ChartMoment);
    return positionLine();
  };
  expect(draw(true, held)).not.toContain('cours de 09:41:07');
  expect(draw(false, held)).toContain('cours de 09:41:07');
  isReplay = true;
  expect(draw(true)).toEqual(['Réel : Long 1 MNQH6 · position laissée ouverte']);
  isReplay = false;
  expect(draw(true, undefined, true)).toEqual(['Position sur un autre contrat']);
  expect(draw(true)).toEqual([]);
  expect($('replay-position-line')!.hidden).toBe(true);
});

test('an IBKR position without its own price shows no result', () => {
  expect(positionLine()).toEqual(['IBKR · Short 2', '210,00', 'Cours IBKR en attente', '×']);
  expect($<HTMLButtonElement>('replay-position-close')!.disabled).toBe(true);
});
