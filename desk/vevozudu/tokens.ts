import { createHmac, randomBytes } from 'node:crypto';
import type { DeskClock } from '../clock';

/** Issues the service's session tokens, and knows its own: three parts, with the expiry in the second. */
export function createTokens(clock: DeskClock, minutes: number) {
  const secret = randomBytes(16);
  const encode = (record: unknown) => Buffer.from(JSON.stringify(record)).toString('base64url');
  const sign = (text: string) => createHmac('sha256', secret).update(text).digest('base64url');
  const header = encode({ alg: 'HS256', typ: 'JWT' });
  let issued = 0;
  /** Tokens up to this number have been ended. */
  let ended = 0;

  return {
    issue(userName: string): string {
      const exp = Math.floor(clock.now() / 1000) + Math.round(minutes * 60);
      const text = `${header}.${encode({ sub: userName, jti: ++issued, exp })}`;
      return `${text}.${sign(text)}`;
    },

    /** The user of a token that still holds. */
    userOf(token: string): string | undefined {
      const [head, claims = '', signature] = token.split('.');
      if (signature !== sign(`${head}.${claims}`)) return undefined;
      const { sub, jti, exp } = JSON.parse(Buffer.from(claims, 'base64url').toString());
      return exp * 1000 > clock.now() && jti > ended ? sub : undefined;
    },

    /** Ends every session before its time. */
    endAll(): void {
      ended = issued;
    },
  };
}

export type Tokens = ReturnType<typeof createTokens>;
