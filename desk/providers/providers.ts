/*
 * Answers key tests for several data providers and draws company logos, all over one request
 * handler. A logo path is served at once. Any other path is looked up in a table whose entry says
 * how to read the key from the request and what to reply to a good one. The fault hook runs after
 * that lookup and before the key is read, so an unknown path gets its 404 without reaching it.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';

type Answer = { status?: number; body: unknown; type?: string };

const apple = { symbol: 'AAPL', name: 'Apple Inc', isin: 'US0378331005' };
const refused: Answer = { status: 401, body: { error: 'Invalid API key.' } };
const colours = ['#2f6f9f', '#7a5aa6', '#3a8a68', '#a06a35', '#a04a5a', '#4a6a8a'];

/** Keys shorter than this are wrong ones: everything else is the trader's. */
const shortestKey = 8;

/**
 * The character codes of the symbol are summed to pick a colour, so a symbol keeps its colour on
 * every call. AAPL gives 65 + 65 + 80 + 76 = 286, and 286 % 6 = 4 takes the fifth colour, with the
 * letters AA. A symbol with anything but capitals, such as BRK.B, gets a tile without letters,
 * which also keeps markup signs out of the SVG.
 */
function logo(path: string): Answer {
  const symbol = decodeURIComponent(path.split('/').at(-1)!).replace(/\.png$/, '');
  const colour = colours[[...symbol].reduce((sum, sign) => sum + sign.charCodeAt(0), 0) % colours.length];
  const letters = /^[A-Z]+$/.test(symbol) ? symbol.slice(0, 2) : '';
  return {
    type: 'image/svg+xml',
    body: `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><rect width="32" height="32" rx="7" fill="${colour}"/><text x="16" y="21" font-family="sans-serif" font-size="14" font-weight="700" fill="#fff" text-anchor="middle">${letters}</text></svg>`,
  };
}

/** Each provider's answer to the question of its connection test, and where that question carries the key. */
const tests: Record<string, { key(url: URL, request: IncomingMessage): string; body: unknown }> = {
  '/finnhub/api/v1/stock/profile2': {
    key: ({ searchParams }) => searchParams.get('token') ?? '',
    body: { ticker: apple.symbol, name: apple.name, exchange: 'NASDAQ NMS - GLOBAL MARKET', currency: 'USD' },
  },
  '/fmp/stable/profile': {
    key: (_, { headers }) => String(headers.apikey ?? ''),
    body: [{ symbol: apple.symbol, companyName: apple.name, currency: 'USD' }],
  },
  '/eulerpool/api/1/equity/profile/US0378331005': {
    key: ({ searchParams }) => searchParams.get('token') ?? '',
    body: { isin: apple.isin, name: apple.name },
  },
  '/quantconnect/api/v2/authenticate': {
    // Both headers are needed: without a timestamp the key counts as empty and is refused.
    key: (_, { headers }) => (headers.timestamp && headers.authorization?.replace(/^Basic /, '')) || '',
    body: { success: true, errors: [] },
  },
  '/datalink/api/v3/datatables/SHARADAR/SF2.json': {
    key: ({ searchParams }) => searchParams.get('api_key') ?? '',
    body: {
      datatable: {
        data: [['AAPL', '2019-11-18']],
        columns: [{ name: 'ticker' }, { name: 'filingdate' }],
      },
    },
  },
};

/** The data providers whose keys the workstation tests, and the companies' logos. */
export function createProviders(world: ServiceWorld) {
  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = ({ status = 200, body, type = 'application/json' }: Answer) => {
      response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' });
      response.end(typeof body === 'string' ? body : JSON.stringify(body));
    };
    if (/^\/(logos\/symbol|google\/s2)\//.test(path)) return send(logo(path));
    const url = new URL(request.url!, 'http://desk');
    const test = tests[path];
    if (!test) return send({ status: 404, body: { error: 'Not found.' } });

    // In the faults a provider is named as its address begins: "/providers/finnhub".
    if (await spoil(world, `/providers/${path.split('/')[1]}`, response)) return;
    const key = test.key(url, request);
    // An entry of the table has no status, so a long enough key gets its body with the default
    // 200.
    send(key.length < shortestKey ? refused : test);
  };
}
