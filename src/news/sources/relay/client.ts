/*
 * Brings the relay's headlines to the owner through a continuous stream, and polls while that
 * stream is absent or slow to deliver. Each tick checks need and the relay code, drops a silent
 * stream, opens a new one when its wait is over and polls if necessary. All state of a connection
 * sits in one attempt object; replacing it aborts its requests, and late work notices by comparing
 * its own attempt with the current one. The code and the time of the last packet outlive attempts.
 */
import { ibkrRelayCode } from '../../../feeds/relays/relay-http';
import { messageOf } from '../../../shell/net/failures';
import { createSteadyList } from '../steady-list';
import { silenceLimit } from './reception';
import { pollRelayNews, refreshRelayNews, streamRelayNews } from './requests';
import {
  emptyNewsSnapshot,
  type NewsTransport,
  type RelayNewsProvider,
  type RelayNewsSnapshot,
} from './snapshot';

/** Keeps the relay's news coming: by its stream, else by asking. */
export interface IbkrNewsClient {
  /** One step; its owner calls it every few seconds. */
  tick(): Promise<void>;
  /** Has the relay subscribe again, and starts afresh. */
  reconnect(provider?: RelayNewsProvider): Promise<void>;
  close(): void;
}

interface Owner {
  needed(): boolean;
  receive(snapshot: RelayNewsSnapshot): void;
  status(transport: NewsTransport): void;
}

const pollSpacing = 5000;
const oldRelayWait = 60_000;
const checkingPaid = 'Vérification des abonnements Dow Jones / Benzinga via IBKR…';
const checking: Record<RelayNewsProvider, string> = {
  ALL: 'Vérification de tous les flux News de la session TWS…',
  BZ: 'Vérification de Benzinga BZ via le relais IBKR…',
  DOWJONES: checkingPaid,
  PAID: checkingPaid,
};

/** What the trader reads of a failure: the browser's own words are English. */
function explain(error: unknown): string {
  if (error instanceof SyntaxError) return 'Message News illisible. Reconnexion en cours.';
  // A TypeError is what fetch throws when the network fails, hence the advice about the
  // connection.
  return error instanceof TypeError ? 'Relais IBKR injoignable. Vérifie Comptes IBKR.' : messageOf(error);
}

/** One attempt to be connected; its signal ends all that it has asked. */
const newAttempt = () => ({
  abort: new AbortController(),
  stream: undefined as { isReady: boolean } | undefined,
  nextStream: 0,
  nextPoll: 0,
  failures: 0,
});

