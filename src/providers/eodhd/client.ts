import { calendarDay } from '../../market-time/time/clock';
import { endpoints } from '../../shell/endpoints';
import { request } from '../../shell/net/request';
import { retryAfter } from '../../shell/net/retry-after';
import { ServiceError } from '../../shell/net/service-error';

/** How a request to EODHD is made. */
export interface EodhdRequest {
  /** The trader's key. */
  token: string;
  signal: AbortSignal;
  timeoutMs: number;
}

/** The routes that may be asked for. */
const routes = /^eod\/[A-Z][A-Z\d.-]{0,14}\.US$/;

/** When an answer of too many requests lets the next one come. */
function retryTime({ headers }: Response, now: number): number {
  return now + Math.max(1000, retryAfter(headers, now) ?? 60_000);
}

function statusFailure(response: Response): ServiceError {
  const { status } = response;
  const now = Date.now();
  if (status === 429)
    return new ServiceError('quota', 'EODHD : quota atteint ; collecte suspendue.', {
      retryAt: retryTime(response, now),
    });
  if (status === 402)
    return new ServiceError('quota', 'EODHD : quota quotidien atteint ; reprise après minuit UTC.', {
      retryAt: (Math.floor(now / calendarDay) + 1) * calendarDay,
    });
  if (status === 401 || status === 403)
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

/** Reads one route of EODHD, without cookies, cache or referrer. Fails with a `ServiceError`, or with an interruption. */
export async function eodhdJson(
  path: string,
  parameters: Record<string, string>,
  { token, signal, timeoutMs }: EodhdRequest,
): Promise<unknown> {
  if (!routes.test(path)) throw new ServiceError('invalid', 'Route EODHD non prise en charge.');
  if (!token || token.length > 4096 || /\p{Cc}/u.test(token))
    throw new ServiceError('rights', 'Enregistre ta clé dans API Data → EODHD.');
  const query = new URLSearchParams({ ...parameters, api_token: token, fmt: 'json' });
  const options = { headers: { Accept: 'application/json' }, signal, timeout: timeoutMs };
  try {
    return await request(`${endpoints.eodhd.url}/api/${path}?${query}`, options, async response => {
      if (!response.ok) throw statusFailure(response);
      return readBody(await response.text());
    });
  } catch (error) {
    if (error instanceof ServiceError) throw error;
    if (signal.aborted) throw new DOMException('Lecture EODHD interrompue.', 'AbortError');
    throw new ServiceError('network', 'EODHD : connexion indisponible ou délai dépassé.');
  }
}
