import type { Bar } from '../../market-time/types';
import { untilAborted } from '../../shell/abortable';
import { messageOf } from '../../shell/net/failures';
import { after } from '../../shell/worker-clock';
import { createDeniedHistory } from './denied-history';
import {
  acceptedHistoryCount,
  type ChartFeedEvent,
  type ChartFeedReply,
  type ChartFeedStatus,
  type ChartInstrument,
  checkReply,
  confirmsStock,
  isDeniedTickSubscription,
  isLegacyExpiryPrompt,
  isOfOtherStock,
  type RelayFeedKey,
  type SeedDetails,
} from './feed-reply';
import { feedReport, microWaiting } from './feed-report';
import { freshStream, takeHistory, takeTrades, wantsHistory } from './feed-stream';
import { ibkrExtendedHistoryUnavailable } from './history-page';
import { createHistoryRepair } from './history-repair';
import { confirmedMicroChartInstrument, microChartRoots } from './ibkr-contracts';
import { equityConId } from './ibkr-equities';
import type { MicroChartTransport } from './micro-transport';
import type { RelayDepthSnapshot } from './relay-book';
import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from './relay-error';
import { askRelay, errorText, ibkrPorts, ibkrRelayCode, readRecord } from './relay-http';
import { ibkrRelayOutdated } from './relay-versions';

/** What a chart feed is opened for and where its news go. */
export interface ChartFeedOptions {
  provider: RelayFeedKey;
  /** A future, the root of a micro or nano future, or a stock. */
  symbol: string;
  equity: boolean;
  /** A stock with the hours around its regular session. */
  extended: boolean;
  readRithmic(
    symbol: string,
    since: number,
    history: boolean,
    signal: AbortSignal,
  ): Promise<Partial<ChartFeedReply>>;
  /** Seeds the chart with minutes; answers how many it took over. */
  seed(rows: readonly Bar[], details: SeedDetails): number;
  /** Applies a trade; false when the chart refused it. */
  receive(event: ChartFeedEvent): boolean;
  state(status: ChartFeedStatus): void;
  instrument(confirmed: ChartInstrument): void;
  /** The ladder shows the book. */
  needsDepth(): boolean;
  /** Takes a new book, or none. */
  depth(book?: RelayDepthSnapshot): void;
  microTransport?: MicroChartTransport;
  updateIbkrRelay?(code: string): Promise<unknown>;
  startIbkrRelay?(options: { force: boolean }): Promise<unknown>;
}

const pollLimit = 23_000;
const nextPoll = 250;
const laterPoll = 1500;
const failedPoll = 2500;
const recentTrade = 15_000;
const contractWait = 10_000;
const needsIbkr =
  'Le graphique a besoin d’une connexion IBKR. Ouvre Comptes IBKR pour connecter le relais TWS.';
const interrupted = 'Flux interrompu · resynchronisation du graphique…';

/** An IBKR answer with what is known of the relay that gave it. */
interface IbkrAnswer {
  reply: Partial<ChartFeedReply> | undefined;
  code?: string;
  /** The read-only relay of the charts gave it. */
  auxiliary: boolean;
}

/**
 * Polls the relay of a chart feed until it is closed. It never fails: whatever happens comes as a status, and another
 * poll follows.
 */
