/*
 * Runs the whole ladder in a real browser page with its markup and styles, since heights,
 * scrolling and pointer events decide most results. Each test changes the shared `market` or
 * `account`, redraws, and reads the rows, the mocks or the status texts. The ladder reads both
 * variables through functions, so assigning a new object is enough to stand for another market or
 * account. The fixture's last price is 100 with ticks of 0.25, so the usual block of 201 rows runs
 * from 125 down to 75.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../pages/variables.css';
import './dom.css';
import type { MarketState, ReplayMarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { setupDom } from '.';
import markup from './dom.html?raw';
import { ladderMarket, now, ownOrder } from './market.fixture';
import tickets from './tickets/dom.html?raw';
import type { LadderContext, ReplayLadder } from './types';

let market: MarketState;
let account: LadderContext | undefined;
let ladder: ReturnType<typeof setupDom>;
const [place, cancel, save] = [vi.fn(), vi.fn(), vi.fn()];

const row = (price: number) => $('dom-rows')!.querySelector<HTMLElement>(`[data-price="${price}"]`)!;
const buy = (price: number) => row(price).querySelector<HTMLButtonElement>('[data-dom-limit="buy"]')!;
const box = () => document.querySelector('.dom-scroll')!;
/** The price of the ladder's first row, which is on the page only when scrolled to. */
function topPrice(): number {
  // Rows above the first one on the page are represented only by their height. If that first row
  // is 115 and stands 40 row heights down, the ladder begins at 115 + 0.25 × 40 = 125.
  const first = $('dom-rows')!.querySelector('tr')!;
  return (
    Number(first.dataset.price) + (0.25 * (first.offsetTop - $('dom-rows')!.offsetTop)) / first.offsetHeight
  );
}
/**
 * `more` is spread last, so a test can turn the mouse into a touch.
 */
const pointer = (target: Element, type: string, more?: PointerEventInit) =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'mouse', ...more }));
/**
 * Keeps side, type and price, and leaves out the event passed as fourth argument.
 */
const placed = () => place.mock.calls.map(call => call.slice(0, 3).join(' '));
function trade(price: number): void {
  market.last = { price, time: now };
  ladder.draw();
}

beforeEach(async () => {
  // Restoring puts back spied functions such as `window.open`; clearing empties the calls recorded
  // by the shared mocks.
  vi.restoreAllMocks();
  vi.clearAllMocks();
  await page.viewport(1400, 900);
  // The content of a template element is not part of the document, so the tags are removed to let
  // the lookups find what they enclose.
  const all = markup.replace('<!-- region ladder-tickets -->', tickets).replaceAll(/<\/?template[^>]*>/g, '');
  // The fixed height of the dock gives the box a known size, and the style for `hidden` wins over
  // any display set by the other styles.
  document.body.innerHTML = `<style>[hidden] { display: none !important } #replay-dom-dock { height: 600px }</style>
    <div id="chart-viewport" style="display: flex"><div class="chart-plot" style="flex: 1"></div>
    <div style="width: var(--chart-dom-width, 380px)">${all}</div></div><input id="replay-order-quantity" value="2">`;
  market = ladderMarket();
  account = {
    key: 'A',
    canPlace: true,
    orders: [ownOrder(99)],
    position: { average: 100, quantity: 2 },
    place,
    cancel,
  };
  ladder = setupDom({ getMarket: () => market, settings: { add() {}, save }, embedded: false, resize() {} });
  ladder.addRoute({ rank: 30, context: () => account, drawTicket() {} });
  // Opened by its button, as a trader would do; with an active account the ladder goes to the
  // dock.
  $('open-dom')!.click();
});

test('a click places a limit, a right click a stop, a long press nothing; the cross cancels', () => {
  buy(99.5).click();
  pointer(buy(101), 'contextmenu', { button: 2 });
  // A long press on a touch screen arrives as a context menu event with pointer type touch, and
  // must not become a stop.
  pointer(buy(102), 'contextmenu', { pointerType: 'touch' });
  expect(placed()).toEqual(['buy limit 99.5', 'buy stop-market 101']);
  row(99).querySelector<HTMLElement>('[data-dom-cancel]')!.click();
  expect(cancel.mock.calls[0][0].id).toBe(7);
  // Two contracts bought at 100 gain 2 points at 102; at 20 dollars a point that is 2 × 2 × 20 =
  // 80.
  expect(row(102).querySelector('.positive')!.textContent).toMatch(/^\+80,00/);
});

