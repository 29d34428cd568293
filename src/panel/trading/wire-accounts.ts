import {
  createAccountChoice,
  showAccountControls,
  zirivezSource,
} from '../../trading/accounts/account-choice';
import { type AccountKey, type Broker, brokerOf, zirivezKey } from '../../trading/accounts/account-key';
import { createDepartures } from '../../trading/accounts/departures';
import type {
  AccountChange,
  AccountHolding,
  AccountSource,
  Departure,
  GuardedReader,
} from '../../trading/accounts/types';
import { askQuestion } from '../../trading/desk/question';
import type { ZirivezAccount } from '../../trading/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The account that the chart trades on, and the accounts linked to it. */
export interface Accounts {
  /** The account chosen in the picker; with a broker, only when it is one of that broker's. */
  chartAccount(broker?: Broker): AccountKey | undefined;
  /** The chart's account when it is one of the VevozudU session. */
  zirivezAccount(): ZirivezAccount | undefined;
  /** Chooses an offered account without a question, as a ticket does. */
  select(key: AccountKey): void;
  /** Hears of every change of the chart's account, after it was made. */
  onChange(listener: (change: AccountChange) => void): void;
  /** Offers a broker's accounts in the picker. */
  addSource(source: AccountSource): void;
  /** The chart's account, or the one that will be once its session or relay is back. */
  remembered(): AccountKey | undefined;
  /** The picker has this account. */
  isOffered(key: AccountKey): boolean;
  /** Takes up the account of an earlier page as soon as it is offered. */
  resume(key: AccountKey): void;
  /** The account that went with the VevozudU session is not to come back with the next one. */
  forgetInterrupted(): void;
  /** Tells what the accounts of a broker hold. */
  addHoldings(broker: Broker, read: (key: AccountKey) => AccountHolding | undefined): void;
  /** What an account holds, as last read; nothing while it can't be read. */
  holding(key: AccountKey): AccountHolding | undefined;
  /** Rebuilds the picker: call it when a broker's list has changed. */
  refreshTradingAccountChoices(): void;
  /** Brings the account picker and its controls in line. */
  syncTradingAccountControls(): void;
  /** Tells what this page guards at a broker. `agreed` hears of a departure after the trader's yes, right before it begins. */
  addGuarded(read: GuardedReader, agreed?: (departure: Departure) => void): void;
  /** What would go unwatched, in French. */
  unwatched(departure: Departure): string[];
  /**
   * Runs `go` at once when nothing would go unwatched, else after the trader's explicit yes; `stay` after a no. `group` are
   * the accounts that will be linked from then on.
   */
  depart(departure: Departure, go: () => void, stay?: () => void, group?: readonly AccountKey[]): void;
}

/** Connects the choice of the trading account and the linked accounts to the panel. */
export function wireAccounts(panel: Panel, trading: () => Trading): Accounts {
  const { addGuarded, depart, unwatched } = createDepartures(askQuestion, departure => {
    if (departure === 'group') return [choice.chosen() ?? []].flat();
    return departure === 'account' ? (panel.trading?.groups.keys() ?? []) : [];
  });
  const choice = createAccountChoice(go => depart('account', go));
  const holdings = new Map<Broker, (key: AccountKey) => AccountHolding | undefined>();

  function chartAccount(broker?: Broker): AccountKey | undefined {
    const key = choice.chosen();
    return key && (!broker || brokerOf(key) === broker) ? key : undefined;
  }

  function syncTradingAccountControls(): void {
    const key = choice.chosen();
    showAccountControls(
      panel.replayMarket !== undefined,
      panel.token !== undefined || choice.hasAccounts(),
      key ? brokerOf(key) : undefined,
    );
    if (panel.trading) trading().groups.syncIbkrChartTrading();
  }

  choice.addSource(zirivezSource(() => panel.zirivezAccounts, panel.mode.embedded));
  choice.onChange(syncTradingAccountControls);
  // A browser shows only its own question for its own close button.
  addEventListener('beforeunload', event => {
    if (unwatched('window').length) event.preventDefault();
  });

  return {
    chartAccount,
    zirivezAccount: () => panel.zirivezAccounts.find(({ id }) => zirivezKey(id) === choice.chosen()),
    select: choice.select,
    onChange: choice.onChange,
    addSource: choice.addSource,
    remembered: choice.remembered,
    isOffered: choice.isOffered,
    resume: choice.resume,
    forgetInterrupted: choice.forgetInterrupted,
    addHoldings: (broker, read) => void holdings.set(broker, read),
    holding: key => holdings.get(brokerOf(key))?.(key),
    refreshTradingAccountChoices() {
      choice.refresh();
      syncTradingAccountControls();
    },
    syncTradingAccountControls,
    addGuarded,
    unwatched,
    depart,
  };
}