export function createChartFeedClient(options: ChartFeedOptions): { close(): void } {
  const { provider, symbol, equity, microTransport, updateIbkrRelay, startIbkrRelay } = options;
  const micro = provider === 'ibkr' && microChartRoots.includes(symbol);
  const conId = equity ? equityConId(symbol) : undefined;
  const extended = options.extended && provider === 'ibkr' && conId !== undefined;

  let closed = false;
  let controller: AbortController | undefined;
  let cancelPoll = () => {};
  let stream = freshStream();
  let showsBook = false;
  let microConId: number | undefined;
  /** Since when a stock waits for its contract. */
  let unverifiedSince: number | undefined;

  const seed = (rows: readonly Bar[], details: SeedDetails) =>
    acceptedHistoryCount(rows, options.seed(rows, details));
  const isClosed = () => closed;
  const recovery = createDeniedHistory({
    symbol,
    conId,
    extended,
    isWanted: () => !closed && !stream.complete,
    isSeeded: () => stream.seeded,
    seed,
    instrument: options.instrument,
  });
  const repair = createHistoryRepair({
    symbol,
    conId,
    extended,
    isClosed,
    isSeeded: () => stream.seeded,
    seed,
    instrument: options.instrument,
    depth: options.depth,
    state: options.state,
    reconnect,
    updateIbkrRelay,
  });

  /** Has the relay started where that is possible; else the trader has to do it. */
  async function reconnect(message: string, force = false): Promise<void> {
    let reason = message;
    if (startIbkrRelay) {
      options.state({
        ready: false,
        connected: false,
        degraded: true,
        message: 'Connexion automatique au relais IBKR…',
      });
      try {
        // A connector that stays silent must not hold up the polls for good.
        await untilAborted(startIbkrRelay({ force }), controller!.signal);
        return;
      } catch (error) {
        // A broker's program may take minutes to open: the start goes on, and the next poll waits with it.
        if (controller!.signal.aborted) return;
        reason = messageOf(error, message);
      }
    }
    throw new RelayError(reason, { action: 'connect' });
  }

  /** Begins the stream anew and tells why. */
  function restartStream(message: string, epoch?: string): void {
    stream = freshStream(epoch);
    recovery.drop();
    options.depth();
    options.state({ ready: false, connected: true, degraded: true, reset: true, message });
  }

  /** An answer of the IBKR relay, or the wait before the next poll when there is none to judge. */
  async function readIbkr(history: boolean, signal: AbortSignal): Promise<IbkrAnswer | number> {
    const code = await ibkrRelayCode();
    if (closed) return nextPoll;
    const transport = micro ? microTransport : undefined;
    if (!code && !transport) {
      await reconnect(needsIbkr);
      return nextPoll;
    }
    const query = {
      symbol,
      since: stream.since,
      history: history ? 1 : 0,
      secType: equity ? 'STK' : undefined,
      conId,
      depth: showsBook ? 1 : undefined,
      hours: extended ? 'extended' : undefined,
    };
    let answer: Response;
    try {
      const call = { port: ibkrPorts.main, path: '/ibkr-chart', query, code, signal };
      answer = await (transport?.request ?? askRelay)(call);
    } catch (error) {
      signal.throwIfAborted();
      if (failureOf(error).action === 'micro-retry') throw error;
      await reconnect('Relais IBKR inaccessible. Vérifie que TWS est ouvert.', true);
      return laterPoll;
    }
    if (closed) return nextPoll;
    const { status, ok } = answer;
    if (isUnknownRoute(status) && !micro) {
      await repair.run(code!, oldRelayText(), signal);
      return laterPoll;
    }
    if (isRefusedCode(status)) {
      await reconnect('Code du relais IBKR refusé. Reconnecte Comptes IBKR.', true);
      return laterPoll;
    }
    const auxiliary = transport?.isAuxiliary(answer) ?? false;
    const reply = await readRecord<ChartFeedReply>(answer);
    signal.throwIfAborted();
    if (micro && (status === 400 || isUnknownRoute(status)))
      throw new RelayError(
        `${symbol} · ce relais ne reconnaît pas le contrat actif. Relance la connexion des graphiques.`,
        { action: 'micro-retry' },
      );
    if (conId !== undefined && (status === 400 || isLegacyExpiryPrompt(reply?.error))) {
      await repair.run(code!, oldRelayText(), signal);
      return laterPoll;
    }
    if (!ok) throw new RelayError(errorText(reply) ?? `Flux IBKR indisponible (HTTP ${status}).`);
    return { reply, code, auxiliary };
  }

  const oldRelayText = () =>
    `Le relais IBKR actif doit être mis à jour.${conId === undefined ? '' : ` ${symbol} · ConID ${conId}.`}`;

  function checkHours(hours: string | undefined): void {
    if (extended && hours !== 'extended') throw ibkrExtendedHistoryUnavailable();
    if (!extended && hours === 'extended') throw new RelayError('Séance IBKR inattendue pour ce graphique.');
  }

  /** Brings an old relay up to date beside the polls, where that is possible. */
  function keepRelayCurrent(reply: ChartFeedReply, code: string | undefined): void {
    if (code && updateIbkrRelay && !micro && ibkrRelayOutdated(reply.relayVersion))
      updateIbkrRelay(code).catch(() => {});
  }

  /** Takes over the contract that IBKR charts for a micro root; false while there is none to go on with. */
  function confirmMicro(reply: ChartFeedReply, auxiliary: boolean): boolean {
    const confirmed = confirmedMicroChartInstrument(symbol, reply);
    if (!confirmed) {
      options.state(microWaiting(reply, symbol));
      return false;
    }
    const before = microConId;
    microConId = confirmed.conId;
    if (before !== undefined && before !== microConId) {
      restartStream(`${symbol} · changement d’échéance active.`);
      return false;
    }
    options.instrument({ ...confirmed, ...(auxiliary && { chartOnly: true }) });
    return true;
  }

  /** Whether a stock's contract is the expected one; a stock that can't be verified goes to the history route. */
  function judgeStock(reply: ChartFeedReply, now: number): 'verified' | 'waiting' | 'refused' {
    if (confirmsStock(reply, conId)) {
      unverifiedSince = undefined;
      return 'verified';
    }
    unverifiedSince ??= now;
    const waited = reply.connected === true && now - unverifiedSince >= contractWait;
    return waited || isOfOtherStock(reply, conId) ? 'refused' : 'waiting';
  }

  /** One poll; gives the wait before the next one. */
  async function poll(signal: AbortSignal): Promise<number> {
    const asked = wantsHistory(stream);
    const wantsBook = provider === 'ibkr' && options.needsDepth();
    if (showsBook && !wantsBook) options.depth();
    showsBook = wantsBook;

    const found =
      provider === 'ibkr'
        ? await readIbkr(asked, signal)
        : {
            reply: await options.readRithmic(symbol, stream.since, asked, signal),
            code: undefined,
            auxiliary: false,
          };
    if (typeof found === 'number') return found;
    if (closed) return nextPoll;
    const { reply, code, auxiliary } = found;
    checkHours(reply?.hours);
    checkReply(reply, provider, symbol);
    const now = Date.now();

    const { secType, currency, exchange } = reply;
    if (equity && !(provider === 'ibkr' && secType === 'STK' && currency === 'USD' && exchange === 'SMART')) {
      if (!code) throw new RelayError(oldRelayText(), { action: 'connect' });
      await repair.run(code, oldRelayText(), signal);
      return laterPoll;
    }
    keepRelayCurrent(reply, code);
    if (micro && !confirmMicro(reply, auxiliary)) return nextPoll;
    const stock = equity ? judgeStock(reply, now) : undefined;
    if (stock === 'refused') {
      await repair.run(code!, 'Contrat IBKR non vérifié pour les cotations de ce titre.', signal);
      return laterPoll;
    }
    const verified = stock === 'verified';
    repair.forget();
    if (verified) {
      const { tickSize, regularHours, extendedHours } = reply;
      options.instrument({
        conId: reply.conId!,
        ...(tickSize! > 0 && Number.isFinite(tickSize) && { tickSize }),
        regularHours,
        ...(extendedHours && { extendedHours }),
      });
    }

    if (stream.epoch !== undefined && (reply.epoch !== stream.epoch || reply.gap)) {
      restartStream(interrupted, reply.epoch);
      return nextPoll;
    }
    stream.epoch = reply.epoch;
    const problem = errorText(reply);
    if (!reply.connected || reply.mode !== 'realtime' || (provider === 'rithmic' && problem))
      throw provider === 'ibkr'
        ? new RelayError(problem ?? 'Relais IBKR joignable · TWS n’est pas connecté.', { action: 'connect' })
        : new RelayError(
            problem ?? 'Flux temps réel indisponible. Vérifie la connexion et les droits de données.',
          );
    if (showsBook)
      options.depth(
        reply.depth ?? { error: 'Relance le relais IBKR de cette version pour recevoir le carnet.' },
      );

    takeHistory(stream, reply, { verified, asked }, seed);
    const tickProblem = errorText({ error: reply.tickError }) ?? problem;
    const isRefused = reply.tickPermissionDenied === true || isDeniedTickSubscription(tickProblem);
    const tickDenied = verified && isRefused;
    // A relay may refuse the trades without saying why.
    const hasProblem = isRefused || tickProblem !== undefined;
    if (verified && hasProblem) stream.lastTrade = 0;
    if (stream.complete) recovery.drop();
    else if (tickDenied && !stream.received) recovery.run(code!);
    takeTrades(stream, reply, { verified, hasProblem, now }, options.receive);

    const { seeded, lastTrade, complete, received, allRefused } = stream;
    const ready = seeded && !hasProblem && lastTrade > 0 && Math.abs(now - lastTrade) <= recentTrade;
    const facts = { reply, symbol, conId, equity, verified, ready, tickDenied, tickProblem };
    const archive = { archived: recovery.accepted(), archiveDelayed: recovery.delayed() };
    options.state(
      feedReport(
        { ...facts, ...archive, historyComplete: complete, received, allRefused },
        auxiliary ? 'IBKR · relais graphiques · ' : '',
      ),
    );
    return nextPoll;
  }

  async function run(): Promise<void> {
    const current = new AbortController();
    controller = current;
    const stopLimit = after(pollLimit, () => current.abort());
    let delay = failedPoll;
    try {
      delay = await poll(current.signal);
    } catch (error) {
      if (!closed) {
        options.depth();
        options.state({
          ready: false,
          connected: false,
          degraded: true,
          action: failureOf(error).action,
          message: current.signal.aborted
            ? 'Délai de réception du flux dépassé.'
            : messageOf(error, 'Flux graphique indisponible.'),
        });
      }
    } finally {
      stopLimit();
      if (!closed) cancelPoll = after(delay, () => void run());
    }
  }

  void run();
  return {
    close() {
      closed = true;
      cancelPoll();
      controller?.abort();
      recovery.drop();
    },
  };
}