test('the crosses of a price keep their places when the broker lists its orders anew', () => {
  const crosses = () => [...row(99).querySelectorAll<HTMLElement>('[data-order]')].map(x => x.dataset.order);
  const list = (...ids: number[]) => {
    account!.orders = ids.map(id => ownOrder(99, { id }));
    ladder.draw();
  };
  list(7, 8);
  // The second list is reversed and has a new order, yet 7 and 8 keep their places and 9 comes
  // after them.
  list(9, 8, 7);
  expect(crosses()).toEqual(['7', '8', '9']);
});

test.each<[string, () => void]>([
  ['another account', () => void (account = { ...account!, key: 'B' })],
  ['another market', () => void (market = ladderMarket('ES'))],
  ['an account that can no longer send', () => void (account = { ...account!, canPlace: false })],
])('a press that ends on %s places nothing, whatever was redrawn meanwhile', (_, change) => {
  const button = buy(99.5);
  pointer(button, 'pointerdown');
  change();
  // This redraw falls within the press, so the rows and the drawn account stay as they were; the
  // click is then checked against the changed state and refused.
  ladder.draw();
  pointer(button, 'pointerup');
  button.click();
  expect(placed()).toEqual([]);
});

test('the rows follow the market at the same height, but not under a pointer that aims', () => {
  const height = (price: number) => row(price).getBoundingClientRect().top;
  const middle = height(100);
  // Orders at 500 and 600 add two rows above the block. The scroll has to make up for them, so
  // that 101 stands where 100 stood.
  account!.orders = [ownOrder(500), ownOrder(600, { id: 8 })];
  trade(101);
  expect(height(101)).toBe(middle);

  pointer(buy(101), 'pointermove');
  // Dropping the orders would remove the two far rows and the margin moves the dock by 30 pixels;
  // the row aimed at must keep its height on the screen all the same. Row 102 is marked as last
  // without moving to the middle.
  account!.orders = [];
  $('replay-dom-dock')!.style.marginTop = '30px';
  trade(102);
  expect([height(101), row(102).ariaCurrent]).toEqual([middle, 'true']);
  // Leaving the rows ends the aiming, and the next draw brings the last price back to the middle.
  pointer($('dom-rows')!, 'pointerleave');
  expect(height(102)).toBe(middle);
});

test('the rows go on with a last price that leaves the box, and once the pointer has come to rest', async () => {
  const height = (price: number) => row(price).getBoundingClientRect().top;
  const middle = height(100);
  pointer(buy(101), 'pointermove');
  // 120 is 80 rows above 100 and outside the box, so the rows move although the pointer aims.
  trade(120);
  expect(height(120)).toBe(middle);
  pointer(buy(120), 'pointermove');
  // 121 is only four rows away and in view, so the rows are held at first; the poll waits until a
  // resting pointer no longer counts as aiming.
  trade(121);
  expect(height(120)).toBe(middle);
  await expect.poll(() => height(121)).toBe(middle);
});

test('scrolling freezes the prices; the last price and the rights go on, and another account resumes', async () => {
  box().scrollTop += 100;
  // The browser sends the scroll event later, so the freeze has to be awaited.
  await expect.poll(() => $('dom-freeze')!.textContent).toBe('Reprendre le carnet');
  account = { ...account!, canPlace: false, orders: [] };
  trade(101);
  // The top stays at 125 after a trade at 101, because the block is frozen, while the mark of the
  // last price and the refused right come through.
  expect([topPrice(), row(101).ariaCurrent, buy(99).disabled]).toEqual([125, 'true', true]);
  expect(row(99).querySelector<HTMLButtonElement>('[data-dom-cancel]')!.disabled).toBe(true);
  account = { ...account, key: 'B' };
  ladder.draw();
  // The new account resumes the ladder around 101, so its top is 101 + 25 = 126.
  expect(topPrice()).toBe(126);
});

