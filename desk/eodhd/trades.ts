/*
 * Sends trades as JSON rows to each page that opens one WebSocket path. The key in the address
 * decides between a greeting and a refusal, the page's first message names the symbol, and from
 * then on a timer sends what was traded since its last round.
 */
import type { Server } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { stockOf } from '../providers/finviz-companies';
import type { ServiceWorld } from '../world';
import { shortestKey } from './serve';

/** Runs EODHD's socket of US trades on a server. Returns what stops it. */
export function serveEodhdTrades(server: Server, { clock, faults }: ServiceWorld): () => void {
  const sockets = new WebSocketServer({ noServer: true });

  function serve(page: WebSocket, key: string) {
    const send = (row: object) => page.send(JSON.stringify(row));
    // The socket is open by now, so a refusal reaches the page as a row and not as a failed
    // handshake.
    if (key.length < shortestKey || faults.eodhd.socket === 'refuses')
      return send({ status: 403, message: 'Forbidden' });
    send({ status_code: 200, message: 'Authorized' });
    page.once('message', data => {
      const symbol = /"symbols":"([A-Z.]+)"/.exec(String(data))?.[1] ?? '';
      let told = clock.now();
      const timer = setInterval(() => {
        // The window moves on during silence too, so the trades of that time are not sent later.
        const since = told;
        told = clock.now();
        if (faults.eodhd.socket === 'silent') return;
        for (const { time, price, volume } of stockOf(symbol)?.trades(since, told) ?? [])
          send({ s: symbol, p: price, v: volume, t: Math.floor(time), ms: 'open' });
      }, 200);
      page.on('close', () => clearInterval(timer));
    });
  }

  server.on('upgrade', (request, socket, head) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://desk');
    if (pathname !== '/providers/eodhd/ws/us') return;
    sockets.handleUpgrade(request, socket, head, page => serve(page, searchParams.get('api_token') ?? ''));
  });
  return () => {
    for (const page of sockets.clients) page.terminate();
  };
}
