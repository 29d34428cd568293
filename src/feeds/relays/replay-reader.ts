import { pause, untilAborted } from '../../shell/abortable';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import { type RelayHistoryPage, type RelayHistoryRequest, readIbkrHistoryPage } from './history-page';
import { ibkrNanoChartSymbol } from './ibkr-contracts';
import { equityConId } from './ibkr-equities';
import { failureOf, RelayError } from './relay-error';
import { ibkrPorts, ibkrRelayCode } from './relay-http';
import { relayVersions } from './relay-versions';

/** Which candles a replay needs. */
export type ReplayHistoryRequest = Pick<
  RelayHistoryRequest,
  'symbol' | 'frame' | 'before' | 'signal' | 'extended'
> & { from: number };

/** What the reader of the replays needs. */
export interface ReplayReaderContext {
  /** Sends one message to the desktop connector. */
  message(body: object): Promise<Record<string, unknown>>;
  /** The local area, where the trader's choice of the TWS mode is kept. */
  storage: Pick<StorageArea, 'get'>;
  /** Tells how many seconds IBKR makes all reads wait; 0 when that is over. */
  onPacing?(seconds: number): void;
}

/** Where the choices of the automatic IBKR connection are stored. */
export const ibkrAutomaticKey = 'ibkrAutomaticConnection';

const tries = 4;
const firstCooldown = 60_000;
const pacingText = /pacing|fréquence|cadence|trop de requêtes|too many/i;

/** How long IBKR wants to be left alone after a failure; nothing when it was another one. */
function cooldownAfter(error: unknown, attempt: number): number | undefined {
  const { retryAfterMs, brokerCode } = failureOf(error);
  if (retryAfterMs) return retryAfterMs;
  const isPacing = brokerCode === 420 || (brokerCode === 162 && pacingText.test(messageOf(error)));
  return isPacing ? firstCooldown * (attempt + 1) : undefined;
}

/** Reads one page from the relay of the replays and makes sure that it is about the contract. */
async function readIbkrReplayPage(
  request: ReplayHistoryRequest,
  replayRelay: { code: string },
): Promise<RelayHistoryPage> {
  const { symbol, frame } = request;
  const page = await readIbkrHistoryPage({ ...request, source: 'replay' }, { replayRelay });
  const conId = equityConId(symbol);
  const isConfirmed =
    conId === undefined
      ? page.contract === symbol || (page.contract === undefined && frame !== '1s')
      : page.conId === conId;
  if (!isConfirmed)
    throw new RelayError(`IBKR n’a pas confirmé le contrat ${symbol} demandé pour le Replay.`, {
      kind: 'unbound',
    });
  return page;
}

/**
 * Reads the history of replays through a read-only relay of their own, which the desktop connector starts. All reads
 * wait out IBKR's limits together.
 */
export function createIbkrReplayReader({ message, storage, onPacing }: ReplayReaderContext) {
  const starts = new Map<string, Promise<{ code: string }>>();
  const connections = new WeakMap<AbortSignal, { version: string; relay: { code: string } }>();
  let pausedUntil = 0;
  let waitingReads = 0;

  async function ask(body: { version: string }, isNano: boolean): Promise<Record<string, unknown>> {
    try {
      return await message(body);
    } catch (error) {
      const text = messageOf(error);
      if (!isNano && /ancien relais replay est encore actif/i.test(text))
        return message({ ...body, version: relayVersions.replayFallback });
      if (/action native non autorisée|action inconnue/i.test(text))
        throw new RelayError(
          'Installe la mise à jour de Quorvantelis pour activer le relais IBKR dédié au Replay.',
        );
      throw error;
    }
  }

  async function start(version: string, isNano: boolean): Promise<{ code: string }> {
    const [primary, stored] = await Promise.all([ibkrRelayCode(), storage.get(ibkrAutomaticKey)]);
    const { mode } = (stored[ibkrAutomaticKey] ?? {}) as { mode?: unknown };
    const reply = await ask(
      {
        action: 'connect-ibkr-replay-readonly',
        version,
        ...(primary && { code: primary }),
        ...((mode === 'live' || mode === 'paper') && { mode }),
      } as { version: string },
      isNano,
    );
    const { provider, port, orders, replayOnly, code } = reply;
    const isReplayRelay =
      provider === 'ibkr' && port === ibkrPorts.replay && orders === false && replayOnly === true;
    if (!isReplayRelay || typeof code !== 'string' || !code || code === primary)
      throw new RelayError('Le connecteur n’a pas confirmé le relais IBKR dédié au Replay.');
    return { code };
  }

  async function connect(signal: AbortSignal, symbol: string): Promise<{ code: string }> {
    const isNano = ibkrNanoChartSymbol(symbol);
    const version = isNano ? relayVersions.nano : relayVersions.replay;
    const known = connections.get(signal);
    if (known?.version === version) return known.relay;
    let starting = starts.get(version);
    if (!starting) {
      starting = start(version, isNano).finally(() => starts.delete(version));
      starts.set(version, starting);
    }
    const relay = await untilAborted(starting, signal);
    connections.set(signal, { version, relay });
    return relay;
  }

  async function readPage(request: ReplayHistoryRequest): Promise<RelayHistoryPage> {
    const { signal, symbol } = request;
    try {
      return await readIbkrReplayPage(request, await connect(signal, symbol));
    } catch (error) {
      if (failureOf(error).kind !== 'replay-connection') throw error;
      connections.delete(signal);
      return readIbkrReplayPage(request, await connect(signal, symbol));
    }
  }

  async function waitForPacing(signal: AbortSignal): Promise<void> {
    if (Date.now() >= pausedUntil) return;
    waitingReads++;
    try {
      while (Date.now() < pausedUntil) {
        const left = pausedUntil - Date.now();
        onPacing?.(Math.ceil(left / 1000));
        await pause(left, signal);
      }
    } finally {
      // Also when the replay is given up: nothing will resume then.
      if (!--waitingReads) onPacing?.(0);
    }
  }

  return async function readReplay(request: ReplayHistoryRequest): Promise<RelayHistoryPage> {
    for (let attempt = 0; ; attempt++) {
      await waitForPacing(request.signal);
      try {
        return await readPage(request);
      } catch (error) {
        const cooldown = cooldownAfter(error, attempt);
        if (cooldown === undefined) throw error;
        pausedUntil = Math.max(pausedUntil, Date.now() + cooldown);
        if (attempt + 1 < tries) continue;
        onPacing?.(0);
        throw new RelayError(
          'IBKR limite encore les demandes historiques. Réessaie après le délai imposé.',
          {},
          error,
        );
      }
    }
  };
}

export type ReadIbkrReplay = ReturnType<typeof createIbkrReplayReader>;
