/*
 * Routes chart requests for micro and nano futures to the trading relay first and, if that does
 * not serve them, to a read-only relay started through the connector. One shared link holds the
 * state of that second relay: its code once open, an opening under way, or a recent failure. While
 * the link has a code, requests skip the trading relay. Losing the code sends the next request
 * through the whole sequence again.
 */
import { untilAborted } from '../../shell/abortable';
import { messageOf } from '../../shell/net/failures';
import { ibkrChartFutureSymbol, ibkrNanoChartSymbol } from './ibkr-contracts';
import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from './relay-error';
import { askRelay, errorText, ibkrPorts, type RelayCall, type RelayRequest, readRecord } from './relay-http';
import { ibkrRelayOutdated, relayVersions, relayVersionText } from './relay-versions';

/** Reaches the charts of the micro and nano futures, through whichever IBKR relay serves them. */
export interface MicroChartTransport {
  request: RelayRequest;
  /** Forgets the read-only relay and why it could not be opened. */
  reset(): void;
  /** The answer came from the read-only relay. */
  isAuxiliary(answer: Response): boolean;
}

/** The read-only relay as far as it is known for one code of the trading relay. */
interface Link {
  primary?: string;
  /**
   * First the version that the request needs, then the one that the opened relay reports.
   */
  version: string;
  code?: string;
  /**
   * Until this time, requests that need the second relay get the same error without a new call to
   * the connector.
   */
  failure?: { error: RelayError; until: number };
  opening?: Promise<void>;
}

const openingLimit = 30_000;
const retryWait = 15_000;
const paths = ['/ibkr-chart', '/ibkr-history'];
const needsUpdate = /action native non autorisée|extension non autorisée|not found|not allowed/i;
const impossible = 'Connexion au relais de graphiques impossible. ';

const retryable = (message: string) => new RelayError(message, { action: 'micro-retry' });

function openingFailure(error: unknown): RelayError {
  const message = messageOf(error);
  return retryable(
    failureOf(error).setupRequired || needsUpdate.test(message)
      ? 'Le connecteur Windows doit être mis à jour. Lance Installer-Connexion-Auto.cmd depuis le dossier chargé dans Chrome, puis clique sur Réessayer.'
      : impossible + (message || 'Vérifie la connexion à TWS.'),
  );
}

/** What the connector must confirm before anything is asked of the relay that it has started. */
function isChartRelay(reply: Record<string, unknown>, primary: string | undefined): boolean {
  // The reply must state that orders are off, and its code must differ from the trading relay's,
  // so the two sessions can't be confused.
  const { ok, provider, port, orders, mode, code } = reply;
  return (
    ok === true &&
    provider === 'ibkr' &&
    port === ibkrPorts.charts &&
    orders === false &&
    (mode === 'paper' || mode === 'live') &&
    typeof code === 'string' &&
    /^\S{16,256}$/.test(code) &&
    code !== primary
  );
}

/**
 * Asks the trading relay for the charts of micro and nano futures; where that one does not serve them, the desktop
 * connector (`connect`) starts a second, read-only relay for them. All other requests pass through.
 */
