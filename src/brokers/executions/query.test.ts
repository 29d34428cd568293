/*
 * Checks how execution times are read, how the IBKR cache survives rival windows and failing
 * storage, and how a query reads months. The cache tests share one in-memory storage between
 * several caches, each standing for a window. The query tests replace `fetch` and the clock, and
 * compare the status line that the trader would see.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { statusParts } from './dialog';
import { createIbkrCache, ibkrExecutionTime } from './ibkr-cache';
import { createExecutionQuery } from './query';
import type { ExecutionContext } from './types';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const told = (id: string, more = {}) => ({ id, account: 'DU1', time: 5, ...more });

// On 10 March 2025 New York is four hours behind UTC, so 09:30 becomes 13:30. The night before,
// its clocks skip from 02:00 to 03:00, so 02:30 has no time. An unknown zone and a missing one
// give none either.
test.each([
  ['20250310 09:30:00 America/New_York', Date.parse('2025-03-10T13:30Z')],
  ['20250310-00:30:00 US/Central', Date.parse('2025-03-10T05:30Z')],
  ['20250309 02:30:00 America/New_York', undefined],
  ['20250310 09:30:00 Nulle/Part', undefined],
  ['20250310 09:30:00', undefined],
])('the time of %s', (date, time) => expect(ibkrExecutionTime({ date })).toBe(time));

test('neither two windows nor a failed read lose a stored IBKR execution', async () => {
  // Revision a.02 must beat a.01 in whichever order they are stored. Both tellings of b.01 must
  // merge, and the null price must not wipe out the known one.
  const storage = createMemoryArea();
  const [one, other] = [createIbkrCache(storage), createIbkrCache(storage)];
  await Promise.all([
    one.add([told('a.02', { price: 2 }), told('b.01', { price: 1 })], 'paper'),
    other.add(
      [told('a.01', { price: 1 }), told('b.01', { price: null, commission: 3 }), told('c.01')],
      'paper',
    ),
  ]);
  vi.spyOn(storage, 'get').mockRejectedValueOnce(new Error('refused'));
  const late = createIbkrCache(storage);
  await late.add([told('d.01')], 'paper');
  await late.add([], 'paper');
  expect((await storage.get('ibkrExecutionHistory')).ibkrExecutionHistory).toMatchObject([
    { id: 'a.02', price: 2 },
    { id: 'b.01', price: 1, commission: 3 },
    { id: 'c.01' },
    { id: 'd.01' },
  ]);
});

test('an execution whose write has failed outlasts another window’s, and a failed first read is made up for', async () => {
  const storage = createMemoryArea();
  const [one, other] = [createIbkrCache(storage), createIbkrCache(storage)];
  const ids = (cache: typeof one) => [...cache.rows()].map(({ id }) => id).sort();
  await one.exchange();
  // The refused write leaves a.01 in the memory of `one`. The later `add` without executions tries
  // to store it again, which is why `late` can find it.
  vi.spyOn(storage, 'set').mockRejectedValueOnce(new Error('full'));
  await one.add([told('a.01')], 'paper');
  await other.add([told('b.01')], 'paper');
  await new Promise(done => setTimeout(done));
  expect(ids(one)).toContain('a.01');
  await one.add([], 'paper');
  const late = createIbkrCache(storage);
  vi.spyOn(storage, 'get').mockRejectedValueOnce(new Error('refused'));
  await late.exchange();
  await late.add([told('b.01')], 'paper');
  expect(ids(late)).toEqual(['a.01', 'b.01']);
});

function open() {
  // Only `Date` is faked, so that the real timers in `ask` still run. It is 19:00 in New York on
  // the last day of September.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2025-09-30T23:00Z') });
  const broker = { trades: [] as object[], status: 200, asked: 0 };
  vi.stubGlobal('fetch', async () => {
    broker.asked++;
    return Response.json({ success: true, trades: broker.trades }, { status: broker.status });
  });
  const context = { token: 't', accounts: [{ key: '7', broker: 'zirivez', name: 'A' }] } as ExecutionContext;
  const query = createExecutionQuery(
    () => context,
    createMemoryArea(),
    () => {},
  );
  async function ask(months: number[], weekdays: number[] = []) {
    query.start({ accounts: ['7'], years: [2025], months, weekdays });
    while (query.found().pending) await new Promise(done => setTimeout(done));
    // The French formats may hold no-break spaces, which become plain ones for the comparison.
    return statusParts(query.found(), true).join(' | ').replace(/\s/g, ' ');
  }
  return { broker, ask };
}

// A Tuesday in New York, although its trading date is the first of October.
const lastEvening = {
  id: 1,
  accountId: 7,
  creationTimestamp: '2025-10-01T00:00:00Z',
  profitAndLoss: 10,
  fees: 1,
};

test('a month is read until it has been read after its end', async () => {
  const { broker, ask } = open();
  expect(await ask([8])).toBe('Aucune exécution pour ces filtres.');
  broker.trades = [lastEvening, { ...lastEvening, id: 2, voided: true }];
  // September ended in New York at 04:00 UTC. The first read came before that and is repeated;
  // this one comes after it and completes the month, so the third question causes no request.
  vi.setSystemTime(Date.parse('2025-10-01T05:00Z'));
  expect(await ask([8], [2])).toBe('1 ligne d’exécution · Net VevozudU +9,00 USD');
  expect(await ask([8], [3])).toBe('Aucune exécution pour ces filtres.');
  expect(broker.asked).toBe(2);
  expect(await ask([11])).toBe('Coche un mois et une année qui couvrent une période écoulée.');
});

test('a rate limit ends the reading, is told once, and keeps the rows', async () => {
  const { broker, ask } = open();
  broker.trades = [{ ...lastEvening, creationTimestamp: '2025-09-02T14:00:00Z' }];
  await ask([8]);
  broker.status = 429;
  // September is asked first, as the newest, and its refusal also ends the wait for August and
  // July. Hence two requests in total.
  expect(await ask([6, 7, 8])).toMatch(
    /^1 ligne .* USD \| VevozudU limite les requêtes\. Réessaie avec Afficher\.$/,
  );
  expect(broker.asked).toBe(2);
});
