/*
 * Checks which contract a test reads from the service, and how failures are worded. The REST call
 * `post` is mocked, so no network is used.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Contract } from '../../feeds/types';
import { post } from '../../feeds/zirivez/zirivez-rest';
import { loadTestZirivez } from './zirivez';

vi.mock('../../feeds/zirivez/zirivez-rest', { spy: true });
afterEach(() => vi.resetAllMocks());

const [march, june] = ['CON.F.US.ENQ.H26', 'CON.F.US.ENQ.M26'];
const selected = { id: 'CON.F.US.ENQ.Z25' } as Contract;

function load(start: string, expiry?: string) {
  const time = Date.parse(start);
  const { signal } = new AbortController();
  return loadTestZirivez(selected, 'token', time, time + 60_000, 60_000, expiry, signal);
}

/**
 * Makes `post` know just these contracts. One answer serves both the lookup, which reads
 * `contract`, and the history, which reads `bars`.
 */
function offer(...ids: string[]): void {
  vi.mocked(post).mockImplementation(async (_, body) => {
    const { contractId: id } = body as { contractId: string };
    return { contract: ids.includes(id) ? { id } : null, bars: [] };
  });
}

// The start date picks the expiry: March still leads on 3 March, June on the 17th. If the service
// knows neither, the selected contract is read.
test.each([
  ['2026-03-03T15:00Z', [march, june], march],
  ['2026-03-17T15:00Z', [march, june], june],
  ['2026-03-17T15:00Z', [], selected.id],
])('a test from %s on, where %j are known, reads %s', async (start, known, id) => {
  offer(...known);
  expect((await load(start)).contract.id).toBe(id);
  // The last call is the one for bars; unit 2 belongs to the minute frame.
  expect(vi.mocked(post).mock.lastCall?.[1]).toMatchObject({ contractId: id, unit: 2 });
});

test('an unknown expiry and a lost network fail in French', async () => {
  offer(march);
  await expect(load('2026-03-03T15:00Z', june)).rejects.toThrow('Échéance introuvable');
  vi.mocked(post).mockRejectedValue(new TypeError('Failed to fetch'));
  await expect(load('2026-03-03T15:00Z')).rejects.toThrow('VevozudU est injoignable');
});