test.each<[string, () => void]>([
  ['who takes the ladder up again', () => $('dom-freeze')!.click()],
  ['another account', () => void (account = { ...account!, key: 'B' })],
])('%s sees the last price, however far the rows were scrolled', async (_, goOn) => {
  const height = (price: number) => row(price).getBoundingClientRect().top;
  const middle = height(100);
  // The button moves the centre from 100 to 150, so the block runs from 175 to 125 and does not
  // contain the last price. Going on must drop that choice as well as the freeze.
  $('dom-up')!.click();
  box().scrollTop = 0;
  await expect.poll(() => $('dom-freeze')!.textContent).toBe('Reprendre le carnet');
  goOn();
  trade(101);
  expect(height(101)).toBe(middle);
});

test('only the trader’s hand freezes the ladder, not a table that loses its rows', async () => {
  // Two frames give the browser time to deliver scroll and resize events caused by the layout.
  const frames = () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
  await frames();
  // Without a last price or quotes the table has no rows. The browser then cuts back the scroll
  // position, and that scroll must not count as the trader's.
  market = { ...ladderMarket('ES'), last: undefined };
  ladder.draw();
  await frames();
  trade(100);
  expect([$('dom-freeze')!.textContent, row(100).ariaCurrent]).toEqual(['Figer le carnet', 'true']);
});

test('of 1,001 rows only those near the box are on the page; scrolled to, a row has its price and today’s rights', async () => {
  const count = $<HTMLSelectElement>('dom-price-count')!;
  count.value = '1001';
  count.dispatchEvent(new Event('change', { bubbles: true }));
  expect($('dom-rows')!.children.length).toBeLessThan(50);
  const { left, top, height } = box().getBoundingClientRect();
  // Looks up what is painted at the middle of the box, so an empty gap where a row is due would
  // fail.
  const inMiddle = () => document.elementFromPoint(left + 12, top + height / 2) as HTMLButtonElement;
  const scrollBy = async (rows: number, price: number) => {
    box().scrollTop += $('dom-rows')!.querySelector('tr')!.offsetHeight * rows;
    await expect.poll(() => inMiddle().closest('tr')?.dataset.price).toBe(String(price));
  };
  // 200 rows down at 0.25 each is 50 points, from 100 to 50.
  await scrollBy(200, 50);
  inMiddle().click();
  expect(placed()).toEqual(['buy limit 50']);

  account = { ...account!, canPlace: false };
  trade(200);
  // The scrolling has frozen the ladder, so the trade at 200 does not move it; 600 rows up are 150
  // points, from 50 to 200. The row is put on the page only now and must carry the refused right.
  await scrollBy(-600, 200);
  expect([inMiddle().disabled, row(200).ariaCurrent]).toEqual([true, 'true']);
});

test('a lock holds until another contract is shown, and a wrong filter leaves the old one', () => {
  $('dom-up')!.click();
  expect(topPrice()).toBe(175);
  // 90.1 is 360.4 ticks, which rounds to 360, so the lock stands at 90,00.
  $<HTMLInputElement>('dom-jump-price')!.value = '90,1';
  $('dom-lock-price')!.click();
  market = ladderMarket();
  trade(104);
  // The new market object has the same contract, so the lock holds: the top is 90 + 25 = 115,
  // although the last price is 104.
  expect([topPrice(), $('dom-jump-status')!.textContent]).toEqual([115, 'Verrouillé à 90,00']);
  market = ladderMarket('ES');
  ladder.draw();
  expect([topPrice(), $<HTMLInputElement>('dom-jump-price')!.value]).toEqual([125, '']);

  // The maximum of 100 is accepted first. The minimum of 101 then contradicts it, so the top stays
  // at 100 and the status gives the reason.
  for (const [id, value] of [
    ['dom-max-price', '100'],
    ['dom-min-price', '101'],
  ]) {
    $<HTMLInputElement>(id)!.value = value;
    $<HTMLFormElement>('dom-price-range')!.requestSubmit();
  }
  expect([topPrice(), $('dom-price-range-status')!.textContent]).toEqual([
    100,
    expect.stringMatching(/^Le prix minimum/),
  ]);
});

