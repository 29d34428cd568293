import { endpoints } from '../../shell/endpoints';
import { networkTimeout } from '../../shell/net/network-timeout';
import { platformFetch } from '../../shell/net/platform-fetch';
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
  const response = await platformFetch(endpoints.vevozuduApi.url + path, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
    credentials: 'omit',
    signal,
    timeout,
  });
  noteAnswerDate(response.headers?.get('Date'));
  const reply = await readReply(response, signal);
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
 * The request's own limit ends with the reply's head. A body that stops coming would hold up its caller for good, the
 * history refresh among them.
 */
async function readReply(response: Response, signal?: AbortSignal): Promise<Record<string, unknown>> {
  let stop = () => {};
  let late: ReturnType<typeof setTimeout> | undefined;
  const cancelled = new Promise<never>((_, reject) => {
    stop = () => reject(signal?.reason);
    late = setTimeout(() => reject(networkTimeout()), bodyLimit);
  });
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop, { once: true });
  try {
    const reply: unknown = await Promise.race([response.json().catch(() => undefined), cancelled]);
    return reply && typeof reply === 'object' ? (reply as Record<string, unknown>) : {};
  } finally {
    clearTimeout(late);
    signal?.removeEventListener('abort', stop);
  }
}
