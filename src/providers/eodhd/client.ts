import { calendarDay } from '../../market-time/time/clock';
import { endpoints } from '../../shell/endpoints';
import { request } from '../../shell/net/request';
import { retryAfter } from '../../shell/net/retry-after';
import { ServiceError } from '../../shell/net/service-error';
import { eodhdCredential, isUsableKey } from './access';

/** How a request to EODHD is made. */
export interface EodhdRequest {
  /** A key in place of the saved one. */
  token?: string;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** The values of a query. */
export type EodhdQuery = Record<string, string | number>;

/** The routes that may be asked for. */
const routes =
  /^(?:news|sentiments|economic-events|mp\/unicornbay\/options\/contracts|(?:eod|div|splits)\/[A-Z][A-Z\d.-]{0,14}\.US)$/;

/** When an answer of too many requests lets the next one come. */
function retryTime({ headers }: Response, now: number): number {
  return now + Math.max(1000, retryAfter(headers, now) ?? 60_000);
}

function statusFailure(response: Response, path: string): ServiceError {
  const { status } = response;
  const now = Date.now();
  if (status === 429)
    return new ServiceError('quota', 'EODHD : quota atteint ; collecte suspendue.', {
      retryAt: retryTime(response, now),
    });
  // The marketplace's routes are subscriptions of their own.
  if (status === 402 && !path.startsWith('mp/'))
    return new ServiceError('quota', 'EODHD : quota quotidien atteint ; reprise après minuit UTC.', {
      retryAt: (Math.floor(now / calendarDay) + 1) * calendarDay,
    });
  if ([401, 402, 403].includes(status))
    return new ServiceError('rights', 'EODHD : clé ou droits de cet abonnement refusés pour ces données.');
  return new ServiceError('network', `EODHD indisponible (HTTP ${status}).`);
}

/** The service also refuses with HTTP 200; its own words are never shown. */
function readBody(text: string): unknown {
  let body: Record<string, unknown> | null;
  try {
    body = JSON.parse(text);
  } catch {
    throw new ServiceError('invalid', 'EODHD : réponse JSON non exploitable.');
  }
  const complaints = [body?.error, body?.errors, body?.message];
  if (!complaints.some(Boolean)) return body;
  const kind = /quota|limit|too many/i.test(JSON.stringify(complaints)) ? 'quota' : 'rights';
  throw new ServiceError(kind, 'EODHD : accès ou quota de cette fonction à vérifier.');
}

/** Sends one request, without cookies, cache or referrer. What the network says of a failure may hold the key: show none of it. */
export function sendToEodhd<Value>(
  path: string,
  parameters: EodhdQuery,
  { token, signal, timeoutMs = 15_000 }: EodhdRequest & { token: string },
  read: (response: Response) => Promise<Value>,
): Promise<Value> {
  const values = Object.entries({ ...parameters, api_token: token.trim(), fmt: 'json' });
  const query = new URLSearchParams(values.map(([name, value]) => [name, String(value)]));
  const options = { headers: { Accept: 'application/json' }, signal, timeout: timeoutMs };
  return request(`${endpoints.eodhd.url}/api/${path}?${query}`, options, read);
}

/** Reads one route of EODHD with the trader's key. Fails with a `ServiceError`, or with an interruption. */
export async function eodhdJson(
  path: string,
  parameters: EodhdQuery = {},
  options: EodhdRequest = {},
): Promise<unknown> {
  if (!routes.test(path)) throw new ServiceError('invalid', 'Route EODHD non prise en charge.');
  const token = options.token ?? (await eodhdCredential());
  if (!isUsableKey(token)) throw new ServiceError('rights', 'Enregistre ta clé dans API Data → EODHD.');
  try {
    return await sendToEodhd(path, parameters, { ...options, token }, async response => {
      if (!response.ok) throw statusFailure(response, path);
      return readBody(await response.text());
    });
  } catch (error) {
    if (error instanceof ServiceError) throw error;
    if (options.signal?.aborted) throw new DOMException('Lecture EODHD interrompue.', 'AbortError');
    throw new ServiceError('network', 'EODHD : connexion indisponible ou délai dépassé.');
  }
}

/** What reads a route of EODHD. */
export type EodhdJson = typeof eodhdJson;
