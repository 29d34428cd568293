import type { ServiceWorld } from '../world';
import { createConnector } from './connector';
import { createIbkrRelay } from './ibkr';
import { createRithmicRelay } from './rithmic';
import { RelayState, relayPorts } from './state';

/** The relays without a network, for tests that own the clock: a `fetch` that reaches them in this process. */
export function connectRelaysInProcess(world: ServiceWorld) {
  const state = new RelayState(world.faults);
  const ibkr = createIbkrRelay(world, state);
  const rithmic = createRithmicRelay(world, state);
  return {
    state,
    connector: createConnector(world, state),
    async fetch(address: string, { headers, signal }: RequestInit = {}): Promise<Response> {
      signal?.throwIfAborted();
      const { port, pathname, searchParams } = new URL(address);
      const { Authorization = '' } = headers as Record<string, string>;
      const code = Authorization.replace(/^Bearer /, '');
      const answer =
        Number(port) === relayPorts.rithmic
          ? rithmic(pathname, searchParams, code)
          : ibkr(Number(port), pathname, searchParams, code);
      if (!answer) throw new TypeError('Failed to fetch');
      // As the wire does: no record is shared with the page.
      return new Response(JSON.stringify(answer.body), { status: answer.status ?? 200 });
    },
  };
}
