/*
 * Plays a news feed over WebSocket on an HTTP server that is handed in. An upgrade request under
 * `/press/` becomes a socket, and a timer for each accepted socket polls the press and sends the
 * report versions that this socket hasn't had. The faults can refuse a connection, silence it or
 * alter what it sends.
 */
import type { Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { hour } from '../../src/market-time/time/clock';
import type { ServiceWorld } from '../world';
import { storyLink } from './feeds';
import type { Report } from './press';
import { isKeyAccepted } from './serve';

function frameOf(report: Report): string {
  const { id, title, at, changedAt, symbol, section, revision, isWithdrawn } = report;
  const content = {
    title,
    created_at: new Date(at).toISOString(),
    updated_at: new Date(changedAt).toISOString(),
    url: storyLink('www.benzinga.com', report),
    securities: symbol ? [{ symbol, exchange: 'NASDAQ', primary: true }] : [],
    channels: [section === 'macro' ? 'Economics' : 'News'],
  };
  // Withdrawal outranks revision: a report that was revised and then withdrawn goes out as
  // `Deleted`.
  const action = isWithdrawn ? 'Deleted' : revision ? 'Updated' : 'Created';
  const data = { action, id: Number(id), content };
  return JSON.stringify({ api_version: 'websocket/v1', kind: 'News/v1', data });
}

/** Runs Benzinga's news socket on a server. Returns what stops it. */
export function serveBenzinga(server: Server, { press, clock, faults }: ServiceWorld): () => void {
  const sockets = new WebSocketServer({ noServer: true });
  const unanswered = new Set<Duplex>();
  function cut(): void {
    for (const socket of sockets.clients) socket.terminate();
    for (const socket of unanswered) socket.destroy();
    unanswered.clear();
  }
  faults.onAction(action => action === 'cutNews' && cut());

  function serve(socket: WebSocket, key: string): void {
    socket.on('error', () => socket.terminate());
    // Read anew at each use, so `silent` and `echoes-key` also reach sockets that are already
    // open; the two refusals below are tested only on connecting.
    const fault = () => faults.press.socket;
    if (fault() === 'policy') return void socket.close(1008);
    if (fault() === 'key-refused' || !isKeyAccepted(key))
      return void socket.send('{"type":"authentication_error"}');
    const send = (text: string) => fault() === 'silent' || socket.send(text);
    const told = new Set<string>();
    function tell(since: number): void {
      for (const report of press.carried('benzinga', since).reverse()) {
        const version = `${report.id} ${report.changedAt}`;
        if (!told.has(version)) send(frameOf(fault() === 'echoes-key' ? { ...report, title: key } : report));
        // Marked even when `silent` held it back, so a later replay on this socket doesn't send
        // that version either.
        told.add(version);
      }
    }
    socket.on('message', data => (String(data) === 'replay' ? tell(clock.now() - 6 * hour) : send('pong')));
    // At speed 1 it polls every 400 ms, at speed 4 every 100; from speed 8 on, the floor of 50
    // holds.
    const timer = setInterval(() => tell(clock.now() - hour), Math.max(50, 400 / clock.played.speed));
    socket.on('close', () => clearInterval(timer));
  }

  server.on('upgrade', (request, socket, head) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://desk');
    if (!pathname.startsWith('/press/')) return;
    press.note(pathname);
    // The handshake stays unanswered. The socket is kept for `cut` to destroy, and the empty
    // listener keeps its errors from being thrown.
    if (faults.press.socket === 'never-opens') unanswered.add(socket.on('error', () => {}));
    else sockets.handleUpgrade(request, socket, head, page => serve(page, searchParams.get('token') ?? ''));
  });
  return cut;
}
