/*
 * Turns the relay's last snapshot and the state of its transport into what can be shown: whether
 * TWS is connected, whether news come live, and a state with a French label for each announced
 * provider. `ibkrNewsConnection` settles the connection-wide flags first, then reads each
 * provider's counters through `receptionOf` and passes both to `verdict`. Nothing is kept between
 * calls.
 */
import { lacksRights, type Reception, receptionOf, silenceLimit, streamSilence } from './reception';
import type { NewsTransport, RelayNewsSnapshot } from './snapshot';

/** How a source of news stands. */
export type NewsSourceState = 'missing' | 'testing' | 'verified' | 'limited' | 'error';

/** One provider that TWS announces. */
export interface IbkrProviderState {
  code: string;
  name: string;
  /** Headlines received live, and from the history. */
  received: number;
  history: number;
  errors: number[];
  historyErrors: number[];
  lastPublished?: number;
  state: NewsSourceState;
  label: string;
}

/** What is known of the relay's news connection. */
export interface IbkrNewsConnection {
  connected: boolean;
  /** The relay can connect all providers at once. */
  compatible: boolean;
  ready: boolean;
  live: boolean;
  message: string;
  providers: IbkrProviderState[];
}

/**
 * The first test that matches wins, so the order ranks the causes: a lost connection hides
 * everything else, and live reception comes before errors. With `liveErrors` [10089] and no
 * healthy request the result is "Droits API à vérifier"; one healthy request and a dated live
 * headline on a live stream make it "Direct reçu".
 */
function verdict(reception: Reception, connected: boolean, live: boolean): [NewsSourceState, string] {
  const { liveRequested, liveReceived, lastLiveReceived, liveErrors, liveHealthyRequests } = reception;
  if (!connected) return ['missing', 'Connexion interrompue'];
  const isHealthy = !liveErrors.length || liveHealthyRequests > 0;
  if (live && liveRequested && liveReceived && lastLiveReceived && isHealthy)
    return ['verified', 'Direct reçu'];
  if (!liveHealthyRequests && lacksRights(liveErrors)) return ['error', 'Droits API à vérifier'];
  if (reception.waitingForLine) return ['limited', 'En rotation'];
  if (liveErrors.length) return ['limited', 'Réception partielle'];
  if (liveRequested) return ['limited', live ? 'En attente de manchettes' : 'Transport direct à confirmer'];
  return ['testing', 'Annoncé par TWS'];
}

/** Judges the relay's last state and its transport, provider by provider. */
export function ibkrNewsConnection(
  snapshot: Partial<RelayNewsSnapshot> | undefined,
  transport: NewsTransport | undefined,
  now = Date.now(),
): IbkrNewsConnection {
  // A snapshot outlives the transport that brought it, so its own flag isn't enough once that
  // transport is offline or failing. A missing transport doesn't count against it.
  const connected =
    snapshot?.connected === true && transport?.kind !== 'offline' && transport?.kind !== 'error';
  // The limit itself is excluded: at 25,000 ms of silence the stream is no longer live. Polling
  // counts as endless silence, so it is never live.
  const live = connected && streamSilence(transport, now) < silenceLimit;
  // The announced names decide the list. A provider without a told state gets an empty reception
  // and ends as "Annoncé par TWS" while connected.
  const providers = Object.entries(snapshot?.providers ?? {}).map(([code, name]): IbkrProviderState => {
    const reception = receptionOf(snapshot, code, now);
    const [state, label] = verdict(reception, connected, live);
    return {
      code,
      name,
      received: reception.liveReceived,
      history: reception.historicalReceived,
      errors: reception.liveErrors,
      historyErrors: reception.historicalErrors,
      lastPublished: reception.lastPublished,
      state,
      label,
    };
  });
  // A transport that works says nothing of why TWS is away.
  const isRelayReached = transport?.kind === 'stream' || transport?.kind === 'poll';
  const trouble = (isRelayReached && snapshot?.twsMessage) || transport?.message || snapshot?.twsMessage;
  return {
    connected,
    compatible: snapshot?.allProvidersDiagnostics === 1,
    ready: snapshot?.providersReady === true,
    live,
    message: (connected ? snapshot?.message : trouble) ?? '',
    providers: providers.sort((a, b) => a.name.localeCompare(b.name, 'fr') || a.code.localeCompare(b.code)),
  };
}
