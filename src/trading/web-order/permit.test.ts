/*
 * Checks which requests a reviewed order lets through, and when an account's marker outlives a
 * send. Drafts pass through `snapshotIntent` and `permitFor`, then `spend` is asked about one
 * request after another. Since an allowed request uses up part of the permit, the order of calls
 * within a test matters.
 */
import { expect, test } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { accepted, refused, unknown } from '../action-result';
import type { ZirivezDraft, ZirivezScope } from '../zirivez/types';
import { clearMarker, isMarked, reconciliationMessage, sendMarked } from './marker';
import { permitFor, snapshotIntent, spend, type Write } from './permit';

const account = { id: 1, canTrade: true, simulated: true };
const scope = { account, contract: { id: 'MNQ' } } as ZirivezScope;
/**
 * The two orders differ only in their bracket ticks, so a mix-up of their order shows there alone.
 */
const payloads = [8, 16].map(ticks => ({
  contractId: 'MNQ',
  type: 2,
  side: 0,
  size: 1,
  takeProfitBracket: { ticks, type: 1 },
}));
const entry = { kind: 'entry', payloads };
const close = {
  kind: 'close',
  path: '/Position/closeContract',
  body: { contractId: 'MNQ' },
  orderIds: new Set([7, 8, 9]),
};
const item = { side: 1, size: 2, type: 4 };
const move = {
  kind: 'protection',
  path: '/Order/modify',
  item,
  authorizedBody: { orderId: 7, stopPrice: 99 },
};

const snapshot = (draft: object) => snapshotIntent({ scope, summary: 'Ordre', ...draft } as ZirivezDraft);

/**
 * One permit, made at time 0, serves every call of the returned function, so `now` reads as
 * elapsed milliseconds.
 */
function permitted(draft: object) {
  const permit = permitFor(snapshot(draft)!, 0);
  return (path: string, body: object, more?: Partial<Write>, now = 0) =>
    spend(permit, { scope, path, body, accountState: account, ...more }, now);
}

test('an entry allows its orders once each, in the reviewed order', () => {
  const may = permitted(entry);
  const place = (slice: number, customTag = 'extension-x') =>
    may('/Order/place', { ...payloads[slice], customTag });
  // Each order is compared with `payloads[used]`, and a refusal leaves `used` as it is. At 0,
  // order 1 has 16 ticks instead of 8 and the tag 'other' lacks its prefix; order 0 then passes
  // and moves `used` to 1. After order 1 passes, index 2 holds nothing to match.
  expect([place(1), place(0, 'other'), place(0), place(0), place(1), place(1)]).toEqual([
    false,
    false,
    true,
    false,
    true,
    false,
  ]);
});

test('a close allows itself and its listed cancellations once each, in any order', () => {
  const may = permitted(close);
  const cancel = (orderId: number) => may('/Order/cancel', { orderId });
  expect([cancel(8), cancel(8), cancel(6), cancel(7)]).toEqual([true, false, false, true]);
  expect([may(close.path, close.body), may(close.path, close.body)]).toEqual([true, false]);
  expect([cancel(9), cancel(9)]).toEqual([true, false]);
  // Still 3 after three cancellations were spent, because the operation deletes ids from its own
  // copy of the set.
  expect(snapshot(close)?.summary).toBe('Ordre (3 ordre(s))');
});

test('a permit holds for its price, its scope, a simulated account and 30 s', () => {
  const may = permitted(move);
  const { path, authorizedBody: body } = move;
  expect(may(path, { ...body, stopPrice: 98 })).toBe(false);
  expect(may(path, { ...body, size: 5 })).toBe(false);
  expect(may(path, body, { scope: { ...scope } })).toBe(false);
  expect(may(path, body, { accountState: { ...account, simulated: undefined } })).toBe(false);
  // The limit itself still counts: 30 000 passes and 30 001 doesn't. The refusals above must not
  // use up the single write, or the last line would fail.
  expect(may(path, body, {}, 30_001)).toBe(false);
  expect(may(path, body, {}, 30_000)).toBe(true);
});

test.each([
  ['a live account', { ...entry, scope: { ...scope, account: { ...account, simulated: false } } }],
  ['an order for another account', { ...entry, payloads: [{ ...payloads[0], accountId: 2 }] }],
  ['an order on another contract', { ...entry, payloads: [{ ...payloads[0], contractId: 'NQ' }] }],
  ['a change of size', { ...move, authorizedBody: { orderId: 7, size: 9 } }],
  ['a reversal', { kind: 'reverse', orderIds: new Set() }],
])('%s is never reviewed', (_, draft) => expect(snapshot(draft)).toBeUndefined());

// The columns are the result, whether anything was allowed to leave, and whether the marker stays.
// In the last row nothing left, so only the result's `disarm` can keep the marker.
test.each([
  ['accepted', accepted('Oui'), true, false],
  ['refused before it left', refused('Non'), false, false],
  ['refused after a write', refused('Non'), true, true],
  ['unknown', unknown('?'), false, true],
])('the marker after a send that was %s', async (_, result, wrote, stays) => {
  const area = createMemoryArea();
  const send = () => sendMarked(area, 'key', { confirmed: () => true, run: async () => ({ result, wrote }) });
  // The second confirmation meets the lock of the first.
  expect(await Promise.all([send(), send()])).toEqual([result.text, reconciliationMessage]);
  expect(await isMarked(area, 'key')).toBe(stays);
  expect(await send()).toBe(stays ? reconciliationMessage : result.text);
  await clearMarker(area, 'key', () => true);
  expect(await send()).toBe(result.text);
});
