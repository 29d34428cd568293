import { withLock } from '../shell/locks';
import type { ZirivezSession } from './types';

/** Key of the session in the session storage area. */
export const zirivezSessionKey = 'zirivezSession';

/** The longest life of a session, in ms. */
export const sessionLifetime = 86_400_000;

/** When a token says that it ends, in ms; nothing for a token without a readable claim. */
export function tokenExpiry(token: string): number | undefined {
  const parts = token.split('.');
  if (parts.length !== 3 || !/^[\w-]+$/.test(parts[1])) return undefined;
  try {
    const claims: unknown = JSON.parse(atob(parts[1].replaceAll('-', '+').replaceAll('_', '/')));
    const { exp } = claims as { exp?: unknown };
    return Number.isSafeInteger(exp) && (exp as number) > 0 ? (exp as number) * 1000 : undefined;
  } catch {
    return undefined;
  }
}

/** The session in a stored value, its end capped by the token's claim and the longest life. It may have ended. */
export function normalizeZirivezSession(value: unknown, now = Date.now()): ZirivezSession | undefined {
  const { token, expiresAt } = (value ?? {}) as Partial<ZirivezSession>;
  if (typeof token !== 'string' || !token || !Number.isFinite(expiresAt)) return undefined;
  return {
    token,
    expiresAt: Math.min(expiresAt!, tokenExpiry(token) ?? Number.POSITIVE_INFINITY, now + sessionLifetime),
  };
}

/** The session of a fresh token. */
export function makeZirivezSession(token: unknown, now = Date.now()): ZirivezSession | undefined {
  return normalizeZirivezSession({ token, expiresAt: now + sessionLifetime }, now);
}

/** Runs work that writes the session while no other window does. The signal ends only the wait for its turn. */
export function withZirivezSessionLock<Result>(
  work: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  return withLock('quorvantelis-zirivez-session', work, { signal });
}
