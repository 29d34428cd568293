import { guard } from '../../../shell/guard';
import type { ProfileId, RiskLiquidation, WatchedAccount } from '../types';
import type { RiskProfiles } from './profiles';

/** After how many ms the trader hears that an exit is still due, and how often. */
const patience = 5000;

/** What the watch works with. */
export interface LimitWatchNeeds {
  profiles: Pick<RiskProfiles, 'live' | 'completeLiquidation'>;
  /** Closes an open question about an order of this account. */
  dismissReview(account: ProfileId): void;
  /** Tells the trader of an exit that is late. */
  warn(account: ProfileId, text: string): void;
}

/** An exit that is due. */
interface Demand {
  warnAt: number;
  running: boolean;
}

/** Asks every registered account whether a limit demands an exit, and has its broker carry that out. */
export function createLimitWatch({ profiles, dismissReview, warn }: LimitWatchNeeds) {
  const accounts = new Map<WatchedAccount, Demand | undefined>();

  async function exit(account: WatchedAccount, rule: RiskLiquidation, demand: Demand): Promise<void> {
    demand.running = true;
    try {
      if (await account.exit(rule)) await profiles.completeLiquidation(account.id, rule);
    } finally {
      demand.running = false;
    }
  }

  function checkAccount(account: WatchedAccount, known: Demand | undefined): void {
    const metrics = account.metrics();
    const rule = metrics && profiles.live(account.id, metrics).liquidation;
    // A rule that blocks asks all day; one that doesn't must run once even when flat, to be recorded.
    if (!rule || (rule.blocked && !account.exposed())) {
      if (known && !known.running) accounts.set(account, undefined);
      return;
    }
    // On a clock that nobody sets.
    const now = performance.now();
    const demand = known ?? { warnAt: now + patience, running: false };
    accounts.set(account, demand);
    // Before the busy test: the question may be what keeps the account busy.
    dismissReview(account.id);
    if (now >= demand.warnAt) {
      demand.warnAt = now + patience;
      warn(
        account.id,
        `${rule.label} · La liquidation n’est pas terminée. Vérifie le compte chez le courtier.`,
      );
    }
    if (!demand.running && !account.busy()) void guard('limit exit', () => exit(account, rule, demand));
  }

  return {
    /** Watches an account until the function that comes back is called. */
    watch(account: WatchedAccount): () => void {
      accounts.set(account, undefined);
      return () => void accounts.delete(account);
    },
    check(): void {
      for (const [account, demand] of accounts) guard('limit watch', () => checkAccount(account, demand));
    },
  };
}
