/*
 * Runs `request` against a real local server, since only a real connection shows whether giving up
 * closes it.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { request } from './request';

test('an answer that is given up half-way keeps no connection', async () => {
  let isLetGo = false;
  const service = createServer((_, response) => {
    response.on('close', () => void (isLetGo = true));
    // The response is never ended, so without the abort `response.text()` would go on waiting.
    response.write('half');
  });
  await new Promise<void>(done => void service.listen(0, '127.0.0.1', done));
  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  const caller = new AbortController();
  const asked = request(address, { signal: caller.signal }, response => {
    // The head has arrived by now, so this abort must reach the body, which it does because
    // `fetchWhole` hands the signal to `fetch` itself.
    caller.abort(new Error('Pause'));
    return response.text();
  });
  await expect(asked).rejects.toThrow('Pause');
  await expect.poll(() => isLetGo).toBe(true);
  service.close();
});