export function createMicroChartTransport(
  connect: (message: object) => Promise<Record<string, unknown>>,
): MicroChartTransport {
  // Marks answers by identity without keeping them in memory.
  const auxiliary = new WeakSet<Response>();
  let link: Link | undefined;

  async function open(target: Link): Promise<void> {
    const { primary, version } = target;
    try {
      const message = { action: 'connect-ibkr-charts-readonly', version, ...(primary && { code: primary }) };
      // The limit ends only the wait; the connector is not told to stop.
      const reply = await untilAborted(connect(message), AbortSignal.timeout(openingLimit));
      if (!isChartRelay(reply, primary))
        throw new Error('Le connecteur Windows n’a pas confirmé le relais de graphiques en lecture seule.');
      target.code = reply.code as string;
      target.version = relayVersionText(reply.relayVersion) ?? version;
      target.failure = undefined;
    } catch (error) {
      const late = error instanceof DOMException && error.name === 'TimeoutError';
      // A timeout is passed on as undefined, which gives the general advice to check TWS instead
      // of the exception's text.
      const failure = openingFailure(late ? undefined : error);
      target.failure = { error: failure, until: Date.now() + retryWait };
      throw failure;
    } finally {
      // Cleared on success and failure alike; otherwise later requests would keep awaiting a
      // settled opening.
      target.opening = undefined;
    }
  }

  /** What the trading relay answers, unless it does not serve such charts. */
  async function askPrimary(
    call: RelayCall,
    isNano: boolean,
    version: string,
  ): Promise<Response | undefined> {
    let answer: Response;
    try {
      answer = await askRelay(call);
    } catch {
      // An unreachable trading relay counts as not serving the chart, but a caller who left must
      // not set off an opening.
      call.signal?.throwIfAborted();
      return undefined;
    }
    const { status, ok } = answer;
    if (status === 400 || isRefusedCode(status) || isUnknownRoute(status)) return undefined;
    // Other failures, such as a 500, go back to the caller and do not start the second relay.
    if (!ok || !isNano || call.path !== '/ibkr-history') return answer;
    // Reads a clone, because a body can be read only once and the caller still needs it.
    const told = (await readRecord<{ relayVersion: string }>(answer.clone()))?.relayVersion;
    return relayVersionText(told) && !ibkrRelayOutdated(told, version) ? answer : undefined;
  }

  async function askCharts(call: RelayCall, target: Link): Promise<Response> {
    let answer: Response;
    try {
      answer = await askRelay({ ...call, port: ibkrPorts.charts, code: target.code });
    } catch {
      call.signal?.throwIfAborted();
      // Without the code, the next request asks the trading relay again and may then reopen this
      // one.
      target.code = undefined;
      throw retryable(
        'Le relais de graphiques en lecture seule ne répond pas. Vérifie TWS puis clique sur Réessayer.',
      );
    }
    if (isRefusedCode(answer.status)) {
      target.code = undefined;
      throw retryable('La session du relais de graphiques a expiré. Reconnexion en cours.');
    }
    if (!answer.ok)
      throw retryable(
        errorText(await readRecord(answer.clone())) ??
          `Le relais de graphiques a refusé la requête (HTTP ${answer.status}).`,
      );
    auxiliary.add(answer);
    return answer;
  }

  return {
    async request(call) {
      const { port, path, query, body, code, signal } = call;
      const symbol = query?.symbol;
      const isHandled = !body && port === ibkrPorts.main && paths.includes(path);
      if (!isHandled || !ibkrChartFutureSymbol(symbol)) return askRelay(call);

      const isNano = ibkrNanoChartSymbol(symbol);
      const version = isNano ? relayVersions.nano : relayVersions.micro;
      // Another trading code or a need for a newer version starts a fresh link, which also drops
      // the old failure.
      if (!link || link.primary !== code || ibkrRelayOutdated(link.version, version))
        link = { primary: code, version };
      // Held locally, since `reset` or another request may replace the link during the waits
      // below.
      const target = link;
      if (!target.code) {
        // Without a trading code, the trading relay is not asked at all.
        const answer = code && (await askPrimary(call, isNano, version));
        if (answer) return answer;
        if (target.failure && Date.now() < target.failure.until) throw target.failure.error;
        // Simultaneous requests join the opening already under way.
        target.opening ??= open(target);
        // An abort ends this caller's wait only; the opening goes on for the others.
        await (signal ? untilAborted(target.opening, signal) : target.opening);
      }
      signal?.throwIfAborted();
      return askCharts(call, target);
    },
    reset() {
      link = undefined;
    },
    isAuxiliary: answer => auxiliary.has(answer),
  };
}
