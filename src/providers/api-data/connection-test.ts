import { untilAborted } from '../../shell/abortable';
import { askFor } from '../../shell/net/permission';
import { anonymous } from '../../shell/net/request';
import type { ProviderId, ProviderRecord } from './registry';
import { type ApiTestResult, refusal, validate } from './test-answers';
import { type Credentials, planRequest, TestIssue, type TestRequest } from './test-requests';

const defaultTimeout = 15_000;

const failed = (kind: string, message: string): ApiTestResult => ({ status: 'error', kind, message });

async function exchange(
  id: ProviderId,
  { url, ...request }: TestRequest,
  signal: AbortSignal,
): Promise<ApiTestResult> {
  const response = await fetch(url, {
    ...request,
    ...anonymous,
    signal,
  });
  // The phone's native part makes the request itself and may have followed a redirect.
  if (response.redirected) return failed('security', 'Redirection du test refusée ; aucun accès confirmé.');
  const text = await response.text().catch(error => {
    // The status of a refusal says enough.
    if (response.ok || signal.aborted) throw error;
    return '';
  });
  let payload: unknown;
  let isReadable = true;
  try {
    payload = JSON.parse(text);
  } catch {
    isReadable = false;
  }
  return (
    refusal(payload, response.status) ??
    (isReadable ? validate(id, payload) : failed('format', 'Réponse JSON illisible ; connexion non validée.'))
  );
}

/**
 * Asks a provider one read-only question with these credentials and tells in words of our own what the answer proves.
 * Never fails.
 */
export async function testZurAzirConnection(
  id: ProviderId,
  credentials: Credentials,
  { signal, timeout = defaultTimeout }: { signal?: AbortSignal; timeout?: number } = {},
): Promise<ApiTestResult> {
  const limit = AbortSignal.timeout(timeout);
  const either = signal ? AbortSignal.any([signal, limit]) : limit;
  const run = async () => exchange(id, await planRequest(id, credentials), either);
  try {
    either.throwIfAborted();
    return await untilAborted(run(), either);
  } catch (error) {
    if (signal?.aborted) return failed('aborted', 'Test annulé ; aucun accès confirmé.');
    if (limit.aborted) return failed('timeout', 'Délai de connexion dépassé ; aucun accès confirmé.');
    if (error instanceof TestIssue) return failed(error.kind, error.message);
    return failed(
      'network',
      'Connexion impossible. Vérifie Internet, les autorisations Chrome et la disponibilité du fournisseur.',
    );
  }
}

/** Asks the trader for access to the provider where that is needed, then tests. Call it while his click is handled. */
export async function testWithPermission(
  { id, origins }: ProviderRecord,
  credentials: Credentials,
  signal: AbortSignal,
): Promise<ApiTestResult> {
  const isGranted = await askFor({ origins: [...origins] }, 'allowed');
  return isGranted
    ? testZurAzirConnection(id, credentials, { signal })
    : { status: 'limited', message: 'Autorisation de lecture de ce fournisseur refusée.' };
}
