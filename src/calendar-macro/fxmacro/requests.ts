import { pause } from '../../shell/abortable';
import { endpoints } from '../../shell/endpoints';
import { withLock } from '../../shell/locks';
import { isTimeout } from '../../shell/net/failures';
import { request } from '../../shell/net/request';
import { retryAfter } from '../../shell/net/retry-after';
import { ServiceError, type ServiceErrorKind } from '../../shell/net/service-error';
import type { BulkArea } from '../../shell/storage/bulk-area';
import { isNumber, isRow, plainText, utcDate } from './answer-values';
import type { FxQuery } from './datasets';

/** What all windows know of the requests made so far. */
interface FxRequestBudget {
  /** The UTC date that the count belongs to. */
  date: string;
  /** Requests without a key on that date. */
  count: number;
  last: number;
  blockedUntil: number;
}

const fxMacroBudgetKey = 'fxMacroDataBudgetV1';

const publicLimit = 100;
const spacing = 350;
const requestLimit = 20_000;

/** What one user of the service says and does when it is refused. */
export interface FxRefusals {
  /** While a block is in force. */
  blocked: string;
  /** After the last request that a day has without a key. */
  publicLimit: string;
  /** How long a refusal blocks, in ms, by the wait that the service asks for. */
  blockFor(asked: number | undefined): number;
}

/** Who asks. */
export interface FxRequestOptions {
  /** The trader's key; empty for the public access. */
  token: string;
  signal?: AbortSignal;
}

/** The requests of one user of the service. */
export interface FxRequests {
  /** Gives the parsed answer; with `unlessSame` from memory when the service says that nothing has changed. */
  get(path: string, query: FxQuery, options: FxRequestOptions & { unlessSame?: boolean }): Promise<unknown>;
  /** Opens the event stream after an event; gives the open answer, which the signal ends. */
  open(path: string, query: FxQuery, options: FxRequestOptions & { lastEventId: string }): Promise<Response>;
}

function readBudget(stored: unknown): FxRequestBudget | undefined {
  if (!isRow(stored)) return undefined;
  const { date, count, last, blockedUntil } = stored;
  if (typeof date !== 'string' || !isNumber(last) || !isNumber(blockedUntil)) return undefined;
  if (!Number.isSafeInteger(count) || (count as number) < 0) return undefined;
  return { date, count: count as number, last, blockedUntil };
}

const keyHeader = (token: string): Record<string, string> => (token ? { 'X-API-Key': token } : {});

/** How long the next request has to wait. After a clock that was set back the last one seems to lie ahead. */
const gapAfter = (last: number) => Math.min(spacing, last + spacing - Date.now());

function refusalKind(status: number): ServiceErrorKind {
  if (status === 401 || status === 403) return 'rights';
  return [400, 404, 422].includes(status) ? 'invalid' : 'network';
}

function address(path: string, query: FxQuery): string {
  const url = new URL(endpoints.fxMacroData.url + path);
  for (const [name, value] of Object.entries(query))
    if (value !== undefined && value !== '') url.searchParams.set(name, String(value));
  return url.href;
}

/**
 * Requests to FXMacroData. Those of all windows leave one at a time, with a gap between them, and share one daily count
 * and one block. A failure is a `ServiceError`, or the signal's reason.
 */
