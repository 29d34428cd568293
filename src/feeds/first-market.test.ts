/*
 * Follows answers asked for ahead from `askForFirstMarket` to the calls that take them, with
 * `fetch` replaced by a recorder. An answer is taken only by a call with the same path, body and
 * token; any other call reaches the recorder and lengthens its list.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { frames } from '../market-time/time/frames';
import { askForFirstMarket, candlesAskedUntil, contractsBody, contractsPath } from './first-market';
import { refreshRequest, retrieveBars } from './history-request';
import { postOrTake } from './zirivez/asked-ahead';

/**
 * Only the H expiry is active, so the choice MNQ leads to candles for MNQH.
 */
const contracts = ['H', 'M'].map(month => ({
  id: `MNQ${month}`,
  name: `MNQ${month}6`,
  symbolId: 'F.US.MNQ',
  activeContract: month === 'H',
}));
const unit = (key: string) => frames.find(frame => frame.key === key)!;
const { signal } = new AbortController();
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** VevozudU with a list of the calls that it answered. */
function serve(): string[] {
  const calls: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { headers }: { headers: Record<string, string> }) => {
    calls.push(`${url.slice(url.lastIndexOf('/') + 1)} ${headers.Authorization}`);
    return Response.json({ success: true, contracts, bars: [] });
  });
  return calls;
}

test('candles that were asked for ahead go once, to the same session, contract and unit', async () => {
  const calls = serve();
  await askForFirstMarket('mine', { contract: 'MNQ', unit: '15m' });
  expect(calls).toEqual(['available Bearer mine', 'retrieveBars Bearer mine']);
  expect(candlesAskedUntil('MNQM', unit('15m'))).toBeUndefined();
  expect(candlesAskedUntil('MNQH', unit('5m'))).toBeUndefined();
  // The end time is part of the body, so it is read back from the waiting request; a fresh
  // `Date.now()` could differ and miss the match.
  const request = refreshRequest(unit('15m'), undefined, candlesAskedUntil('MNQH', unit('15m'))!);

  await retrieveBars('MNQH', request, 'other', signal);
  await postOrTake(contractsPath, contractsBody, 'mine', signal);
  await retrieveBars('MNQH', request, 'mine', signal);
  // The other session goes to the network, while both calls of `mine` take what waits.
  expect(calls.slice(2)).toEqual(['retrieveBars Bearer other']);
  await retrieveBars('MNQH', request, 'mine', signal);
  // The waiting candles are used up, so the same request is now sent as a fourth call.
  expect(calls).toHaveLength(4);
  expect(candlesAskedUntil('MNQH', unit('15m'))).toBeUndefined();
});

test('an answer that nobody takes is soon too old', async () => {
  vi.useFakeTimers();
  const calls = serve();
  await askForFirstMarket('mine', { contract: 'MNQ', unit: '5m' });
  vi.advanceTimersByTime(15_000);
  expect(candlesAskedUntil('MNQH', unit('5m'))).toBeUndefined();
  await postOrTake(contractsPath, contractsBody, 'mine', signal);
  // Two calls were made ahead; the third shows that the catalogue's answer has lapsed too.
  expect(calls).toHaveLength(3);
});
