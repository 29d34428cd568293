/*
 * Feeds failing answers to the Rithmic, IBKR and cTrader clients through a stubbed fetch and
 * checks which error the caller gets. A reason sent by the relay must come through word for word,
 * and each client has its own fallback when there is none.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { askCTrader } from './ctrader/connection';
import { askIbkr } from './ibkr/transport';
import { askRithmic } from './rithmic/relay';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const never = new AbortController().signal;

test.each([
  ['Rithmic', () => askRithmic({ port: 8766, code: 'x' }, { path: '/rithmic-order' }), /Relance le relais/],
  ['IBKR', () => askIbkr({ path: '/ibkr-order', code: 'x' }), /a refusé la demande/],
  ['cTrader', () => askCTrader({ path: '/ctrader-chart', code: 'x' }, never), /HTTP 409/],
])('a refusal of the %s relay is told in its own words, whatever the language', async (_, ask, silent) => {
  const answer = (body: object) => vi.stubGlobal('fetch', async () => Response.json(body, { status: 409 }));
  vi.stubGlobal('chrome', { storage: {}, permissions: { contains: async () => true } });
  for (const error of ['Insufficient buying power', 'Marge insuffisante.']) {
    answer({ error });
    await expect(ask()).rejects.toMatchObject({ message: error });
  }
  answer({});
  await expect(ask()).rejects.toThrow(silent);
});

test('an answer that its time limit cuts off is late, not invalid', async () => {
  const over = new DOMException('', 'TimeoutError');
  // The signal has already expired while fetch still delivers half a JSON body, so parsing fails,
  // but the clients must blame the time limit. IBKR marks the failure as unreachable, Rithmic
  // passes on the very same exception.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort(over));
  vi.stubGlobal('fetch', async () => new Response('{"accounts":'));
  const call = { path: '/ibkr-account', code: 'x' };
  await expect(askIbkr(call)).rejects.toMatchObject({ failure: { unreachable: true } });
  await expect(askRithmic({ port: 8766, code: 'x' }, { path: '/rithmic-snapshot' })).rejects.toBe(over);
});
