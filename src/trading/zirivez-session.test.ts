/*
 * Checks that a session ends at the earliest of its stored end, its token's `exp` claim and one
 * day from now, with a fixed `now` to make the times exact.
 */
import { expect, test } from 'vitest';
import { makeZirivezSession, normalizeZirivezSession, sessionLifetime } from './zirivez-session';

const now = Date.parse('2026-03-06T14:25:00Z');
const claim = (claims: object) =>
  `a.${btoa(JSON.stringify(claims)).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')}.c`;
/**
 * In seconds, as `exp` is: two hours ahead.
 */
const soon = now / 1000 + 7200;

// The last four tokens have no usable claim or one 97,200 s ahead, so the cap of 86,400 s decides.
test.each([
  [claim({ exp: soon, name: '>>>???' }), now + 7_200_000],
  [claim({ exp: '7' }), now + sessionLifetime],
  [claim({ exp: soon + 90_000 }), now + sessionLifetime],
  [`${claim({ exp: soon })}.d`, now + sessionLifetime],
  ['a.é.c', now + sessionLifetime],
])('the token %s ends when it says so, within a day', (token, expiresAt) => {
  expect(makeZirivezSession(token, now)).toEqual({ token, expiresAt });
});

test('a stored session is capped again when it is read, and junk is no session', () => {
  expect(normalizeZirivezSession({ token: 'a', expiresAt: now * 2 }, now)?.expiresAt).toBe(
    now + sessionLifetime,
  );
  // An end long past is kept: reading doesn't judge whether the session is over.
  expect(normalizeZirivezSession({ token: 'a', expiresAt: 5 }, now)?.expiresAt).toBe(5);
  for (const junk of [undefined, null, 'a', { token: '', expiresAt: now }, { token: 'a', expiresAt: '5' }])
    expect(normalizeZirivezSession(junk, now)).toBeUndefined();
});
