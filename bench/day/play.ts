import { join } from 'node:path';
import { setTimeout as rest } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Desk } from '../../desk/server';
import { glimpse } from '../../roads/dialogs';
import { hour, minute } from '../../src/market-time/time/clock';
import { compareCandles } from './candles';
import { type Memory, readMemory, saveHeap } from './memory';
import { screenDifferences } from './screen';
import { ibkrSeat, type Seat, vevozuduSeat } from './seat';
import { choose, dismissAll, moveElsewhere, order, protectElsewhere, switchOn } from './trader';
import { dealTroubles } from './troubles';
import { storedCharacters } from './web-storage';

/** A day to play. */
export interface Day {
  desk: Desk;
  page: Page;
  phone: boolean;
  seed: number;
  hours: number;
  /** While the clock hurries, the page gets a turn every so many ms of the played time. */
  turn: number;
  /** A folder for a picture of each failed check, and for the heap at the middle and at the end. */
  traces?: string;
  fail(message: string): void;
}

/** What was measured at the end of an hour. */
export interface HourFigures extends Memory {
  candles?: number;
  localStorage?: number;
  sessionStorage?: number;
}

/** The desk's hubs tell a minute of missed trades at most. */
const stride = 50_000;
/** The hours of the day, from 0, that are traded at IBKR on the desktop. */
const ibkrHours = [5, 6, 17, 18];
const units = ['1m', '5m', '30s', '15m'];

/** The page leaps first: for a moment the market is late for it, as over a slow line, and never ahead. */
async function leap({ page }: Day, ms: number): Promise<void> {
  await page.evaluate(ms => {
    leaps.ahead += ms;
  }, ms);
  leaps.ahead += ms;
  leaps.ring();
  // The hubs tell the trades every 20 ms.
  await rest(25);
}

const giveTurn = ({ page }: Day) => page.evaluate(() => takeTurn());

async function runTo(day: Day, time: number): Promise<void> {
  const left = () => time - day.desk.clock.now();
  while (left() > 0) {
    for (let count = 0; count < day.turn / stride && left() > 0; count++)
      await leap(day, Math.min(stride, left()));
    await giveTurn(day);
  }
}

/** Lets about a minute pass gently, until nothing is wrong any more. What still is then has failed. */
async function settle(day: Day, what: string, look: () => Promise<string[]>): Promise<void> {
  let wrong = await look();
  for (let tries = 0; wrong.length && tries < 30; tries++) {
    await leap(day, tries < 5 ? 300 : 2500);
    await giveTurn(day);
    wrong = await look();
  }
  for (const message of wrong) day.fail(`${what}: ${message}`);
  if (wrong.length && day.traces)
    await day.page.screenshot({ path: join(day.traces, `${day.desk.clock.now()}.png`) });
}

/** Closes what the last hour left and enters again, from the page; the world is sound meanwhile. */
async function trade(day: Day, seat: Seat, side: 'buy' | 'sell' | undefined): Promise<void> {
  const { book, account, symbol, ids } = seat;
  const held = () => book.position(account, symbol)?.quantity ?? 0;
  async function send(id: string, isDone: () => boolean): Promise<void> {
    let pressed = false;
    await settle(day, `#${id}`, async () => {
      if (isDone()) return [];
      pressed ||= await order(day.page, `#${id}`);
      return isDone() ? [] : [pressed ? 'the broker’s book did not follow' : 'it stays off'];
    });
    await settle(day, `after #${id}`, () => screenDifferences(day.page, seat));
  }
  if (seat.foreignOrders) {
    for (const { id } of book.openOrders(account)) book.cancel(account, id);
    await settle(day, 'cancels', () => screenDifferences(day.page, seat));
  }
  await switchOn(day.page, `#${ids.direct}`);
  await send(ids.flatten, () => !held() && !book.openOrders(account).length);
  if (side) await send(ids[side], () => held() === (side === 'buy' ? 1 : -1));
}

