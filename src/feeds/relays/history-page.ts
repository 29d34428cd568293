/*
 * Polls a local relay for one page of candles until the page is delivered, a failure is final or
 * the time runs out. The request is checked first; then each turn of the loop reads the relay
 * code, asks, and sorts the answer in a fixed order: extended hours, outdated relay, refused code,
 * reported error, identity of the page, pending. Starting and updating the relay are each tried
 * once at most per read, tracked by two flags local to that read. A delivered page is returned
 * with its candles filtered, freed of duplicates and sorted.
 */
import { soundPrices } from '../../market-time/candles/bars';
import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import { pause } from '../../shell/abortable';
import {
  type ConfirmedMicroFuture,
  confirmedMicroChartInstrument,
  type IbkrContractRow,
  ibkrChartFutureSymbol,
  ibkrNanoChartSymbol,
} from './ibkr-contracts';
import { equityConId } from './ibkr-equities';
import type { MicroChartTransport } from './micro-transport';
import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from './relay-error';
import { askRelay, errorText, ibkrPorts, ibkrRelayCode, type RelayRequest, readRecord } from './relay-http';
import { ibkrRelayOutdated, relayVersions, relayVersionText } from './relay-versions';

/** Where a relay takes its candles from. */
export type HistorySource = 'chart' | 'replay' | 'mini' | 'daily-contract' | 'daily-continuous';

/** One page of candles as an IBKR relay answers it. */
export interface RelayHistoryPage
  extends Partial<ConfirmedMicroFuture>,
    Partial<Pick<IbkrContractRow, 'secType' | 'currency' | 'exchange'>> {
  provider: string;
  symbol: string;
  frame: string;
  /** Every candle starts before it. */
  before: number;
  source?: string;
  /**
   * An `extended` page is accepted only when the request asked for extended hours, and such a
   * request accepts no other.
   */
  hours?: string;
  /** TWS has not delivered the candles yet. */
  pending?: boolean;
  /** The resolved contract. */
  contract?: string;
  bars: Bar[];
  /** Nothing older exists. */
  complete?: boolean;
  nextBefore?: number;
  /** The stretch of time that the page covers: its start and its length. */
  start?: number;
  period?: number;
  /** The earliest time for which IBKR has candles. */
  availableFrom?: number;
  delayed?: boolean;
  regularHours?: TradingHours;
  extendedHours?: TradingHours;
  relayVersion?: string;
  readOnly?: boolean;
  /**
   * A text here fails the read whatever the status is, even for a page marked as pending.
   */
  error?: string;
  /**
   * Takes precedence over a number written in the error text.
   */
  brokerCode?: number;
  retryAfterMs?: number;
}

/** Which candles are asked for. */
export interface RelayHistoryRequest {
  symbol: string;
  frame: string;
  /**
   * Exclusive: a candle that starts at this time is left out.
   */
  before: number;
  /**
   * Inclusive. On a replay request it also makes the reader insist that the page names its source.
   */
  from?: number;
  source: HistorySource;
  count?: number;
  signal: AbortSignal;
  /** With the hours before and after the regular session of a stock. */
  extended?: boolean;
}

/** What may help a read along. Each helper is used once at most in one read. */
export interface HistoryPageOptions {
  microTransport?: MicroChartTransport;
  /** The read-only relay of the replays; pages of the source "replay" then come from it. */
  replayRelay?: { code: string };
  updateIbkrRelay?(code: string): Promise<unknown>;
  /**
   * `force` is false after a connection failure and true when the code is missing or refused.
   */
  startIbkrRelay?(options: { force: boolean }): Promise<unknown>;
  /** Runs just before an update. */
  onUpdate?(): void;
  /** Gives up at once while an old relay still looks for the contract. */
  stopIfUnbound?: boolean;
}

const readLimit = 45_000;
/**
 * Limits a single attempt, so that one hanging request can't use up the whole read.
 */
