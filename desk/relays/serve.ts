import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { createConnector } from './connector';
import { createIbkrRelay } from './ibkr';
import { createRithmicRelay } from './rithmic';
import { RelayState, relayPorts } from './state';

/**
 * The programs on the trader's own computer: the relays, each below `port:NUMBER`, and the connector that starts them.
 * `codes` tells what the relays show in their windows.
 */
export function createRelays(world: ServiceWorld) {
  const state = new RelayState(world.faults);
  const connector = createConnector(world, state);
  const ibkr = createIbkrRelay(world, state);
  const rithmic = createRithmicRelay(world, state);

  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, body: unknown) => {
      response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(body));
    };
    if (path === '/codes') return send(200, state.codes());
    if (path === '/connector') {
      const reply = connector(JSON.parse(await text(request)));
      return reply ? send(200, reply) : send(404, {});
    }
    const [, number, route] = /^\/port:(\d+)(\/.*)$/.exec(path) ?? [];
    if (!number) return send(404, {});
    if (await spoil(world, route, response)) return;
    const port = Number(number);
    const query = new URL(request.url!, 'http://desk').searchParams;
    const code = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    const answer = port === relayPorts.rithmic ? rithmic(route, query, code) : ibkr(port, route, query, code);
    // Nothing listens there.
    if (answer) send(answer.status ?? 200, answer.body);
    else request.socket.destroy();
  };
}
