import { RelayError } from '../../relays/relay-error';
import { askRelay, ibkrPorts, type RelayCall, readRecord } from '../../relays/relay-http';
import type { MiniRun } from '../state';

/** What the relay answered; a body that is no record is an empty one. */
export interface RelayReply<Payload> {
  status: number;
  ok: boolean;
  payload: Partial<Payload>;
}

/** Asks the IBKR relay within a run. Fails as unreachable without an answer, and as aborted once the run is over. */
export async function requestRelay<Payload extends object>(
  { state, loop }: MiniRun,
  path: string,
  query: RelayCall['query'],
  timeout = 4000,
): Promise<RelayReply<Payload>> {
  // Twenty requests a second: a signal made of the run's would be remembered by it for as long as it lasts.
  const request = new AbortController();
  const abort = () => request.abort();
  const timer = setTimeout(abort, timeout);
  loop.signal.addEventListener('abort', abort);
  try {
    loop.signal.throwIfAborted();
    const { signal } = request;
    const answer = await askRelay({ port: ibkrPorts.main, path, query, code: state.relay.code, signal });
    const payload = (await readRecord<Payload>(answer)) ?? {};
    signal.throwIfAborted();
    return { status: answer.status, ok: answer.ok, payload };
  } catch (error) {
    loop.signal.throwIfAborted();
    throw new RelayError('Relais IBKR inaccessible.', { unreachable: true }, error);
  } finally {
    clearTimeout(timer);
    loop.signal.removeEventListener('abort', abort);
  }
}
