/*
 * Turns HTTP requests into calls to the local programs and writes their outcomes back. The path
 * picks the way: the codes, the connector, the news, or a relay by its port. Relay outcomes can
 * also be a missing answer or a broken connection, which are played out on the socket itself.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { createRelayNews } from '../press/relay-news';
import type { ServiceWorld } from '../world';
import { createLocalPrograms } from './relays';

/**
 * The programs on the trader's own computer: the relays, each below `port:NUMBER`, and the connector that starts them.
 * `codes` tells what the relays show in their windows.
 */
export function createRelays(world: ServiceWorld) {
  const { codes, connector, respond, state } = createLocalPrograms(world);
  const news = createRelayNews(world, state);

  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, body: unknown) => {
      response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(body));
    };
    if (path === '/codes') return send(200, codes());
    if (path === '/connector') {
      const reply = connector(JSON.parse(await text(request)));
      return reply ? send(200, reply) : send(404, {});
    }
    // `/port:8766/rithmic-chart` gives "8766" and "/rithmic-chart"; a path that doesn't match
    // leaves `number` undefined.
    const [, number, route] = /^\/port:(\d+)(\/.*)$/.exec(path) ?? [];
    if (!number) return send(404, {});
    if (route.startsWith('/ibkr-news')) return news(request, response, route);
    // Only a POST has a body, and an empty one becomes {}, so it still counts as a write.
    const outcome = await respond({
      port: Number(number),
      path: route,
      query: new URL(request.url!, 'http://desk').searchParams,
      code: request.headers.authorization?.replace(/^Bearer /, '') ?? '',
      body: request.method === 'POST' ? JSON.parse((await text(request)) || '{}') : undefined,
    });
    // The response stays open without an end, so the client waits until its own timeout.
    if (outcome === 'silence') return;
    if (outcome === 'absent') return void request.socket.destroy();
    response.writeHead(outcome.status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
    // The socket closes once the text is written but before the response is ended, so the client
    // sees a body that breaks off.
    if (outcome.cut) response.write(outcome.text, () => request.socket.destroy());
    else response.end(outcome.text);
  };
}
