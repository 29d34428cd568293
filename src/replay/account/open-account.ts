import { globexBounds } from '../../market-time/time/clock';
import { rewindReplayOrders } from '../../trading/simulated/orders';
import type { BracketSettings, ReplayCosts } from '../../trading/simulated/types';
import type { AccountHistory, PnlDay, ReplayAccount } from './types';

/** What an account starts from. */
export interface AccountOpening {
  start: number;
  startingBalance: number;
  costs: ReplayCosts;
  /** The account to go on with, as it stood at `rewindTo`. */
  restored?: { history: AccountHistory; rewindTo: number };
  /** For a fresh account: those of the replay that it replaces, when the contract is the same. */
  bracketSettings?: BracketSettings;
}

const noBracket: BracketSettings = { enabled: false, levels: [], average: true };

function historyAt(history: AccountHistory, rewindTo: number): AccountHistory {
  const cut = <Version extends { time: number }>(versions: readonly Version[]) =>
    versions.filter(({ time }) => time <= rewindTo);
  return {
    orders: rewindReplayOrders(history.orders, rewindTo),
    targetChanges: cut(history.targetChanges),
    chartTargetChanges: cut(history.chartTargetChanges),
    bracketSettingsChanges: cut(history.bracketSettingsChanges),
    lockChanges: cut(history.lockChanges),
    dayChanges: cut(history.dayChanges),
    targetHits: cut(history.targetHits),
    targetsVisible: history.targetsVisible,
  };
}

const freshHistory = (start: number, settings = noBracket): AccountHistory => ({
  orders: [],
  targetChanges: [],
  chartTargetChanges: [],
  bracketSettingsChanges: [{ time: start - 1, settings }],
  lockChanges: [],
  dayChanges: [],
  targetHits: [],
  targetsVisible: false,
});

/** A new account, or an earlier one as it stood at a time. It needs no bar to be played again. */
export function openAccount(opening: AccountOpening): ReplayAccount {
  const { start, startingBalance, costs, restored } = opening;
  const history = restored
    ? historyAt(restored.history, restored.rewindTo)
    : freshHistory(start, opening.bracketSettings);
  const firstDay: PnlDay = {
    pnlSession: globexBounds(start),
    riskDayEquity: startingBalance,
    dailyPnlBaseline: 0,
    dailyCostBaseline: 0,
  };
  return {
    ...history,
    ...(history.dayChanges.at(-1)?.day ?? firstDay),
    startingBalance,
    costs,
    bracketSettings: history.bracketSettingsChanges.at(-1)?.settings ?? noBracket,
    riskLocks: history.lockChanges.at(-1)?.locks ?? {},
  };
}

/** The history alone, which can be kept without keeping its replay's candles. */
export const accountHistory = (account: ReplayAccount): AccountHistory =>
  historyAt(account, Number.POSITIVE_INFINITY);
