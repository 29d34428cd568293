/*
 * Tests the Android fetch against a mocked bridge and a mocked web fetch. The bridge mock only
 * records what it is asked, so each test plays the native part itself and answers through
 * `androidResponse` under the number of the request. Numbers start at 1 in each setup. A request
 * reaches the bridge only after its body has been read asynchronously, so tests have to wait
 * before they answer or inspect the calls.
 */
import { expect, test, vi } from 'vitest';
import { createFetchAndroid } from './fetch';

const api = 'https://api.vevozudu.example/api';

function setup() {
  const bridge = { requestWithTimeout: vi.fn(), cancelRequest: vi.fn() };
  const webFetch = vi.fn(async () => new Response('own'));
  return { bridge, webFetch, ...createFetchAndroid(bridge, webFetch) };
}

test('answers that come shuffled, late or never reach the right caller, or nobody', async () => {
  const { bridge, fetchAndroid, androidResponse } = setup();
  const abort = new AbortController();
  // The remainder of the index by 3 decides each fate: 0 is aborted, 1 runs into its 30 ms limit,
  // 2 gets its reply.
  const numbers = Array.from({ length: 200 }, (_, index) => index);
  const results = numbers.map(index =>
    fetchAndroid(`${api}/${index}`, {
      signal: index % 3 === 0 ? abort.signal : undefined,
      timeout: index % 3 === 1 ? 30 : undefined,
    }).then(
      response => response.text(),
      (error: Error) => error.message,
    ),
  );
  await vi.waitFor(() => expect(bridge.requestWithTimeout).toHaveBeenCalledTimes(200));
  // Aborting has to wait until all 200 are sent; a request aborted earlier would never reach the
  // bridge, and the count of cancellations would be lower.
  abort.abort(new Error('autre contrat'));
  await new Promise(done => setTimeout(done, 60));
  // Every number is answered, also those already given up, whose replies have to be dropped.
  // Number and status go in as texts because `androidResponse` converts them.
  for (const [number, address] of bridge.requestWithTimeout.mock.calls.toSorted(() => Math.random() - 0.5))
    androidResponse(String(number), '200', `reply to ${address}`, {});
  expect(await Promise.all(results)).toEqual(
    numbers.map(index => ['autre contrat', 'Délai réseau dépassé.', `reply to ${api}/${index}`][index % 3]),
  );
  // 67 aborted and 67 timed out; the 66 answered ones cancel nothing.
  expect(bridge.cancelRequest).toHaveBeenCalledTimes(134);
});

test('the request goes over the bridge as the caller made it', async () => {
  const { bridge, fetchAndroid } = setup();
  // Leaves out the request number, the first argument.
  const sent = (index: number) => bridge.requestWithTimeout.mock.calls[index].slice(1);
  void fetchAndroid(`${api}/a`, {
    method: 'post',
    body: new URLSearchParams({ to: '+1' }),
    timeout: 12.7,
  }).catch(() => {});
  // Headers in the options win over those of the request, whatever the case of their names, and a
  // negative limit falls back to the default of 20 seconds.
  void fetchAndroid(new Request(`${api}/b`, { method: 'PUT', body: 'text', headers: { 'X-Key': '1' } }), {
    headers: { 'x-key': '2' },
    timeout: -1,
  });
  await vi.waitFor(() => expect(bridge.requestWithTimeout).toHaveBeenCalledTimes(2));
  const form = '{"content-type":"application/x-www-form-urlencoded;charset=UTF-8"}';
  expect(sent(0)).toEqual([`${api}/a`, 'POST', form, 'to=%2B1', 12]);
  const [address, method, headers, body, limit] = sent(1);
  expect([address, method, body, limit]).toEqual([`${api}/b`, 'PUT', 'text', 20_000]);
  expect(JSON.parse(headers)['x-key']).toBe('2');
  await expect(fetchAndroid(api, { method: 'POST', body: new Uint8Array(2) })).rejects.toThrow('corps texte');
  await expect(fetchAndroid(api, { body: 'x' })).rejects.toThrow('ne peut pas contenir de corps');
});

test('the reply is a response with its status and the address that was asked for', async () => {
  const { fetchAndroid, androidResponse } = setup();
  const replies = [204, 429, 0, 999].map(() => fetchAndroid(`${api}/x?y=1`));
  // One turn of the microtask queue lets all four requests register; an earlier reply would find
  // nobody waiting and be lost.
  await Promise.resolve();
  [204, 429, 0, 999].forEach((status, index) => {
    androidResponse(index + 1, status, 'text', [['retry-after', '30']]);
  });
  const [empty, busy] = await Promise.all(replies.slice(0, 2));
  expect([empty.status, await empty.text()]).toEqual([204, '']);
  expect([busy.ok, busy.headers.get('retry-after'), busy.url]).toEqual([false, '30', `${api}/x?y=1`]);
  await expect(replies[2]).rejects.toThrow('Connexion réseau impossible.');
  // `Response` refuses a status outside 200 to 599, and that error has to reach the caller instead
  // of leaving the request open.
  await expect(replies[3]).rejects.toThrow(RangeError);
});

test('a reply reads the same as a text, as a value and as bytes, also from a copy', async () => {
  const { fetchAndroid, androidResponse } = setup();
  const reply = fetchAndroid(`${api}/x`);
  await Promise.resolve();
  androidResponse(1, 200, '\uFEFF{"nom":"Énergie"}');
  const response = await reply;
  // The bytes still hold the byte order mark; `TextDecoder` drops it, while `text` has it removed
  // beforehand.
  const bytes = new TextDecoder().decode(await response.clone().arrayBuffer());
  expect([await response.text(), bytes]).toEqual(['{"nom":"Énergie"}', '{"nom":"Énergie"}']);
  // Copying still works after the text was read, because a clone is made anew from the reply.
  expect(await response.clone().json()).toEqual({ nom: 'Énergie' });
  expect(await new Response(response.body).json()).toEqual({ nom: 'Énergie' });
});

test('the page’s own files and translations never cross the bridge', async () => {
  const { bridge, webFetch, fetchAndroid } = setup();
  // The bridge would refuse a body of bytes, so these addresses have to be passed on before that
  // check.
  const options = { method: 'POST', body: new Uint8Array(1) };
  for (const address of ['data/archive.bin', 'blob:null/1', 'data:,x']) {
    await fetchAndroid(address, options);
    expect(webFetch).toHaveBeenLastCalledWith(address, options);
  }
  const lookup = 'https://api.mymemory.translated.net/get?langpair=en%7Cfr&q=rate';
  await fetchAndroid(lookup, { headers: { authorization: 'x' }, credentials: 'include' });
  expect(webFetch.mock.lastCall).toEqual([lookup, expect.objectContaining({ credentials: 'omit' })]);
  // Neither the caller's headers nor its credentials may go along with a translation.
  expect(webFetch.mock.lastCall).not.toHaveProperty('1.headers');
  expect(bridge.requestWithTimeout).not.toHaveBeenCalled();
});
