/*
 * Works like fetch without a connection: it takes a request apart, hands it to the relays and
 * builds a Response from the outcome, or throws a TypeError if nothing listens.
 */
import type { ServiceWorld } from '../world';
import { createLocalPrograms } from './relays';

/** The relays without a network, for tests that own the clock: a `fetch` that reaches them in this process. */
export function connectRelaysInProcess(world: ServiceWorld) {
  const { state, connector, respond } = createLocalPrograms(world);
  return {
    state,
    connector,
    async fetch(address: string, { headers, body, signal }: RequestInit = {}): Promise<Response> {
      signal?.throwIfAborted();
      const { port, pathname: path, searchParams: query } = new URL(address);
      const { Authorization = '' } = headers as Record<string, string>;
      const code = Authorization.replace(/^Bearer /, '');
      // It never resolves and rejects only on abort. A silent relay thus keeps the caller waiting
      // until the signal fires, or for good if there is none.
      const cancelled = new Promise<never>((_, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
      });
      const call = {
        port: Number(port),
        path,
        query,
        code,
        body: body ? JSON.parse(String(body)) : undefined,
      };
      const outcome = await Promise.race([respond(call), cancelled]);
      if (outcome === 'absent') throw new TypeError('Failed to fetch');
      return outcome === 'silence' ? cancelled : new Response(outcome.text, { status: outcome.status });
    },
  };
}