const requestLimit = 4500;
const second = 1000;
/**
 * Compared word for word with the relay's error text in `isOutdated`, so it has to stay identical
 * to what the relay sends.
 */
const unknownHistory = 'Instrument ou unité d’historique IBKR invalide.';

/** The relay does not serve the hours around the regular session. */
export const ibkrExtendedHistoryUnavailable = (): RelayError =>
  new RelayError('Les heures étendues exigent le relais IBKR 2.20.541 ou plus récent.', {
    kind: 'equity-extended-unavailable',
    action: 'update-extended',
  });

const isSecondReplay = ({ source, frame }: RelayHistoryRequest) => source === 'replay' && frame === '1s';
const isRanged = ({ source, from }: RelayHistoryRequest) => source === 'replay' && from !== undefined;

/**
 * Rejects requests that no relay could answer, before anything is sent. A replay by the second
 * needs both bounds, each a multiple of 1000 ms, with `from` below `before`: 5000 to 8000 passes,
 * while 5500 to 8000 or a missing `from` fails.
 */
function checkRequest(request: RelayHistoryRequest): void {
  const { symbol, frame, source, extended, from, before } = request;
  const hasExtendedHours =
    equityConId(symbol) !== undefined && frame !== '1d' && (source === 'chart' || source === 'replay');
  if (extended && !hasExtendedHours)
    throw new RelayError(
      'Les heures étendues IBKR sont réservées à l’historique intrajournalier des actions et FNB.',
    );
  const isWholeSecond = (time: number | undefined) => Number.isSafeInteger(time) && time! % second === 0;
  if (isSecondReplay(request) && !(isWholeSecond(from) && isWholeSecond(before) && from! < before))
    throw new RelayError('Plage de Replay IBKR de 1 seconde invalide.');
}

type Answer = Partial<RelayHistoryPage>;

/** A page of an older relay that names its dated contract and no source. */
function isLegacyPage({ symbol, frame, before }: RelayHistoryRequest, page: Answer): boolean {
  return (
    frame === '1m' &&
    /^M?NQ[HMUZ]\d{2}$/.test(symbol) &&
    page.source === undefined &&
    page.contract === symbol &&
    page.symbol === symbol &&
    page.frame === frame &&
    page.before === before
  );
}

/** Whether an answer shows a relay that is too old for the request. */
function isOutdated(request: RelayHistoryRequest, status: number, page: Answer): boolean {
  const { source, frame } = request;
  if (isUnknownRoute(status)) return true;
  // Sources other than `chart` and `mini` may be unknown to an older relay. For those two the same
  // text stays an ordinary error and is told as such.
  if (source !== 'chart' && source !== 'mini' && status === 400 && page.error === unknownHistory) return true;
  if (!isRanged(request) || status !== 200 || page.provider !== 'IBKR') return false;
  if (isLegacyPage(request, page)) return false;
  // A ranged replay page must echo its source, and for seconds its frame too; otherwise the relay
  // may have answered with other candles than those asked for.
  return page.source !== source || (isSecondReplay(request) && page.frame !== frame);
}

/**
 * Takes the broker's code from the field, or else from the text: "Historique IBKR · 162 · …" gives
 * 162. Without either, `Number(undefined)` is NaN, which `|| undefined` turns into no code, as it
 * does with 0. The relay's pause is passed on only if the caller allows it and it is a positive
 * whole number.
 */
function pageFailure(message: string, page: Answer, status: number, tellsPause: boolean): RelayError {
  const written = /^historique ibkr\s*·\s*(\d+)/i.exec(message)?.[1];
  const brokerCode = Number.isInteger(page.brokerCode) ? page.brokerCode : Number(written);
  const { retryAfterMs } = page;
  return new RelayError(message, {
    status,
    brokerCode: brokerCode || undefined,
    retryAfterMs:
      tellsPause && Number.isSafeInteger(retryAfterMs) && retryAfterMs! > 0 ? retryAfterMs : undefined,
  });
}

