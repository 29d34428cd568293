import type { OpenTrade } from '../../tables-alerts/timers/countdowns';
import type { BrokerView, MessageTone, StayingWarning, WatchChange, ZirivezController } from '../../trading/zirivez/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The order controllers of the VevozudU accounts. */
export interface ZirivezAccounts {
  /** The controller of the chart's account; nothing while that is no VevozudU account. */
  chart(): ZirivezController | undefined;
  /** The view of the chart's account. */
  view(): BrokerView | undefined;
  /** The one controller of an account. It has a view while the chart or an armed group holds the account. */
  controller(accountId: number): ZirivezController;
  /** To be called when the account, the group, the session, the contract or the replay may have changed. */
  sync(): void;
  /** Tells of every change of a view or a warning, at once: draw in the next frame. */
  onChange(listener: () => void): void;
  /** Tells of every line for the trader. */
  onMessage(listener: (text: string, tone: MessageTone) => void): void;
  /** The dangers of all accounts that must stay on the screen. */
  warnings(): StayingWarning[];
  /** What a change would leave unwatched, a sentence each; ask the trader unless it is empty. */
  unwatchedBy(change: WatchChange): string[];
  /** Tells the levels that this page guards of a new price. */
  observeLocalLevels(price: number, time: number): void;
  /** This page watches a take-profit or a stop that the broker doesn't know. */
  hasLocalTargets(): boolean;
  /** The open position of the chart's account in the shown contract, for the trade timer. */
  openTrade(now: number): OpenTrade | undefined;
}

/** Connects the VevozudU order controllers to the panel. */
export function wireZirivez(_panel: Panel, _trading: () => Trading): ZirivezAccounts {
  return {
    chart: () => undefined,
    view: () => undefined,
    controller() {
      throw new Error('No controller yet.');
    },
    sync() {},
    onChange() {},
    onMessage() {},
    warnings: () => [],
    unwatchedBy: () => [],
    observeLocalLevels() {},
    hasLocalTargets: () => false,
    openTrade: () => undefined,
  };
}
