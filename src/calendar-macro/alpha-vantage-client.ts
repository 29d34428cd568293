import { hour, minute } from '../market-time/time/clock';
import { pause, untilAborted } from '../shell/abortable';
import { endpoints } from '../shell/endpoints';
import { host, type StorageArea } from '../shell/host';
import { withLock } from '../shell/locks';
import { anonymous } from '../shell/net/request';
import { retryAfter } from '../shell/net/retry-after';
import { ServiceError } from '../shell/net/service-error';
import { after } from '../shell/worker-clock';

/** The query of a request, in order; absent values are left out. */
export type AlphaVantageParams = Record<string, string | number | boolean | null | undefined>;

/** How a request is made. */
export interface AlphaVantageOptions {
  /** The trader's key, or what gives it when the request's turn comes. */
  credential?: string | (() => string | undefined | Promise<string | undefined>);
  signal?: AbortSignal;
  /** How long the request may take with all its waiting, in ms. */
  timeout?: number;
  /** The least gap after the request before it, in ms. */
  spacingMs?: number;
  storage?: StorageArea;
}

/** What all windows know of the requests made so far. */
interface Budget {
  last: number;
  blockedUntil: number;
}

const budgetKey = 'alphaVantageRequestBudgetV1';

/** Serves where the storage holds no budget. */
let known: Budget = { last: 0, blockedUntil: 0 };

async function readBudget(storage: StorageArea): Promise<Budget> {
  const stored = (await storage.get(budgetKey).catch(() => ({}) as Record<string, unknown>))[budgetKey];
  const { last, blockedUntil } = (stored ?? {}) as Partial<Budget>;
  return Number.isFinite(last) && Number.isFinite(blockedUntil)
    ? { last: last!, blockedUntil: blockedUntil! }
    : known;
}

async function writeBudget(storage: StorageArea, budget: Budget): Promise<void> {
  known = budget;
  await storage.set({ [budgetKey]: budget });
}

// The quota comes first: the service's quota messages recommend its premium plan.
const refusals: [words: RegExp, refuse: (now: number) => ServiceError][] = [
  [
    /quota|rate.?limit|call frequency|requests? per|daily.{0,30}limit|too many requests/is,
    now =>
      new ServiceError(
        'quota',
        'Quota Alpha Vantage atteint. Les données mémorisées restent disponibles ; réessaie après le rétablissement du quota.',
        { retryAt: now + hour },
      ),
  ],
  [
    /invalid.{0,30}api.?key|api.?key.{0,30}(invalid|incorrect|missing)|authentication|unauthorized|claim.{0,20}(free )?api.?key/is,
    () =>
      new ServiceError('rights', 'Clé Alpha Vantage refusée ou absente. Vérifie la clé dans Alpha Vantage.', {
        code: 'key',
      }),
  ],
  [
    /premium|subscription|subscribe|entitlement/i,
    () =>
      new ServiceError(
        'rights',
        'Cette donnée nécessite les droits Alpha Vantage Premium. Vérifie les accès associés à ta clé.',
        { code: 'premium' },
      ),
  ],
  [
    /^/,
    () =>
      new ServiceError(
        'invalid',
        'Alpha Vantage n’a pas fourni les données demandées. Vérifie la fonction et le symbole.',
      ),
  ],
];

/** Tells what an answer that carries a message instead of data means; undefined for an answer without a message. */
export function alphaVantageError(payload: unknown, now = Date.now()): ServiceError | undefined {
  const answer = (payload ?? {}) as Record<string, unknown>;
  const message = answer.Information || answer.Note || answer['Error Message'];
  if (!message) return undefined;
  return refusals.find(([words]) => words.test(String(message)))![1](now);
}

function parseAnswer(text: string): unknown {
  let payload: unknown;
  try {
    payload = JSON.parse(text);
  } catch {
    throw new ServiceError('invalid', 'Réponse Alpha Vantage illisible.');
  }
  const error = alphaVantageError(payload);
  if (error) throw error;
  return payload;
}

/** A spent quota in the place of a table: the word "Information", a letter a column, under the usual header. */
const spelledNotice = /^[^\n]*\n\s*I,n,f,o(?:,[a-z])*\s*$/;

function parseTable(text: string): string {
  if (spelledNotice.test(text)) throw alphaVantageError({ Information: 'quota' });
  if (!text.trimStart().startsWith('{')) return text;
  parseAnswer(text);
  throw new ServiceError('invalid', 'Alpha Vantage n’a pas fourni de fichier CSV.');
}

