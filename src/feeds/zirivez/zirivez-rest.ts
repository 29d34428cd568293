import { untilAborted } from '../../shell/abortable';
import { endpoints } from '../../shell/endpoints';
import { networkTimeout } from '../../shell/net/network-timeout';
import type { PlatformRequest } from '../../shell/net/platform-fetch';
import { fetchWhole } from '../../shell/net/request';
import { fieldsOf } from '../../shell/values/records';
import { noteAnswerDate } from '../market-clock';

/** A call that VevozudU answered without doing what it asked; the message is for the trader. */
export class ZirivezError extends Error {
  /** HTTP status of the reply. */
  readonly status: number;
  /** VevozudU's own code, where the reply carried one. */
  declare readonly errorCode?: number;
  /** The reply could be read and said no. Without that, an order may stand all the same. */
  declare readonly declined?: true;

  constructor(message: string, status: number, errorCode?: number, declined = false) {
    super(message);
    this.name = 'ZirivezError';
    this.status = status;
    if (errorCode !== undefined) this.errorCode = errorCode;
    if (declined) this.declined = true;
  }
}

const bodyLimit = 60_000;

const signInPath = '/Auth/loginKey';
const signInRefusals: Record<number, string> = {
  3: 'Connexion refusée. Vérifie ton nom d’utilisateur VevozudU et ta clé API.',
  7: 'Connexion refusée. Accepte les ententes requises dans ton compte VevozudU.',
  9: 'Connexion refusée. VevozudU ne voit aucun abonnement API actif pour ce compte.',
  10: 'Connexion API désactivée par VevozudU pour ce compte.',
};

/** What the trader reads after a refused sign-in. The state of the service says more than its error code. */
export function zirivezLoginFailure(status: number, errorCode?: number): string {
  if (status === 429)
    return 'VevozudU limite les demandes de connexion (HTTP 429). Réessaie dans quelques instants.';
  if (status >= 500) return `Service de connexion VevozudU indisponible (HTTP ${status}).`;
  return (
    signInRefusals[errorCode ?? 0] ??
    'Connexion refusée. Vérifie le nom d’utilisateur, la clé et l’accès API.'
  );
}

/**
 * Makes one call of the VevozudU API and gives its reply, whose fields the caller has to check. Fails with a
 * `ZirivezError` when VevozudU refused the call, else with the error of the request itself.
 */
export async function post(
  path: string,
  body: object,
  token?: string,
  signal?: AbortSignal,
  timeout?: number,
): Promise<Record<string, unknown>> {
  const headers: Record<string, string> = { 'Content-Type': 'application/json', Accept: 'application/json' };
  if (token) headers.Authorization = `Bearer ${token}`;
  const { response, reply } = await exchange(endpoints.vevozuduApi.url + path, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
    credentials: 'omit',
    signal,
    timeout,
  });
  if (response.ok && reply.success === true) return reply;
  const { status } = response;
  const errorCode = typeof reply.errorCode === 'number' ? reply.errorCode : undefined;
  if (path === signInPath) throw new ZirivezError(zirivezLoginFailure(status, errorCode), status, errorCode);
  const told = typeof reply.errorMessage === 'string' && reply.errorMessage;
  const untold = response.ok
    ? 'VevozudU a refusé la demande sans donner de raison.'
    : `Requête VevozudU refusée (HTTP ${status}).`;
  throw new ZirivezError(told || untold, status, errorCode, reply.success === false);
}

/**
 * Makes a request and reads its reply, each under its own limit. Histories whose bodies stop coming would hold up their
 * callers for good, and, with the few connections that a browser opens to a site, the orders behind them.
 */
async function exchange(url: string, { signal, timeout = 12_000, ...request }: PlatformRequest) {
  const late = new AbortController();
  const end = () => late.abort(networkTimeout());
  let timer = setTimeout(end, timeout);
  const either = signal ? AbortSignal.any([signal, late.signal]) : late.signal;
  try {
    const response = await fetchWhole(url, { ...request, timeout, signal: either });
    noteAnswerDate(response.headers?.get('Date'));
    clearTimeout(timer);
    timer = setTimeout(end, bodyLimit);
    const reply: unknown = await untilAborted(
      response.json().catch(() => undefined),
      either,
    );
    return { response, reply: fieldsOf(reply) };
  } finally {
    clearTimeout(timer);
  }
}
