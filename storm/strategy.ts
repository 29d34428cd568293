import type { LiveMarketState } from '../src/feeds/types';
import { createIdeaAccounts } from '../src/ideas/accounts/accounts';
import { createCloseNotes } from '../src/ideas/accounts/close-notes';
import type { IdeaSource } from '../src/ideas/accounts/source';
import { createDangers } from '../src/ideas/strategy/dangers';
import { storedStrategy } from '../src/ideas/strategy/definition';
import { createStrategyRunner } from '../src/ideas/strategy/runner';
import type { StorageArea } from '../src/shell/host';
import { after, every } from '../src/shell/worker-clock';
import { type AccountKey, brokerOf } from '../src/trading/accounts/account-key';

/** What a window's strategy works with. */
interface StrategyNeeds {
  account: AccountKey;
  source: IdeaSource;
  market: LiveMarketState;
  storage: StorageArea;
  alarm(text: string): void;
  say(text: string): void;
}

/** The ideas of a window, and a strategy that buys above 110 and sells below 90 of its own made-up candles. */
export function openStrategy({ account, source, market, storage, alarm, say }: StrategyNeeds) {
  const closed: object[] = [];
  const state = Object.assign(Object.create(market), {
    series: new Map([['5s', { closed, revision: 0 }]]),
  }) as LiveMarketState;
  const accounts = createIdeaAccounts({
    sources: { [brokerOf(account)]: source },
    market: () => state,
    chartAccount: () => account,
    linked: () => [],
    closes: createCloseNotes(storage),
    show() {},
    onChange() {},
  });
  const dangers = createDangers(raised => raised && alarm(raised));
  const runner = createStrategyRunner({
    getScope: accounts.strategyScope,
    send: accounts.sendStrategyOrder,
    dangers,
    say,
    readBias: () => undefined,
    changed() {},
    redraw() {},
  });
  const level = (direction: 1 | -1, threshold: number) =>
    [{ join: 'and', type: 'price-level', frame: '5s', direction, threshold }] as const;
  runner.run(storedStrategy({ mode: 'both', buy: [...level(1, 110)], sell: [...level(-1, 90)] }));
  every(1000, runner.sync);
  // The page asks for it all the time, which has the account's limits judged, too.
  every(1000, accounts.tradeIdeaOrderScope);

  let closedAt = 0;
  function close(c: number): void {
    closedAt = Date.now();
    closed.push({ time: Date.now() - 5000, endTime: Date.now(), o: c, h: c, l: c, c });
    runner.observe(state, Date.now());
  }
  return {
    isArmed: () => runner.armed,
    arm(): void {
      runner.arm();
      close(100);
    },
    /** A candle lasts 5 s: until then there is no other signal. */
    isDue: () => Date.now() - closedAt >= 5000,
    signal(side: string): void {
      close(side === 'buy' ? 120 : 80);
      after(5000, () => close(100));
    },
    /** Sends an idea with its stop and its target 10 points away. */
    idea(side: 1 | -1): void {
      const scope = accounts.tradeIdeaOrderScope();
      const entry = market.last?.price;
      if (!scope || scope.error || !entry) return;
      const ahead = 10 * side;
      const order = { side, entry, stop: entry - ahead, target: entry + ahead, quantity: 1 };
      void accounts.sendBracket(scope, { ...order, type: 'market' }, () => true);
    },
    warnings: dangers.warnings,
  };
}