export function createFxRequests(storage: BulkArea, refusals: FxRefusals): FxRequests {
  /** Serves where the storage doesn't. */
  let budget: FxRequestBudget = { date: '', count: 0, last: 0, blockedUntil: 0 };
  /** The latest answers of one key, by address. */
  const answers = new Map<string, { tag: string; text: string }>();
  let answersToken = '';

  async function writeBudget(change: Partial<FxRequestBudget>): Promise<void> {
    budget = { ...budget, ...change };
    await storage.set({ [fxMacroBudgetKey]: budget }).catch(() => {});
  }

  /** Waits until a request may leave and counts it. */
  async function takeTurn({ token, signal }: FxRequestOptions): Promise<void> {
    const stored = await storage.get(fxMacroBudgetKey).catch(() => ({}) as Record<string, unknown>);
    budget = readBudget(stored[fxMacroBudgetKey]) ?? budget;
    await pause(gapAfter(budget.last), signal);

    const now = Date.now();
    const date = utcDate(now);
    if (budget.date !== date) budget = { ...budget, date, count: 0, blockedUntil: 0 };
    if (budget.blockedUntil > now)
      throw new ServiceError('quota', refusals.blocked, { retryAt: budget.blockedUntil });
    if (!token && budget.count >= publicLimit) throw new ServiceError('quota', refusals.publicLimit);
    await writeBudget({ count: budget.count + (token ? 0 : 1), last: now });
    signal?.throwIfAborted();
  }

  async function heedLimits({ status, ok, headers }: Response): Promise<void> {
    if (status === 429) {
      const retryAt = Date.now() + refusals.blockFor(retryAfter(headers));
      await writeBudget({ blockedUntil: retryAt });
      throw new ServiceError('quota', 'Quota FXMacroData atteint ; cache conservé.', { retryAt });
    }
    const reset = Number(headers.get('RateLimit-Reset'));
    if (headers.get('RateLimit-Remaining') === '0' && reset > 0 && Number.isFinite(reset))
      await writeBudget({ blockedUntil: Date.now() + reset * 1000 });
    if (!ok && status !== 304)
      throw new ServiceError(refusalKind(status), `FXMacroData indisponible (HTTP ${status}).`);
  }

  async function exchange<Value>(
    url: string,
    headers: Record<string, string>,
    signal: AbortSignal | undefined,
    read: (response: Response) => Promise<Value>,
  ): Promise<Value> {
    // With the browser's own `fetch` the signal still ends a stream after its head.
    const options = {
      fetcher: fetch,
      headers: { Accept: 'application/json', ...headers },
      signal,
      timeout: requestLimit,
    };
    try {
      return await request(url, options, async response => {
        await heedLimits(response);
        return read(response);
      });
    } catch (error) {
      signal?.throwIfAborted();
      if (isTimeout(error)) throw new ServiceError('network', 'Délai FXMacroData dépassé.');
      if (error instanceof ServiceError) throw error;
      throw new ServiceError(
        'network',
        'Connexion FXMacroData impossible. Vérifie Internet et l’autorisation du fournisseur.',
      );
    }
  }

  /** Makes a request when its turn has come; the next one waits for its end, or only for the gap after it. */
  function inTurn<Value>(
    options: FxRequestOptions,
    send: () => Promise<Value>,
    { toTheEnd }: { toTheEnd: boolean },
  ): Promise<Value> {
    return new Promise((resolve, reject) => {
      const turn = async () => {
        await takeTurn(options);
        const answered = send().then(resolve, reject);
        if (toTheEnd) await answered;
        // Another window may not see at once what this one has stored: the gap ends before its turn begins.
        await pause(gapAfter(budget.last));
      };
      withLock('quorvantelis-fxmacrodata-requests', turn, { signal: options.signal }).catch(reject);
    });
  }

  function keepAnswer(url: string, tag: string, text: string): void {
    answers.delete(url);
    answers.set(url, { tag, text });
    const [oldest] = answers.keys();
    if (answers.size > 80) answers.delete(oldest);
  }

  /** Gives the latest answer of an address when it is one to the same key. */
  function knownAnswer(url: string, token: string) {
    if (answersToken !== token) answers.clear();
    answersToken = token;
    return answers.get(url);
  }

  return {
    get(path, query, { unlessSame = false, ...options }) {
      const { token, signal } = options;
      const url = address(path, query);
      const send = () => {
        const known = unlessSame ? knownAnswer(url, token) : undefined;
        const headers = { ...keyHeader(token), ...(known && { 'If-None-Match': known.tag }) };
        return exchange(url, headers, signal, async response => {
          const isSame = known && response.status === 304;
          const text = isSame ? known.text : await response.text();
          const tag = response.headers.get('ETag');
          let body: unknown;
          try {
            body = JSON.parse(text);
          } catch {
            throw new ServiceError('invalid', 'Réponse JSON FXMacroData illisible.');
          }
          if (unlessSame && tag) keepAnswer(url, tag, text);
          return body;
        });
      };
      return inTurn(options, send, { toTheEnd: true });
    },
    open(path, query, { lastEventId, ...options }) {
      const headers = {
        ...keyHeader(options.token),
        Accept: 'text/event-stream',
        ...(lastEventId && { 'Last-Event-ID': lastEventId }),
      };
      const send = () => exchange(address(path, query), headers, options.signal, async response => response);
      // A stream may take its time to begin: the others go on.
      return inTurn(options, send, { toTheEnd: false });
    },
  };
}

/** The trader's key, trimmed; empty without one. Fails on one that can't be sent. */
export async function readToken(
  credential: string | (() => string | Promise<string>) | undefined,
): Promise<string> {
  const token = plainText(typeof credential === 'function' ? await credential() : credential).trim();
  if (/[\r\n]/.test(token)) throw new ServiceError('rights', 'Clé FXMacroData invalide.');
  return token;
}
