import type { OrderBarState } from '../../shell/android/android-order-bar';
import type { ActionResult } from '../action-result';
import type { Side } from '../sides';

/** An operation that is ready to leave. */
export interface DeskDraft {
  /** What the trader confirms. */
  summary: string;
  /** The account, contract and session that it was prepared for are still in force. */
  stands?(): boolean;
  send(): Promise<ActionResult>;
  /** Hands it to the protected confirmation of the embedded page. Without it, it is refused there. */
  reviewEmbedded?(event?: Event): void;
  /** The trader has just confirmed it elsewhere, as on a draft's line of the chart. */
  confirmed?: boolean;
}

/** Who protects the entries of a VevozudU account. */
export type ProtectionSource = 'extension' | 'local' | 'platform';

/** What the replay does behind the controls that it shares with live trading. */
export interface ReplayDesk {
  /** Its share of the phone's order bar. */
  orderBar(): Pick<OrderBarState, 'position' | 'message' | 'realized' | 'open'>;
  placeMarket(side: Side, quantity: number): void;
  breakEvenReady(offsetTicks: number): boolean;
  applyBreakEven(offsetTicks: number): void;
}