async function switchEverythingOn({ page, phone }: Day): Promise<void> {
  await page.locator('#market:not([inert], [hidden])').waitFor({ state: 'attached' });
  await page.locator('#status', { hasText: /^Flux connecté$/ }).waitFor({ state: 'attached' });
  await glimpse(page, 'open-trade-ideas');
  await glimpse(page, 'chart-strategy-edit');
  for (const id of ['chart-mini-futures', 'chart-mini-nasdaq', 'trade-idea-watch'])
    await switchOn(page, `#${id}`);
  await switchOn(page, '#bias-auto-settings [name=enabled]');
  await page.locator('.chart-mini-card').first().waitFor({ state: 'attached' });
  if (!phone) await switchOn(page, '#market-tab-news');
}

/** On the phone a setting is changed every hour, and must then be in the web storage. */
async function chooseUnit(day: Day, unit: string): Promise<void> {
  await choose(day.page, 'chart-frame', unit);
  if (!day.phone) return;
  await settle(day, 'settings', async () => {
    const isSaved = await day.page.evaluate(
      unit =>
        Object.entries<string>(localStorage).some(
          ([key, value]) => /chartFrame/i.test(key + value) && value.includes(`"${unit}"`),
        ),
      unit,
    );
    return isSaved ? [] : [`the unit ${unit} was not saved`];
  });
}

/** Plays the hours. Each has its trades, two troubles, some quiet minutes and then its checks. */
export async function* play(day: Day): AsyncGenerator<HourFigures & { troubles: string }> {
  const { desk, page, phone, traces } = day;
  const tools = await page.context().newCDPSession(page);
  const nextTrouble = dealTroubles(day.seed);
  await switchEverythingOn(day);
  await giveTurn(day);
  let seat: Seat | undefined;

  for (let count = 0; count < day.hours; count++) {
    const at = (minutes: number) => desk.clock.played.at + count * hour + minutes * minute;
    const next = !phone && ibkrHours.includes(count) ? ibkrSeat(desk) : vevozuduSeat(desk, phone);
    if (seat?.key !== next.key) {
      if (seat) await trade(day, seat, undefined);
      await settle(day, 'accounts', async () =>
        (await choose(page, 'zirivez-chart-account', next.key)) ? [] : [`${next.key} is not offered`],
      );
      await giveTurn(day);
      await settle(day, 'new account', () => screenDifferences(page, next));
    }
    seat = next;
    await chooseUnit(day, units[count % units.length]);
    await trade(day, seat, count % 3 === 2 ? 'sell' : 'buy');
    protectElsewhere(seat, count < 14 ? 30 : 70);

    const troubles: string[] = [];
    for (const start of [10, 30]) {
      await runTo(day, at(start));
      const [name, change] = nextTrouble();
      troubles.push(name);
      desk.faults.set(change);
      await runTo(day, at(start + 2.5));
      // Whatever becomes of these, the screen has to end up with the book.
      await order(page, `#${seat.ids[start === 10 ? 'buy' : 'sell']}`);
      await giveTurn(day);
      moveElsewhere(seat);
      await runTo(day, at(start + 5));
      if (!seat.book.openOrders(seat.account).length) protectElsewhere(seat, 20);
      await runTo(day, at(start + 10));
      desk.faults.clear();
    }
    await runTo(day, at(57.5));

    await settle(day, 'screen', () => screenDifferences(page, next));
    let candles: number | undefined;
    if (!phone)
      await settle(day, 'candles', async () => {
        const { differences, compared } = await compareCandles(page, desk);
        candles = compared;
        return differences;
      });
    await dismissAll(page);
    const memory = await readMemory(tools);
    if (traces && [day.hours >> 1, day.hours - 1].includes(count))
      await saveHeap(tools, join(traces, `hour-${count + 1}.heapsnapshot`));
    const stored = phone && {
      localStorage: await storedCharacters(page, 'localStorage'),
      sessionStorage: await storedCharacters(page, 'sessionStorage'),
    };
    yield { ...memory, ...(stored || { candles }), troubles: troubles.join(', ') };
  }
  await runTo(day, desk.clock.played.at + day.hours * hour + minute);
}
