/*
 * Carries the three exchanges with the relay: a single reading, a request to subscribe again, and
 * a lasting stream. The first two share `ask`, which adds a timeout, while the stream calls
 * `askRelay` directly under the caller's signal. Snapshots pass through `readNewsSnapshot` before
 * a caller gets them, and a 401 gives the same error on every path.
 */
import { askRelay, ibkrPorts } from '../../../feeds/relays/relay-http';
import { createSseParser } from '../../../shell/net/event-stream';
import { request } from '../../../shell/net/request';
import { type RelayNewsProvider, type RelayNewsSnapshot, readNewsSnapshot } from './snapshot';

/** The relay's code, and what gives a request up. */
export interface RelayAccess {
  code: string;
  signal: AbortSignal;
}

const port = ibkrPorts.main;
const refusedCode = 'Code du relais refusé. Reconnecte Comptes IBKR.';
/**
 * Both statuses are taken as a relay that doesn't have the path, which callers treat as an older
 * version and not as a failure.
 */
const isUnknownPath = (status: number) => status === 404 || status === 405;

async function ask(path: string, { code, signal }: RelayAccess, body?: object) {
  const answer = await request(
    path,
    {
      timeout: 4500,
      signal,
      // The signal passed on is the one `request` supplies, not the caller's own, so that the
      // timeout can also end the exchange.
      fetcher: (_, limit) => askRelay({ port, path, code, body, signal: limit!.signal! }),
    },
    async response => ({
      status: response.status,
      snapshot: response.ok ? readNewsSnapshot(await response.json()) : undefined,
    }),
  );
  // Thrown here, before the status reaches the callers, so they only have to tell the other
  // refusals apart.
  if (answer.status === 401) throw new Error(refusedCode);
  return answer;
}

/** Asks the relay for its news once. */
export async function pollRelayNews(access: RelayAccess): Promise<RelayNewsSnapshot> {
  const { status, snapshot } = await ask('/ibkr-news', access);
  if (!snapshot) throw new Error(`Relais News indisponible (HTTP ${status}).`);
  return snapshot;
}

/** Has the relay subscribe again; nothing from one too old for that. `withoutProvider` hears of one that knows none. */
export async function refreshRelayNews(
  access: RelayAccess,
  provider: RelayNewsProvider | undefined,
  withoutProvider: () => void,
): Promise<RelayNewsSnapshot | undefined> {
  const { status, snapshot } = await ask('/ibkr-news-control', access, { action: 'refresh', provider });
  // The second attempt has no provider, so this condition can't hold again and the recursion stops
  // after one step.
  if (status === 400 && provider) {
    withoutProvider();
    return refreshRelayNews(access, undefined, withoutProvider);
  }
  // A 404 or 405 falls through and returns undefined; any other answer without a snapshot is an
  // error.
  if (!snapshot && !isUnknownPath(status)) throw new Error('La relance des fournisseurs News a été refusée.');
  return snapshot;
}

/** Follows the relay's stream until it ends; "unknown" of a relay too old to have one. */
export async function streamRelayNews(
  access: RelayAccess,
  receive: (snapshot: RelayNewsSnapshot) => void,
): Promise<'ended' | 'unknown'> {
  const { ok, status, headers, body } = await askRelay({ port, path: '/ibkr-news-stream', ...access });
  // Must come before the `ok` test below, which would turn a missing path into a stream failure.
  if (isUnknownPath(status)) return 'unknown';
  if (status === 401) throw new Error(refusedCode);
  if (!ok || !body || !headers.get('content-type')?.includes('text/event-stream'))
    throw new Error('Le flux continu IBKR est indisponible. Lecture périodique de secours.');
  const parser = createSseParser(({ data }) => receive(readNewsSnapshot(JSON.parse(data))), {
    maximumBuffer: 2 * 1024 * 1024,
    tooLarge: 'Message News IBKR trop volumineux.',
  });
  // The decoder stream holds back a character whose bytes are split between two chunks until the
  // rest arrives.
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  for (;;) {
    const { done, value } = await reader.read();
    // Checked after the wait, so a chunk that arrives once the caller has given up is not
    // delivered.
    access.signal.throwIfAborted();
    if (done) return 'ended';
    parser.push(value);
  }
}
