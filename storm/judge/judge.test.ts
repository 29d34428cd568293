/*
 * Plays short scripts on a fake page that places orders in the book but refuses its closes and
 * never warns, then compares the rules that the judge reports with those expected. Each case pairs
 * rule names with script lines; the first is a control in which nothing may be reported.
 */
import { expect, test } from 'vitest';
import { playOn } from '../play';
import type { StormWindow } from '../types';
import { openVevozudu } from '../vevozudu/stage';

/** A page that trades but neither closes nor tells anything. */
const carelessly = playOn(at => {
  const stage = openVevozudu(at);
  const { book, account, symbol, time } = stage;
  // All deeds share this tag, and the one arrival below carries it with `exits: false`, so
  // `isExit` takes none of these orders for an exit.
  const order = { account, symbol, size: 1, tag: 'asked for' } as const;
  const stopLoss = { ticks: -40 };
  const deeds: Record<string, () => unknown> = {
    buy: () => book.place({ ...order, side: 'buy', kind: 'market', stopLoss }),
    drop: () => book.openOrders(account).map(({ id }) => book.cancel(account, id)),
    rest: () => book.place({ ...order, side: 'sell', kind: 'limit', limit: 20_005 }),
    end: () => book.place({ ...order, side: 'sell', kind: 'market' }),
  };
  return {
    ...stage,
    arrivals: [{ time: 0, what: '', exits: false, tag: order.tag, account }],
    openWindow: (owner, name): StormWindow => ({
      owner,
      name,
      openedAt: time.now(),
      alarms: [],
      messages: [],
      warnings: () => [],
      account: () => account,
      localStop: () => undefined,
      sees: () => true,
      price: () => 20_000,
      shown: () => 1,
      // A close gets its answer but places nothing, so the position stays open; a name without a
      // deed does nothing.
      click: (name, _words, follow) =>
        name === 'close' ? follow('exit', async () => ({ outcome: 'refused', text: '' })) : deeds[name]?.(),
      async setRisk() {},
    }),
  };
});

test.each([
  [[], ['0 A buy']],
  [
    ['exit', 'stuck'],
    ['0 A buy', '4000 A close', '4000 A close'],
  ],
  [['stop'], ['0 A buy', '4000 A drop']],
  [['opened'], ['0 A buy', '0 A rest', '1000 A end', '0 price 6', '4000 price 0']],
  [['limit'], ['0 daily 60', '0 A buy', '1000 A drop', '0 price -50', '9000 price 0']],
  [['cap'], ['0 contracts 1', '0 A buy', '0 A buy']],
])('the judge finds %j', async (rules, lines) => {
  const { breaches } = await carelessly(lines);
  // Further breaches are allowed here, and an empty list would match anything, hence the stricter
  // check below.
  expect(breaches.map(text => text.slice(0, text.indexOf(':')))).toEqual(expect.arrayContaining(rules));
  if (!rules.length) expect(breaches).toEqual([]);
});
