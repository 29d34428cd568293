/*
 * Serves the site's static pages, plus `/state`, a JSON snapshot of accounts, contract and order
 * book. The snapshot is built anew from the world for each request, so it follows the played
 * clock.
 */
import { fileURLToPath } from 'node:url';
import { followDepth } from '../../market/depth';
import { servePages } from '../../pages';
import type { Service } from '../../stand-ins';
import type { ServiceWorld } from '../../world';

const files: Record<string, string> = {
  '/trade': '/trade.html',
  '/dashboard/default': '/dashboard.html',
  '/tab.js': '/tab.js',
};

function stateOf({ broker, contracts, tape, clock }: ServiceWorld) {
  const { book, mnq } = broker;
  // Depth is read as of the played time, not the machine's.
  const levels = followDepth(tape, contracts.instrument(mnq)!)(clock.now());
  return {
    accounts: broker.accounts.map(account => {
      const id = String(account.id);
      // Open profit counts towards the value: a balance of 50,000 with an open loss of 200 gives
      // 49,800.
      return { ...account, value: book.openPnl(id) + book.account(id).balance };
    }),
    contract: contracts.find(mnq)!.name,
    book: levels
      .filter(({ type }) => type === 1 || type === 2)
      .map(({ type, price, volume }) => ({ price, [type === 1 ? 'ask' : 'bid']: volume }))
      .sort((a, b) => b.price - a.price),
  };
}

/** The broker's web pages from which the extension reads loss limits: a trade page and an account dashboard. */
export function createSite(world: ServiceWorld): Service {
  const serve = servePages(fileURLToPath(new URL('.', import.meta.url)));
  return (request, response, path) => {
    // A path missing from `files` is passed on with an empty file name.
    if (path !== '/state') return serve(request, response, files[path] ?? '');
    response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
    response.end(JSON.stringify(stateOf(world)));
  };
}
