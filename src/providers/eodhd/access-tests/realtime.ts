/*
 * Opens a WebSocket to EODHD, subscribes to one stock and reports what the key is allowed to
 * receive. One promise carries the run: messages become rows, rows become samples, and a third
 * trade, a closing, an error, an interruption or the clock settles it. The handlers and the final
 * result share `authorized` and `samples`, so the result reflects what came before the end.
 * However the run ends, the clock, the listeners and the socket are released.
 */
import { minute } from '../../../market-time/time/clock';
import { endpoints } from '../../../shell/endpoints';
import { ServiceError } from '../../../shell/net/service-error';
import { fieldsOf } from '../../../shell/values/records';
import { after } from '../../../shell/worker-clock';
import { isUsableKey } from '../access';
import { type Fields, present, requireRosterSymbol } from '../answers';

/** One trade that the test received. */
export interface RealtimeTradeSample {
  symbol: string;
  price: number;
  time: number;
  size?: number;
  marketStatus: unknown;
  source: string;
  /**
   * Judged once, when the trade arrives; it doesn't age with the sample.
   */
  fresh: boolean;
}

/** What the socket has shown of the trader's rights. */
export interface RealtimeResult {
  state: 'verified' | 'limited';
  message: string;
  authorized: boolean;
  samples: RealtimeTradeSample[];
}

const enoughTrades = 3;

/**
 * A message may hold one record or a list; `flat` makes a list of both. Text that isn't JSON gives
 * no rows, so it is skipped and the test goes on.
 */
function rowsOf(data: unknown): Fields[] {
  try {
    return [JSON.parse(String(data))].flat().map(fieldsOf);
  } catch {
    return [];
  }
}

/**
 * Times are in milliseconds: 1,756,728,000, a time in seconds, falls below 1e12 and is refused. A
 * trade may lie up to a minute ahead of the local clock. One that is 120,000 ms old is still
 * fresh, one of 120,001 ms is not.
 */
function tradeOf({ s, p, t, v, ms }: Fields, symbol: string, now: number): RealtimeTradeSample | undefined {
  const isPriced = typeof p === 'number' && p > 0;
  if (s !== symbol || !isPriced || typeof t !== 'number' || t < 1e12 || t > now + minute) return undefined;
  const size = typeof v === 'number' ? v : undefined;
  const fresh = now - t <= 2 * minute;
  return present({ symbol, price: p, time: t, size, marketStatus: ms, source: 'EODHD · Cboe EDGX', fresh });
}

function openSocket(token: string | undefined): WebSocket {
  if (!token) throw new ServiceError('rights', 'Enregistre ta clé EODHD dans API Data.');
  if (!isUsableKey(token)) throw new ServiceError('rights', 'Clé EODHD invalide.');
  try {
    return new WebSocket(`${endpoints.eodhdRealtime.url}/ws/us?api_token=${encodeURIComponent(token)}`);
  } catch {
    throw new ServiceError('network', 'Connexion WebSocket EODHD indisponible.');
  }
}

function timeoutText(authorized: boolean, received: number): string {
  if (received) return 'Messages reçus ; fraîcheur indiquée par cotation.';
  return authorized
    ? 'Accès autorisé, aucune transaction reçue pendant le test de 20 s. Vérifie la séance et la liquidité.'
    : 'Aucune autorisation ni cotation reçue pendant le test.';
}

/** Listens to a stock's trades until three have come or the time is over. */
export async function testEodhdRealtime(
  symbol: string,
  { token, signal, timeoutMs = 20_000 }: { token?: string; signal: AbortSignal; timeoutMs?: number },
): Promise<RealtimeResult> {
  requireRosterSymbol(symbol);
  const interruption = new DOMException('Test temps réel interrompu.', 'AbortError');
  // A signal that is already aborted fires no further event, so the listener below would miss it.
  if (signal.aborted) throw interruption;
  const socket = openSocket(token);
  const samples: RealtimeTradeSample[] = [];
  const listening = new AbortController();
  let authorized = false;
  let stopClock = () => {};

  const ending = new Promise<string>((end, fail) => {
    function subscribe(): void {
      // Set before sending, so that a second status 200 doesn't subscribe again.
      authorized = true;
      try {
        socket.send(JSON.stringify({ action: 'subscribe', symbols: symbol }));
      } catch {
        fail(new ServiceError('network', 'Souscription de test EODHD impossible.'));
      }
    }
    function take(row: Fields): void {
      // A row without a status gives NaN, which fails both comparisons below, so it is taken as a
      // possible trade.
      const code = Number(row.status_code ?? row.status);
      const trade = tradeOf(row, symbol, Date.now());
      // A refusal comes before all else. `push` returns the new length, so the third trade ends
      // the test; the length check keeps out further rows of the same message.
      if (code >= 400)
        fail(new ServiceError('rights', 'Accès au flux temps réel EODHD refusé ou symbole non autorisé.'));
      else if (code === 200 && !authorized) subscribe();
      else if (trade && samples.length < enoughTrades && samples.push(trade) === enoughTrades)
        end('Transactions reçues de Cboe EDGX ; ce flux ne représente pas le marché consolidé SIP.');
    }
    const broken = new ServiceError(
      'network',
      'Connexion au WebSocket EODHD impossible. Vérifie l’accès temps réel et les permissions.',
    );
    // One abort removes all four listeners, the one on the caller's signal included.
    const until = { signal: listening.signal };
    socket.addEventListener('message', ({ data }) => rowsOf(data).forEach(take), until);
    socket.addEventListener('error', () => fail(broken), until);
    socket.addEventListener('close', () => end('Connexion de test fermée par le fournisseur.'), until);
    signal.addEventListener('abort', () => fail(interruption), until);
    stopClock = after(timeoutMs, () => end(timeoutText(authorized, samples.length)));
  });

  try {
    // A closing or the end of the time still leads to a result with the samples so far; an error,
    // a refusal or an interruption throws and gives none.
    const message = await ending;
    return {
      state: samples.some(({ fresh }) => fresh) ? 'verified' : 'limited',
      message,
      authorized,
      samples,
    };
  } finally {
    stopClock();
    listening.abort();
    socket.close();
  }
}
