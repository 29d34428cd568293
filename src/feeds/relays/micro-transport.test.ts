/*
 * Checks which of two relays answers a chart request, with `fetch` and the desktop connector
 * replaced by stubs. Each test opens its own transport, so no link or remembered failure carries
 * over. The recorded port and code of each call show the path that a request took.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMicroChartTransport } from './micro-transport';
import { failureOf } from './relay-error';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Passes every check on the connector's reply; the code has 18 characters, above the minimum of
 * 16.
 */
const opened = {
  ok: true,
  provider: 'ibkr',
  port: 8776,
  orders: false,
  mode: 'paper',
  code: 'charts-code-000001',
  relayVersion: '2.20.574',
};
const call = (symbol: string, path = '/ibkr-chart') => ({
  port: 8765,
  path,
  query: { symbol },
  code: 'trading',
});

/** A transport beside a trading relay that answers with this status; the chart relay always answers. */
function openTransport(primary: number, reply: object = opened) {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { headers }: { headers: Record<string, string> }) => {
    const { port } = new URL(url);
    asked.push(`${port} ${headers.Authorization.slice(7)}`);
    // The empty record names no relay version, so a nano history request is not satisfied even by
    // status 200.
    return new Response('{}', { status: port === '8765' ? primary : 200 });
  });
  const connect = vi.fn(async () => reply as Record<string, unknown>);
  return { asked, connect, ...createMicroChartTransport(connect) };
}

test('a chart that the trading relay does not serve comes from the read-only one, opened once', async () => {
  const { request, connect, asked, isAuxiliary } = openTransport(404);
  // Both requests miss on the trading relay and must share a single opening.
  const [first] = await Promise.all([request(call('MES')), request(call('MGC'))]);
  expect([isAuxiliary(first), connect.mock.calls.length]).toEqual([true, 1]);
  asked.length = 0;
  await request(call('MES'));
  expect(asked).toEqual(['8776 charts-code-000001']);
  // This symbol is not rerouted, although the read-only relay is already open.
  await request(call('MNQ'));
  expect(asked.at(-1)).toBe('8765 trading');
});

test('a trading relay that serves the chart is enough', async () => {
  const { request, connect, isAuxiliary } = openTransport(200);
  expect(isAuxiliary(await request(call('MES')))).toBe(false);
  expect(connect).not.toHaveBeenCalled();
  // For the nano future it must tell that it is new enough.
  expect(isAuxiliary(await request(call('NNQ', '/ibkr-history')))).toBe(true);
});

test('a relay that could trade is refused, and the connector is left alone for a while', async () => {
  const { request, connect, reset } = openTransport(404, { ...opened, orders: true });
  // The second attempt falls within the retry wait and gets the remembered failure, so the
  // connector is called once.
  for (const _ of [1, 2])
    expect(await request(call('MES')).catch(failureOf)).toMatchObject({ action: 'micro-retry' });
  expect(connect).toHaveBeenCalledOnce();
  reset();
  await request(call('MES')).catch(() => {});
  expect(connect).toHaveBeenCalledTimes(2);
});