function refuseStatus({ status, headers }: Response): void {
  if (status === 429) {
    const wait = retryAfter(headers);
    throw new ServiceError('quota', 'Quota Alpha Vantage atteint. Les données mémorisées sont conservées.', {
      retryAt: Date.now() + (wait ? Math.max(minute, wait) : hour),
    });
  }
  if (status < 200 || status > 299) {
    const kind = status === 401 || status === 403 ? 'rights' : 'network';
    throw new ServiceError(kind, `Alpha Vantage indisponible (HTTP ${status}).`);
  }
}

function address(params: AlphaVantageParams, key: string): string {
  const url = new URL(`${endpoints.alphaVantage.url}/query`);
  for (const [name, value] of Object.entries(params))
    if (value !== undefined && value !== null && name !== 'apikey') url.searchParams.set(name, String(value));
  url.searchParams.set('apikey', key);
  return url.href;
}

/** Waits for the moment at which a request may leave; gives the key that it leaves with. */
async function takeTurn(
  { credential, spacingMs = 2000 }: AlphaVantageOptions,
  storage: StorageArea,
  signal: AbortSignal,
): Promise<string> {
  const key = typeof credential === 'function' ? await credential() : credential;
  if (typeof key !== 'string' || !key.trim())
    throw new ServiceError('rights', 'Configure ta clé dans Alpha Vantage pour charger ces données.', {
      code: 'key',
    });

  const { last, blockedUntil } = await readBudget(storage);
  if (blockedUntil > Date.now())
    throw new ServiceError(
      'quota',
      'Quota Alpha Vantage atteint. Chargement suspendu ; les données mémorisées sont conservées.',
      { retryAt: blockedUntil },
    );
  // After a clock that was set back the last request seems to lie ahead: the gap is then the longest wait.
  const spacing = Number.isFinite(spacingMs) ? Math.max(0, spacingMs) : 2000;
  await pause(Math.min(spacing, last + spacing - Date.now()), signal);
  await writeBudget(storage, { last: Date.now(), blockedUntil: 0 }).catch(() => {
    throw new ServiceError('storage', 'Enregistrement local impossible ; requête Alpha Vantage non envoyée.');
  });
  signal.throwIfAborted();
  return key.trim();
}

async function exchange(url: string, signal: AbortSignal): Promise<string> {
  let response: Response;
  try {
    response = await fetch(url, {
      ...anonymous,
      signal,
    });
  } catch {
    signal.throwIfAborted();
    throw new ServiceError(
      'network',
      'Connexion Alpha Vantage impossible. Vérifie Internet et l’autorisation du fournisseur.',
    );
  }
  refuseStatus(response);
  try {
    return await response.text();
  } catch {
    signal.throwIfAborted();
    throw new ServiceError('invalid', 'Réponse Alpha Vantage illisible.');
  }
}

async function request<Body>(
  params: AlphaVantageParams,
  options: AlphaVantageOptions,
  parse: (text: string) => Body,
): Promise<Body> {
  const { timeout = 20_000, storage = host().storage.local } = options;
  const late = new AbortController();
  const stopClock = after(timeout, () =>
    late.abort(new DOMException('Délai Alpha Vantage dépassé.', 'TimeoutError')),
  );
  const signal = options.signal ? AbortSignal.any([options.signal, late.signal]) : late.signal;

  async function work(): Promise<Body> {
    const key = await takeTurn(options, storage, signal);
    try {
      return parse(await exchange(address(params, key), signal));
    } catch (error) {
      if (error instanceof ServiceError && error.retryAt)
        await writeBudget(storage, { last: known.last, blockedUntil: error.retryAt }).catch(() => {});
      throw error;
    }
  }
  try {
    // The locks serve first come, first served, also within this window.
    return await withLock('quorvantelis-alpha-requests', () => untilAborted(work(), signal), { signal });
  } finally {
    stopClock();
  }
}

/**
 * Makes one request and gives the parsed answer, whose shape the caller has to check. Requests of all windows leave one
 * at a time; a failure is a `ServiceError`, or the signal's reason.
 */
export function alphaVantageJson(
  params: AlphaVantageParams,
  options: AlphaVantageOptions = {},
): Promise<unknown> {
  return request(params, options, parseAnswer);
}

/** Like `alphaVantageJson`, for the functions that answer with a CSV file: gives its text. */
export function alphaVantageText(
  params: AlphaVantageParams,
  options: AlphaVantageOptions = {},
): Promise<string> {
  return request(params, options, parseTable);
}

/** Lets requests leave again before a quota's time is over: after a new key, or when the trader insists. */
export async function resetAlphaVantageLimit({ storage = host().storage.local } = {}): Promise<void> {
  known = { ...known, blockedUntil: 0 };
  const { last } = await readBudget(storage);
  await writeBudget(storage, { last: Math.max(last, known.last), blockedUntil: 0 });
}