function isPageOf(request: RelayHistoryRequest, page: Answer): page is Answer & { before: number } {
  const { symbol, frame, before, extended } = request;
  return (
    page.provider === 'IBKR' &&
    page.symbol === symbol &&
    page.frame === frame &&
    (extended || page.hours !== 'extended') &&
    Number.isSafeInteger(page.before) &&
    (isSecondReplay(request) ? page.before === before : page.before! <= before)
  );
}

/** The sound candles of a page in rising time, one for each start. */
function soundBars(request: RelayHistoryRequest, { bars, before }: Answer & { before: number }): Bar[] {
  if (!Array.isArray(bars)) throw new RelayError('Bougies historiques IBKR manquantes.');
  const bySecond = isSecondReplay(request);
  const found = new Map<number, Bar>();
  for (const bar of bars as (Bar | null)[]) {
    if (!bar || !Number.isFinite(bar.time) || !soundPrices(bar)) continue;
    const { time, v } = bar;
    // Measured against the end that the page itself states, which may lie before the requested
    // one.
    if (time >= before || time < (request.from ?? Number.NEGATIVE_INFINITY)) continue;
    const isWhole = Number.isSafeInteger(time) && time % second === 0 && time + second <= request.before;
    // A candle of one second must start on a whole second and end by the requested `before`: with
    // 11 000 as the end, 10 000 stays. It also needs a volume, where 0 is fine and a missing one
    // is not.
    if (bySecond && !(isWhole && Number.isFinite(v) && v! >= 0)) continue;
    // A later candle with the same start replaces the earlier one but keeps its place in the map;
    // the sort below sets the order.
    found.set(time, bar);
  }
  return [...found.values()].sort((a, b) => a.time - b.time);
}

/**
 * Lets other symbols through untouched. The bare root NNQ accepts whichever contract the page
 * confirms, while a dated nano symbol must be the confirmed one. Either way the page must come
 * from a read-only relay.
 */
function checkNano({ symbol }: RelayHistoryRequest, page: Answer): void {
  if (!ibkrNanoChartSymbol(symbol)) return;
  const confirmed = page.readOnly === true && confirmedMicroChartInstrument('NNQ', page);
  if (!confirmed || (symbol !== 'NNQ' && confirmed.contractSymbol !== symbol))
    throw new RelayError(`IBKR n’a pas confirmé l’échéance NNQ demandée (${symbol}).`);
}

/**
 * A version that can't be read counts as old.
 */
const isOldRelay = (version: unknown) =>
  !relayVersionText(version) || ibkrRelayOutdated(version, relayVersions.boundPages);

/**
 * Reads one page of candles from a local IBKR relay. It waits while TWS prepares the page, and starts or updates the
 * relay where it can, all within 45 s.
 */