/** Makes the client of the relay's three news paths. */
export function createIbkrNewsClient({ needed, receive, status }: Owner): IbkrNewsClient {
  const steady = createSteadyList();
  let attempt = newAttempt();
  let code: string | undefined;
  // Also set when a stream starts connecting, so the silence limit covers a stream that never
  // delivers.
  let lastPacket = 0;
  let isChecking = false;
  let isClosed = false;

  const report = (kind: NewsTransport['kind'], message: string) => status({ message, kind, lastPacket });
  const take = (snapshot: RelayNewsSnapshot) =>
    receive({ ...snapshot, headlines: steady(snapshot.headlines) });

  function restart(kept: Partial<typeof attempt> = {}): void {
    attempt.abort.abort();
    attempt = { ...newAttempt(), ...kept };
  }
  // Keeps the poll time and failure count, so dropping a stream neither hastens polling nor resets
  // the growing waits. The stream's own wait does return to 0, so a new one may open at once.
  const dropStream = () => restart({ nextPoll: attempt.nextPoll, failures: attempt.failures });

  async function poll(): Promise<void> {
    if (!code || Date.now() < attempt.nextPoll) return;
    // Set before the request leaves, so a failed or slow poll is spaced like a good one.
    attempt.nextPoll = Date.now() + pollSpacing;
    const { signal } = attempt.abort;
    try {
      const snapshot = await pollRelayNews({ code, signal });
      // What the stream has brought meanwhile is newer.
      if (signal.aborted || attempt.stream?.isReady) return;
      take(snapshot);
      report('poll', 'Manchettes IBKR reçues en lecture périodique ; flux continu non confirmé.');
    } catch (error) {
      if (!signal.aborted && !attempt.stream?.isReady) report('error', explain(error));
    }
  }

  async function follow(code: string): Promise<void> {
    const own = attempt;
    const stream = { isReady: false };
    const ended = new AbortController();
    const signal = AbortSignal.any([own.abort.signal, ended.signal]);
    // The wait is written to the attempt this stream began in; a status is reported only if that
    // attempt is still current, so an abandoned stream stays silent.
    const retry = (wait: number, kind: NewsTransport['kind'], message: string) => {
      own.nextStream = Date.now() + wait;
      if (own === attempt) report(kind, message);
    };
    own.stream = stream;
    lastPacket = Date.now();
    report('connecting', 'Connexion au flux News IBKR…');
    try {
      const end = await streamRelayNews({ code, signal }, snapshot => {
        stream.isReady = true;
        // One good snapshot starts the waits over from 2 s.
        own.failures = 0;
        lastPacket = Date.now();
        take(snapshot);
        report('stream', 'Flux continu IBKR actif · manchettes transmises à réception par TWS.');
      });
      if (end === 'ended') retry(1000, 'connecting', 'Reconnexion du flux IBKR…');
      else
        retry(
          oldRelayWait,
          'legacy',
          'Ancien relais IBKR : lecture périodique de secours. Arrête l’ancien relais puis relance celui de cette version pour le flux continu.',
        );
    } catch (error) {
      // The waits double from 2 s: 2, 4, 8, 16, then 30 s, since 32 exceeds the cap.
      retry(Math.min(30_000, 2000 * 2 ** own.failures++), 'error', explain(error));
    }
    // A stream given up for a bad event would keep its connection.
    ended.abort();
    own.stream = undefined;
    // Polls at once to bridge the gap until the next stream, unless the last poll was under 5 s
    // ago.
    if (own === attempt && needed()) await poll();
  }

  async function step(): Promise<void> {
    if (!needed()) return attempt.stream && dropStream();
    const own = attempt;
    const stored = await ibkrRelayCode();
    // A reconnect or close during the read has replaced the attempt; going on would act for the
    // wrong one.
    if (own !== attempt) return;
    // Another code, or none, means another connection: its requests end and the headlines held by
    // the owner are emptied.
    if (stored !== code) {
      restart();
      code = stored;
      take(emptyNewsSnapshot);
    }
    if (!code) return report('offline', 'Relais IBKR non connecté. Ouvre Comptes IBKR.');
    if (attempt.stream && Date.now() - lastPacket > silenceLimit) {
      dropStream();
      report('error', 'Le flux News ne répond plus. Reconnexion…');
    }
    // Not awaited, because it lasts as long as the stream. It sets attempt.stream before its first
    // wait, so the next line already sees it and polls only if no snapshot comes within 5 s.
    if (!attempt.stream && Date.now() >= attempt.nextStream) void follow(code);
    if (!attempt.stream || (!attempt.stream.isReady && Date.now() - lastPacket > pollSpacing)) await poll();
  }

  async function tick(): Promise<void> {
    // A tick that arrives while another is at work is dropped, not queued, so steps don't overlap.
    if (isClosed || isChecking) return;
    isChecking = true;
    await step().catch(() => report('error', 'Impossible de lire la connexion locale IBKR.'));
    isChecking = false;
  }

  async function reconnect(provider?: RelayNewsProvider): Promise<void> {
    // An unknown provider throws to the caller, before the running attempt is touched; later
    // failures are reported as a status instead.
    if (provider && !Object.hasOwn(checking, provider))
      throw new Error('Fournisseur News non pris en charge.');
    if (isClosed) return;
    restart();
    const { signal } = attempt.abort;
    report('connecting', provider ? checking[provider] : 'Relance du flux News IBKR…');
    try {
      const stored = await ibkrRelayCode();
      // If the attempt was replaced during the wait, this throws and the catch below leaves
      // quietly, without a status or a tick.
      signal.throwIfAborted();
      if (!stored) return report('offline', 'Connecte d’abord Comptes IBKR.');
      code = stored;
      const snapshot = await refreshRelayNews({ code, signal }, provider, () =>
        report(
          'legacy',
          'Relais IBKR ancien : relance celui de cette version pour le diagnostic des abonnements News.',
        ),
      );
      signal.throwIfAborted();
      if (snapshot) take(snapshot);
      else {
        // Holds back only the stream for a minute; the tick below can still poll.
        attempt.nextStream = Date.now() + oldRelayWait;
        report('legacy', 'Ancien relais : arrête-le dans Comptes IBKR puis relance le relais mis à jour.');
      }
    } catch (error) {
      if (signal.aborted) return;
      report('error', explain(error));
    }
    await tick();
  }

  return {
    tick,
    reconnect,
    close() {
      // Set for good: later ticks and reconnects return early, while the restart aborts what is
      // running.
      isClosed = true;
      restart();
    },
  };
}