test('a replay takes the ladder over, with the quantity of its order panel', () => {
  const replay: ReplayLadder = {
    account: () => ({
      quantity: -1,
      average: 101,
      openNet: 20,
      daily: 20,
      usd: true,
      bracketEnabled: false,
      orders: [],
    }),
    place: vi.fn(() => 'Ordre en attente de confirmation.'),
    action: () => '',
    bracket: () => '',
    cancel() {},
    onWindowChange() {},
  };
  ladder.addReplay(replay);
  market = { ...market, feedProvider: undefined, replayTime: now } as unknown as ReplayMarketState;
  ladder.draw();
  buy(100).click();
  // The 2 comes from the order panel's field in the page; the broker's `place` receives nothing.
  expect(replay.place).toHaveBeenCalledWith('buy', 'limit', 2, 100, undefined);
  expect([placed(), $('dom-replay-position')!.textContent, $('dom-replay-message')!.textContent]).toEqual([
    [],
    'Short 1 @ 101,00',
    'Ordre en attente de confirmation.',
  ]);
  // The third preset writes 3 into that same field, and the button's text follows.
  $('dom-size-presets')!.querySelectorAll('button')[2].click();
  expect([$<HTMLInputElement>('replay-order-quantity')!.value, $('dom-buy-market')!.textContent]).toEqual([
    '3',
    'Acheter 3 Market',
  ]);
});

test('the tape lists the newest trades from a size on, and holds them while paused', () => {
  const add = (volume: number) => {
    if (market.replayTime === undefined) market.timeSales.add(now, { price: 100, volume, type: 1 });
    ladder.draw();
  };
  const sizes = () =>
    [...$('time-sales-rows')!.querySelectorAll('tr')].map(line => line.cells[2].textContent);
  // Sizes from 2.3 on are listed, so 3 and 5 appear and 2 does not.
  $<HTMLInputElement>('time-sales-min-quantity')!.value = '2.3';
  $('open-time-sales')!.click();
  for (const volume of [3, 2, 5]) add(volume);
  $('time-sales-pause')!.click();
  // The market still records the trade of 9 while the tape is paused, which is why it appears on
  // resuming.
  add(9);
  expect([sizes(), $('time-sales-status')!.textContent]).toEqual([['5', '3'], 'NQH6 · Affichage figé']);
  $('time-sales-pause')!.click();
  expect(sizes()).toEqual(['9', '5', '3']);
});

test('closed it keeps no rows; without an account it is a dialog, which a full screen turns into the dock', () => {
  $('hide-replay-dom')!.click();
  ladder.draw();
  expect($('dom-rows')!.children).toHaveLength(0);
  // With no account and a feed other than ibkr, nothing prefers the dock, so the ladder opens as a
  // dialog.
  account = undefined;
  $('open-dom')!.click();
  expect($('dom-content')!.closest('dialog')?.open).toBe(true);
  ladder.placement.mountOrderBook(document.body);
  expect([
    $<HTMLDialogElement>('dom-dialog')!.open,
    $('replay-dom-dock')!.contains($('dom-content')),
  ]).toEqual([false, true]);
});

test('a refused window leaves the ladder where it was and says so', async () => {
  vi.stubGlobal('documentPictureInPicture', undefined);
  // A browser that blocks a new window returns null from `open`.
  vi.spyOn(window, 'open').mockReturnValue(null);
  $('detach-docked-dom')!.click();
  await expect.poll(() => $('dom-window-status')!.checkVisibility()).toBe(true);
  expect($('replay-dom-dock')!.hidden).toBe(false);
});

test('the divider’s keys set the width within its bounds', async () => {
  $('chart-dom-resize')!.focus();
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}{End}{Home}{ArrowRight}');
  // Shift with the left arrow widens the ladder to 444, End goes to the upper bound of 640 and
  // Home to the lower one of 280. The last key cannot go below 280 but still saves.
  expect(save.mock.calls.map(([{ chartDomWidth }]) => chartDomWidth)).toEqual([444, 640, 280, 280]);
});
