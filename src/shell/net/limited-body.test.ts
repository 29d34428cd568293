/*
 * Checks `limitedBody` exactly at its limit, without a body, and against a stream that has no end.
 */
import { expect, test } from 'vitest';
import { limitedBody, TooLong } from './limited-body';

test('an answer is read up to its limit, and one that goes on for ever is let go', async () => {
  // An 'é' takes two bytes in UTF-8, so this is exactly 100,000 bytes: the limit counts bytes and
  // is inclusive.
  const text = 'é'.repeat(50_000);
  expect(new TextDecoder().decode(await limitedBody(new Response(text), 100_000))).toBe(text);
  expect(await limitedBody(new Response(null), 0)).toHaveLength(0);

  let given = 0;
  let isLetGo = false;
  const endless = new ReadableStream({
    pull: control => control.enqueue(new Uint8Array(1000).fill(++given)),
    cancel: () => void (isLetGo = true),
  });
  await expect(limitedBody(new Response(endless), 10_000)).rejects.toBeInstanceOf(TooLong);
  // Ten pieces of 1000 bytes fit and the eleventh fails; the looser bound leaves room for pieces
  // queued ahead.
  expect([given < 20, isLetGo]).toEqual([true, true]);
});
