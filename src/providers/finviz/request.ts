import { isTimeout } from '../../shell/net/failures';
import { limitedBody, TooLong } from '../../shell/net/limited-body';
import type { platformFetch } from '../../shell/net/platform-fetch';
import { request } from '../../shell/net/request';
import { retryAfter } from '../../shell/net/retry-after';
import { ServiceError } from '../../shell/net/service-error';
import { finvizSiteOf } from './address';
import { type FinvizBudget, finvizRequestBudget, longestPause } from './request-budget';

/** What Finviz answered; the body has been read. */
export interface FinvizAnswer {
  ok: true;
  status: number;
  headers: Headers;
  redirected: false;
  text(): Promise<string>;
}

/** How a request to Finviz is made. */
export interface FinvizRequest {
  /** Another way to the network, for tests: it has no budget of its own. */
  fetcher?: typeof platformFetch;
  signal?: AbortSignal;
  /** The kind of answer; "text/csv" by default. */
  accept?: string;
  /** Ends the request, but not the wait for its turn; between one second and half a minute. */
  timeoutMs?: number;
  /** Says when an Elite request may start. */
  budget?: FinvizBudget;
  /** The request goes before all others of this window. */
  first?: boolean;
  /** Texts of failures that the caller tells in its own words; `late` is for a time-out at any stage. */
  texts?: Partial<typeof failureTexts> & { late?: string };
}

const failureTexts = {
  connection: 'Connexion à Finviz indisponible.',
  redirect: 'Redirection Finviz refusée.',
  rights: 'Accès Finviz indisponible avec les autorisations actuelles.',
  status: 'Réponse Finviz indisponible.',
  size: 'Réponse Finviz trop volumineuse.',
  reading: 'Lecture de la réponse Finviz interrompue.',
  body: 'Réponse Finviz inexploitable.',
};

/** No answer may be longer, in bytes or in characters. */
export const longestAnswer = 8 * 1024 * 1024;

const timeLimits = { finviz: 8000, finvizElite: 20_000 };

/** The failure of a load that its caller gave up. */
export function finvizInterruption(message = 'Chargement Finviz interrompu.'): DOMException {
  return new DOMException(message, 'AbortError');
}

/** The seconds that an answer asks to wait, from 1 to 300. */
export function finvizRetryAfter({ headers }: Pick<Response, 'headers'>, now = Date.now()): number {
  const seconds = (retryAfter(headers, now) ?? 0) / 1000;
  return seconds > 0 ? Math.min(longestPause, Math.ceil(seconds)) : 5;
}

/**
 * Asks a Finviz site for one of the pages that the workstation reads, without cookies, cache or referrer. An Elite
 * request waits for its turn among those of all windows. Fails with a `ServiceError`, or with an interruption.
 */
export async function requestFinviz(value: string | URL, options: FinvizRequest = {}): Promise<FinvizAnswer> {
  const { signal } = options;
  const address = String(value);
  const site = finvizSiteOf(address);
  if (!site) throw new ServiceError('invalid', 'Adresse Finviz non autorisée.');
  const usual = options.fetcher ? undefined : finvizRequestBudget;
  const budget = site === 'finvizElite' ? (options.budget ?? usual) : undefined;
  try {
    signal?.throwIfAborted();
    await budget?.acquire(signal, options.first);
    signal?.throwIfAborted();
    const limit = Number.isFinite(options.timeoutMs)
      ? Math.min(30_000, Math.max(1000, options.timeoutMs!))
      : timeLimits[site];
    const answer = await exchange(address, limit, budget, options);
    signal?.throwIfAborted();
    return answer;
  } catch (error) {
    throw signal?.aborted ? finvizInterruption() : error;
  }
}

async function exchange(
  address: string,
  limit: number,
  budget: FinvizBudget | undefined,
  { fetcher, signal, accept = 'text/csv', texts }: FinvizRequest,
): Promise<FinvizAnswer> {
  const say = { ...failureTexts, ...texts };
  let lost = say.connection;
  async function read(response: Response): Promise<FinvizAnswer> {
    if (response.redirected) throw new ServiceError('network', say.redirect);
    const { status, headers } = response;
    if (status === 429) {
      const seconds = finvizRetryAfter(response);
      await budget?.defer(seconds);
      throw new ServiceError('quota', 'Limite de requêtes Finviz atteinte.', { retryAfter: seconds });
    }
    if ([401, 402, 403].includes(status)) throw new ServiceError('rights', say.rights);
    if (!response.ok) throw new ServiceError('network', say.status);
    if (Number(headers.get('content-length')) > longestAnswer) throw new ServiceError('invalid', say.size);
    lost = say.reading;
    const bytes = await limitedBody(response, longestAnswer).catch(error => {
      throw error instanceof TooLong ? new ServiceError('invalid', say.body) : error;
    });
    const body = new TextDecoder().decode(bytes);
    return { ok: true, status, headers, redirected: false, text: async () => body };
  }
  try {
    return await request(address, { fetcher, headers: { Accept: accept }, signal, timeout: limit }, read);
  } catch (error) {
    throw error instanceof ServiceError
      ? error
      : new ServiceError('network', (isTimeout(error) && texts?.late) || lost);
  }
}
