/*
 * Keeps one window's token and accounts in step with the session that windows share through
 * storage. A fresh session arrives from the recovery or from a storage change, and both go through
 * `start`, which swaps the token, tells the window and loads the accounts. `use` is the short way:
 * it sets a token and has it watched, but neither loads accounts nor calls `changed`.
 */
import { post } from '../../src/feeds/zirivez/zirivez-rest';
import type { StorageArea } from '../../src/shell/host';
import { after } from '../../src/shell/worker-clock';
import { createZirivezSessionRecovery } from '../../src/trading/session-recovery';
import type { ZirivezAccount, ZirivezSession } from '../../src/trading/types';
import { isSessionEnd } from '../../src/trading/zirivez/account/under-session';
import { makeZirivezSession, normalizeZirivezSession } from '../../src/trading/zirivez-session';

const key = 'zirivezSession';
const retryDelay = 3000;
const login = { userName: 'demo', apiKey: 'key', rememberKey: true, autoConnect: true };

/** The session of a window with its accounts, as `panel/market` renews and shares it. */
export function openSession(
  first: string,
  { area, accounts, changed }: { area: StorageArea; accounts: ZirivezAccount[]; changed(): void },
) {
  // Changed in place and handed out as it is, so callers must read its fields anew each time; a
  // copied token goes stale.
  const session = { token: undefined as string | undefined, accounts };

  const recovery = createZirivezSessionRecovery({
    storedSession: async () => (await area.get(key))[key],
    allowReconnect: async () => true,
    credentials: async () => login,
    validate: async (token, signal) => (await post('/Auth/validate', {}, token, signal)).newToken,
    signIn: async (credentials, signal) =>
      (await post('/Auth/loginKey', credentials, undefined, signal)).token,
    persist: fresh => area.set({ [key]: fresh }),
    connected: start,
    unavailable() {
      session.token = undefined;
      session.accounts = [];
      changed();
    },
  });

  function start(fresh: ZirivezSession): void {
    // The same session can come from both the recovery and the storage; the second time nothing is
    // loaded again.
    if (fresh.token === session.token) return;
    session.token = fresh.token;
    recovery.watch(fresh);
    changed();
    void load(fresh.token);
  }
  async function load(token: string): Promise<void> {
    try {
      const reply = await post('/Account/search', { onlyActiveAccounts: true }, token);
      // The token may have changed during the request. A late reply for the old one must not
      // replace the newer accounts.
      if (token !== session.token) return;
      session.accounts = reply.accounts as ZirivezAccount[];
      changed();
    } catch (error) {
      if (isSessionEnd(error)) return void recovery.reject(token);
      // Other failures are tried again after 3000 ms, but only while this token is still the
      // current one, so a replaced session ends its own retries.
      if (token === session.token) after(retryDelay, () => void load(token));
    }
  }
  area.onChanged.addListener(({ [key]: change }) => {
    const fresh = normalizeZirivezSession(change?.newValue);
    if (fresh) start(fresh);
  });

  function use(token: string): void {
    session.token = token;
    recovery.watch(makeZirivezSession(token));
  }
  use(first);
  return { session, use, reject: (token: string) => void recovery.reject(token) };
}
