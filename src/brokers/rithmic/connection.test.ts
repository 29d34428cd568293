/*
 * Drives the Rithmic connection against stubbed relays and a fake clock, from the linking of a
 * relay to the reading of its history. The fetch stub answers by path and port, and the polling
 * moves when a test advances the clock, which also lets pending session work settle. Tests about
 * several windows create several connections over one memory area, the state that those windows
 * share.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { calendarDay as day } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createRithmicConnection } from './connection';

beforeEach(() => void vi.useFakeTimers({ now: 100 * day }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const accounts = {
  system: 'Lucid',
  accounts: [{ id: 'A', name: 'Eval', currency: 'USD' }],
  ordersEnabled: true,
  tradingSchema: 1,
};
/**
 * An object is sent as JSON with status 200, a number becomes the HTTP status of an empty object,
 * and 'down' makes fetch throw a TypeError, as it does when the network fails.
 */
type Answer = object | number | 'down';

/** A connection whose relays answer each path like this. */
function open(
  answer: (path: string, port: string, query: URLSearchParams) => Answer,
  session = createMemoryArea(),
) {
  // The stub is global, so a later call of open in the same test replaces the answers for the
  // connections opened before it.
  vi.stubGlobal('fetch', async (url: string) => {
    const { pathname, port, searchParams } = new URL(url);
    const found = answer(pathname, port, searchParams);
    if (found === 'down') throw new TypeError('Failed to fetch');
    return typeof found === 'number'
      ? new Response('{}', { status: found })
      : new Response(JSON.stringify(found));
  });
  vi.stubGlobal('chrome', { storage: {}, permissions: { contains: async () => true } });
  const health = { set: vi.fn(), failed: vi.fn() };
  const ensureRelay = vi.fn(async () => {});
  const connection = createRithmicConnection({
    session,
    health,
    changed() {},
    ensureRelay,
  });
  return { connection, health, session, ensureRelay };
}

// Port 8765 and the blank code fail before any request, since connect trims the code and checks
// both first. In the last row, one account without an id makes the whole answer invalid instead of
// being dropped.
test.each<[number, string, Answer, string]>([
  [8765, 'x', accounts, 'Port ou code du relais Rithmic invalide.'],
  [8766, '  ', accounts, 'Port ou code du relais Rithmic invalide.'],
  [8767, 'x', 'down', 'Relais Rithmic inaccessible sur le port 8767.'],
  [8767, 'x', 401, 'Relais Rithmic · erreur HTTP 401 sur le port 8767.'],
  [8767, 'x', { ...accounts, accounts: [{ id: 'A' }, {}] }, 'Réponse de comptes Rithmic invalide.'],
])('port %s with the code "%s" fails in French', async (port, code, answer, message) => {
  await expect(open(() => answer).connection.connect(port, code)).rejects.toThrow(message);
});

test('a relay whose accounts are out of service stays linked, and brings them later', async () => {
  let answers: Answer = 503;
  const { connection, health } = open(path =>
    path === '/rithmic-relay-status'
      ? { provider: 'rithmic', ready: true, system: 'Lucid', ordersEnabled: true }
      : answers,
  );
  await connection.connect(8766, 'x');
  // The status answer says that orders are enabled, yet they stay off as long as the accounts are
  // missing.
  expect(connection.selected()).toMatchObject({ system: 'Lucid', accounts: [], ordersEnabled: false });
  expect(health.set).toHaveBeenLastCalledWith(
    'rithmic',
    'unstable',
    expect.stringContaining('Comptes en attente.'),
  );
  answers = accounts;
  // Without accounts the relay counts as arriving and is asked every 2 seconds, so the list comes
  // well before the regular check at 15.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(health.set).toHaveBeenLastCalledWith('rithmic', 'stable', '1 compte(s) reçu(s) du relais.');
});

