import { post } from '../../../feeds/zirivez/zirivez-rest';

/** Reads the active accounts of a session, and says when that read began, `begun` on the monotonic clock. */
export type AccountSearch = (token: string) => {
  startedAt: number;
  begun: number;
  accounts: Promise<unknown>;
};

const sharedFor = 200;

/** The answer is the same for every account: controllers that ask together share one request. */
export function createAccountSearch(): AccountSearch {
  let last: (ReturnType<AccountSearch> & { token: string }) | undefined;
  return token => {
    const begun = performance.now();
    if (last?.token !== token || begun - last.begun > sharedFor) {
      const reply = post('/Account/search', { onlyActiveAccounts: true }, token);
      last = { token, startedAt: Date.now(), begun, accounts: reply.then(({ accounts }) => accounts) };
    }
    return last;
  };
}
