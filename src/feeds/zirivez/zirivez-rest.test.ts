/*
 * Stubs `fetch` to check what `post` sends and how it fails. The replies cover refusals with and
 * without readable JSON, and the last test a body that never ends.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { post } from './zirivez-rest';

const answer = (status: number, body: unknown) => {
  // A body can be read only once, so each call gets a new `Response`. A string is sent as it is,
  // which allows replies that aren't JSON.
  const fetch = vi.fn<typeof globalThis.fetch>(
    async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status }),
  );
  vi.stubGlobal('fetch', fetch);
  return fetch;
};
afterEach(() => vi.unstubAllGlobals());

test('a call carries the token only when there is one, and no cookies', async () => {
  const fetch = answer(200, { success: true, token: 'a.b.c' });
  expect(await post('/Auth/loginKey', { userName: 'x' })).toMatchObject({ token: 'a.b.c' });
  await post('/Account/search', {}, 'secret');
  const [signIn, search] = fetch.mock.calls.map(([, request]) => request!);
  expect(signIn).toMatchObject({ method: 'POST', body: '{"userName":"x"}', credentials: 'omit' });
  expect(signIn.headers).not.toHaveProperty('Authorization');
  expect(search.headers).toHaveProperty('Authorization', 'Bearer secret');
});

// At sign-in the status goes first: 429 with code 3 speaks of the limit, not of the key. Code 9
// then picks its own text over the reply's message, and a reply without a code gets the general
// one.
test.each([
  ['/Account/search', 200, { success: false, errorMessage: 'Non.', errorCode: 2 }, 'Non.', 2],
  [
    '/Account/search',
    200,
    { success: false },
    'VevozudU a refusé la demande sans donner de raison.',
    undefined,
  ],
  ['/Account/search', 401, '', 'Requête VevozudU refusée (HTTP 401).', undefined],
  ['/Auth/loginKey', 429, { errorCode: 3 }, /HTTP 429.*Réessaie/, 3],
  ['/Auth/loginKey', 503, '<html>', 'Service de connexion VevozudU indisponible (HTTP 503).', undefined],
  ['/Auth/loginKey', 200, { success: false, errorCode: 9, errorMessage: 'no' }, /aucun abonnement API/, 9],
  ['/Auth/loginKey', 400, '<html>', /Vérifie le nom d’utilisateur, la clé et/, undefined],
])('%s refused with %i tells the trader why', async (path, status, body, message, errorCode) => {
  answer(status, body);
  const error = await post(path, {}).catch(error => error);
  expect(error.message).toMatch(message);
  expect(error).toMatchObject({ status });
  expect(error.errorCode).toBe(errorCode);
});

test('a cancelled call ends at once, also while its body is still coming, and keeps no connection', async () => {
  let connection: AbortSignal | null | undefined;
  vi.stubGlobal('fetch', async (_: string, { signal }: RequestInit) => {
    connection = signal;
    // This stream neither delivers nor closes, so reading it would wait forever; only the abort
    // can end the call.
    return new Response(new ReadableStream());
  });
  const caller = new AbortController();
  const call = post('/Account/search', {}, 'token', caller.signal);
  setTimeout(() => caller.abort(new Error('autre session')), 10);
  await expect(call).rejects.toThrow('autre session');
  // The signal given to `fetch` joins the caller's with that of the time limit, so a caller's
  // abort reaches the request too.
  expect(connection?.aborted).toBe(true);
});