export async function readIbkrHistoryPage(
  request: RelayHistoryRequest,
  options: HistoryPageOptions = {},
): Promise<RelayHistoryPage> {
  checkRequest(request);
  const { symbol, frame, before, from, source, count, signal, extended } = request;
  const { microTransport, updateIbkrRelay, startIbkrRelay } = options;
  const replayRelay = source === 'replay' ? options.replayRelay : undefined;
  // The dedicated replay relay goes before the micro transport, which serves only future symbols.
  const usesMicro = !replayRelay && microTransport !== undefined && ibkrChartFutureSymbol(symbol);
  const ask: RelayRequest = usesMicro ? microTransport.request : askRelay;
  const query = { symbol, frame, before, source, hours: extended ? 'extended' : undefined, from, count };
  const deadline = Date.now() + readLimit;
  let started = false;
  let updated = false;

  // Starts the relay by force, or fails with `message` if there is no helper or a start was
  // already tried in this read. After it returns, the caller has to go round the loop again to ask
  // with the new state.
  async function restart(message: string, status?: number): Promise<void> {
    if (!startIbkrRelay || started) throw new RelayError(message, { status });
    started = true;
    await startIbkrRelay({ force: true });
    await pause(500, signal);
  }

  while (Date.now() < deadline) {
    signal.throwIfAborted();
    // Read again on each turn, so a code stored by a restart or an update is picked up.
    const code = replayRelay?.code ?? (await ibkrRelayCode());
    if (!code && !usesMicro) {
      await restart('Connecte le relais dans Comptes IBKR pour ouvrir l’historique.');
      continue;
    }

    let answer: Response;
    try {
      answer = await ask({
        port: replayRelay ? ibkrPorts.replay : ibkrPorts.main,
        path: '/ibkr-history',
        query,
        code,
        signal: AbortSignal.any([signal, AbortSignal.timeout(requestLimit)]),
      });
    } catch (error) {
      // Tells the caller's own abort apart from a timeout or lost connection: the first ends the
      // read, the others may be tried again.
      signal.throwIfAborted();
      if (replayRelay)
        throw new RelayError('Le relais IBKR dédié au Replay ne répond plus.', { kind: 'replay-connection' });
      if (failureOf(error).action === 'micro-retry') throw error;
      if (!usesMicro && startIbkrRelay && !started) {
        // Shares its flag with `restart`, so a code refused later in this read can't cause a
        // second start.
        started = true;
        await startIbkrRelay({ force: false });
      }
      // Without a start helper the read still keeps asking until the deadline, in case the relay
      // comes back.
      await pause(1100, signal);
      continue;
    }
    // A body that yields no record becomes an empty page, so the status alone can still decide
    // below.
    const page: Answer = (await readRecord<RelayHistoryPage>(answer)) ?? {};
    signal.throwIfAborted();
    const { status, ok } = answer;

    // Comes before the check for an old relay, so a request for extended hours fails with its own
    // action and does not trigger the update helper.
    if (extended && (isUnknownRoute(status) || (ok && page.hours !== 'extended')))
      throw ibkrExtendedHistoryUnavailable();
    const outdated = isOutdated(request, status, page);
    if (outdated && !replayRelay && !usesMicro && updateIbkrRelay && !updated) {
      options.onUpdate?.();
      // The code is present here: without one, only the micro transport gets past the check above,
      // and that is excluded from updates.
      await updateIbkrRelay(code!);
      updated = true;
      await pause(600, signal);
      continue;
    }
    if (isRefusedCode(status)) {
      if (replayRelay)
        throw new RelayError('La session du relais Replay IBKR doit être renouvelée.', {
          kind: 'replay-connection',
        });
      await restart('Reconnecte le relais dans Comptes IBKR.', status);
      continue;
    }
    // Reached when an update is impossible or has not helped.
    if (outdated)
      throw new RelayError(
        replayRelay
          ? 'Le relais dédié ne fournit pas cet historique. Installe la dernière version de Quorvantelis.'
          : 'Le relais IBKR actif ne fournit pas encore cet historique.',
        { kind: 'history-route' },
      );
    const failure = errorText(page);
    if (failure) throw pageFailure(failure, page, status, isSecondReplay(request) || Boolean(replayRelay));
    // Pending pages are checked too, so the read does not wait on an answer about another symbol
    // or frame.
    if (!ok || !isPageOf(request, page)) throw new RelayError('Réponse d’historique IBKR invalide.');
    if (!page.pending) {
      checkNano(request, page);
      return { ...(page as RelayHistoryPage), bars: soundBars(request, page) };
    }
    // Replays are exempt, as is a relay recent enough to report its version as current for bound
    // pages.
    const isUnbound = page.conId === undefined && source !== 'replay' && isOldRelay(page.relayVersion);
    if (options.stopIfUnbound && isUnbound)
      throw new RelayError('Le relais IBKR attend le contrat du graphique.', { kind: 'unbound' });
    await pause(replayRelay ? 250 : 850, signal);
  }
  // The deadline has passed, whether TWS kept the page pending or the relay never answered.
  throw new RelayError(
    'TWS n’a pas retourné l’historique dans le délai prévu. Vérifie sa connexion et réessaie.',
  );
}
