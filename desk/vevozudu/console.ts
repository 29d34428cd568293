/*
 * Serves a page about the broker's book and carries out the commands that are posted to its /state
 * path. Commands call the broker or its book directly, past the REST routes, so they leave no
 * trace in the log of requests. Whether a command worked or failed, the answer is the state read
 * afresh, with the error beside it. Paths other than /state get the page itself.
 */
import { readFile } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import type { Service } from '../stand-ins';
import type { ServiceWorld } from '../world';
import type { Broker } from './broker';

const commands: Record<string, (broker: Broker, account: number, value: number) => unknown> = {
  hold: broker => broker.hold(),
  release: broker => broker.release(),
  moveBy: (broker, _, points) => broker.moveBy(points),
  lose: (broker, account, dollars) => broker.lose(account, dollars),
  buy: (broker, account) => broker.place(account),
  sell: (broker, account) => broker.place(account, { side: 'sell' }),
  flatten({ book }, id) {
    const account = String(id);
    // Orders go before positions, so that none is left working to open a new position once the
    // account is flat.
    for (const order of book.openOrders(account)) book.cancel(account, order.id);
    for (const { symbol } of book.positions(account)) book.close(account, symbol);
  },
  rights: (broker, id) => broker.setAccount(id, { canTrade: !broker.account(id).canTrade }),
  brackets(broker, id) {
    const on = broker.book.account(String(id)).positionBrackets;
    // Switching off passes the key with undefined, because setAccount leaves the brackets alone
    // when the key is absent.
    broker.setAccount(id, { positionBrackets: on ? undefined : { takeProfit: 160, stopLoss: 80 } });
  },
};

function stateOf({ book, accounts, sent, price, held }: Broker) {
  return {
    price: price(),
    held: held(),
    accounts: accounts.map(account => {
      // The book knows accounts by text, the service by number. The service's account is spread
      // last, so its numeric id is the one shown.
      const id = String(account.id);
      const [positions, orders] = [book.positions(id), book.openOrders(id)];
      return {
        ...book.account(id),
        ...account,
        positions,
        orders,
        open: book.openPnl(id),
        day: book.dayResult(id),
      };
    }),
    sent: sent.slice(-40),
  };
}

/** The page that shows the broker's own book, and lets a person move the price or trade from elsewhere. */
export function createBrokerConsole({ broker }: ServiceWorld): Service {
  return async (request, response, path) => {
    if (path !== '/state') {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
      response.end(await readFile(new URL('console.html', import.meta.url)));
      return;
    }
    let error: string | undefined;
    if (request.method === 'POST')
      try {
        const { command, account, value = 0 } = JSON.parse(await text(request));
        // Asking for own keys keeps inherited names such as toString from counting as commands. A
        // number sent as text is refused too, as Number.isFinite doesn't convert.
        if (!Object.hasOwn(commands, command) || !Number.isFinite(value)) throw new Error('Unknown command.');
        commands[command](broker, account, value);
      } catch (failure) {
        error = (failure as Error).message;
      }
    response.writeHead(error ? 400 : 200, {
      'Content-Type': 'application/json',
      'Cache-Control': 'no-store',
    });
    response.end(JSON.stringify({ ...stateOf(broker), error }));
  };
}