test('an account that leaves the list stays, as offline, until its relay is left or stands for another system', async () => {
  let answers: Answer = accounts;
  const asked: [time: number, refresh: boolean][] = [];
  const { connection } = open((path, _, query) => {
    if (path === '/rithmic-relay-status')
      return { provider: 'rithmic', ready: true, system: 'Lucid', ordersEnabled: true };
    // Status requests have returned above, so an entry stands for one reading of the accounts.
    asked.push([Date.now() / 1000, query.has('refresh')]);
    return answers;
  });
  const shown = () => connection.accounts().map(({ key, isAway }) => `${key}${isAway ? ' away' : ''}`);
  await connection.connect(8766, 'x');
  answers = 503;
  await connection.connect(8766, 'new code');
  expect(shown()).toEqual(['rithmic:Lucid:A away']);
  // The connection refuses this by itself, before any request, because A is in the relay's away
  // list.
  await expect(connection.snapshot('rithmic:Lucid:A')).rejects.toThrow('ne liste plus ce compte');

  // Two minutes at short intervals, none of which has the relay ask Rithmic itself, then the usual ones.
  const [first] = asked.at(-1)!;
  await vi.advanceTimersByTimeAsync(150_000);
  const after = asked.filter(([time]) => time > first);
  const quick = after.filter(([, refresh]) => !refresh);
  expect(quick.length).toBeGreaterThan(55);
  expect(quick.at(-1)![0] - first).toBeLessThanOrEqual(120);
  // The limit of the arrival is exclusive, so at exactly 120 seconds the relay is no longer
  // arriving. The regular checks at 120, 135 and 150 seconds therefore ask with refresh, while
  // those from 15 to 105 skipped it.
  expect(after.length - quick.length).toBe(3);

  answers = { ...accounts, accounts: [{ id: 'B' }] };
  await vi.advanceTimersByTimeAsync(15_000);
  expect(shown()).toEqual(['rithmic:Lucid:B', 'rithmic:Lucid:A away']);
  answers = accounts;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(shown()).toEqual(['rithmic:Lucid:A', 'rithmic:Lucid:B away']);
  // Away accounts carry over within one system, so a relay that now stands for another starts
  // without those of Lucid.
  answers = { ...accounts, system: 'Other' };
  await connection.connect(8766, 'x');
  expect(shown()).toEqual(['rithmic:Other:A']);
  // The list is empty without a wait because follow runs forgetLeft before its first await.
  connection.disconnect(8766);
  expect(shown()).toEqual([]);
});

test('an account that two relays serve is one, of the relay that trades', async () => {
  const { connection, session } = open((_, port) => ({
    ...accounts,
    tradingSchema: port === '8767' ? 2 : 1,
  }));
  await connection.connect(8766, 'x');
  await connection.connect(8767, 'y');
  // Rank is compared before link time: 8767 takes orders and ranks 3, while 8766 answers without
  // trading and ranks 2.
  expect(connection.accounts()).toMatchObject([
    { key: 'rithmic:Lucid:A', port: 8767, trading: true, label: 'Rithmic · Lucid · Eval · A' },
  ]);
  await vi.advanceTimersByTimeAsync(1);
  expect((await session.get()).rithmicRelays).toMatchObject({ selected: 8767 });
});

test('a relay that comes back on another port serves its accounts, whichever port it leaves', async () => {
  const { connection } = open((_, port) => ({ ...accounts, system: port === '8768' ? 'Other' : 'Lucid' }));
  for (const port of [8766, 8767, 8766]) {
    // Between relays of equal rank the later link wins, and on a tie the first in the map keeps
    // the account. The millisecond makes the third link, back on 8766, later than that of 8767.
    await vi.advanceTimersByTimeAsync(1);
    await connection.connect(port, 'x');
    expect(connection.accounts()).toMatchObject([{ key: 'rithmic:Lucid:A', port }]);
  }
  await connection.connect(8768, 'x');
  expect(connection.accounts().map(({ port }) => port)).toEqual([8766, 8768]);
});

test('a relay that one window links, links anew or leaves is so in the others at once', async () => {
  const session = createMemoryArea();
  const [here, there] = [open(() => accounts, session), open(() => accounts, session)].map(
    ({ connection }) => connection,
  );
  const shown = async () => {
    await vi.advanceTimersByTimeAsync(1);
    return [here, there].map(window =>
      window
        .relays()
        .map(({ port, code }) => `${port} ${code}`)
        .sort(),
    );
  };
  await here.connect(8766, 'x');
  await there.connect(8767, 'y');
  expect(await shown()).toEqual([
    ['8766 x', '8767 y'],
    ['8766 x', '8767 y'],
  ]);
  // Following the other window adds its relay but leaves each window's own choice alone.
  expect([here.selected()?.port, there.selected()?.port]).toEqual([8766, 8767]);
  await here.connect(8766, 'new code');
  expect(await shown()).toEqual([
    ['8766 new code', '8767 y'],
    ['8766 new code', '8767 y'],
  ]);

  // One that is being linked again by itself stays left.
  const relinked = there.connect(8766, 'new code');
  // This reaches the other window through the session while its connect is still under way. That
  // connect knew the port before it asked the relay and finds it gone afterwards, so it throws
  // instead of registering the relay again.
  here.disconnect(8766);
  await expect(relinked).rejects.toThrow('déconnecté dans une autre fenêtre');
  expect(await shown()).toEqual([['8767 y'], ['8767 y']]);
});

test('the relays of this browser session are linked again at the start', async () => {
  // A session that holds a bare code and no port stands for a relay on 8766.
  const { connection } = open(() => accounts, createMemoryArea({ rithmicRelayCode: 'old' }));
  await vi.advanceTimersByTimeAsync(1);
  expect(connection.selected()).toMatchObject({ port: 8766, code: 'old' });
});

test('the session keeps the relays of all windows, also one that is away at a start, until the trader leaves it', async () => {
  const session = createMemoryArea();
  const away = new Set<string>();
  const start = async () => {
    const { connection } = open((_, port) => (away.has(port) ? 'down' : accounts), session);
    await vi.advanceTimersByTimeAsync(1);
    return connection;
  };
  const ports = async () => {
    await vi.advanceTimersByTimeAsync(1);
    const { connections } = (await session.get()).rithmicRelays as { connections: { port: number }[] };
    return connections.map(({ port }) => port);
  };
  const [here, there] = [await start(), await start()];
  await here.connect(8766, 'x');
  await there.connect(8767, 'y');
  expect(await ports()).toEqual([8766, 8767]);

  // Ports in this set fail from the next request on. The new window can't open 8767 and shows one
  // relay, but the session entry must survive for the start after it.
  away.add('8767');
  expect((await start()).relays()).toHaveLength(1);
  away.clear();
  expect((await start()).relays()).toHaveLength(2);
  there.disconnect(8767);
  // This window writes its choice right after the other one has left 8767, perhaps before hearing
  // of it. The write must not bring 8767 back.
  here.select(8766);
  expect(await ports()).toEqual([8766]);
});

test('a stretch that the relay can’t bring in time is read in shorter ones', async () => {
  const spans: number[] = [];
  const { connection, ensureRelay } = open((path, _, query) => {
    if (path !== '/rithmic-history') return accounts;
    const [start, end] = ['start', 'end'].map(name => Number(query.get(name)));
    spans.push((end - start) / day);
    return end - start > 2 * day ? 504 : { symbol: 'MNQH6', bars: [{ time: start }] };
  });
  await connection.connect(8766, 'x');
  const bars = await connection.bars('MNQH6', day, 7 * day);
  // Six days fail, then three. The second half is not tried at three days again but goes straight
  // to 1.5, which makes four answers of one bar each.
  expect(spans).toEqual([6, 3, 1.5, 1.5, 1.5, 1.5]);
  expect(bars).toHaveLength(4);
  await expect(connection.bars('MNQH6', day, 7 * day + 1)).rejects.toThrow(
    'Période de lecture 1 min invalide.',
  );
  // Neither a 504 nor an invalid span means a lost relay, so no new link may be asked for.
  expect(ensureRelay).not.toHaveBeenCalled();
});

test('a relay that was lost is linked anew once for a history', async () => {
  let lost = true;
  const { connection, ensureRelay } = open(path =>
    path === '/rithmic-history' ? (lost ? 401 : { symbol: 'MNQH6', bars: [] }) : accounts,
  );
  await connection.connect(8766, 'x');
  // The mock links nothing and just lets the relay answer again, so the second read goes through
  // the same relay. A failure of that read would reach the caller, as there is no third.
  ensureRelay.mockImplementationOnce(async () => {
    lost = false;
  });
  await expect(connection.bars('MNQH6', day, 2 * day)).resolves.toEqual([]);
  expect(ensureRelay).toHaveBeenCalledWith({ force: true });
});
