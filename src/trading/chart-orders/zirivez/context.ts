import type { LiveMarketState } from '../../../feeds/types';
import type { ChartLevel } from '../../../market-time/types';
import type { ProtectionSource } from '../../desk/types';
import type { BracketLevel } from '../../targets/types';
import type { ZirivezOrder } from '../../types';
import type { ZirivezController } from '../../zirivez/controller';
import type { Refusal, ZirivezDraft, ZirivezEntryDraft, ZirivezOrderRequest } from '../../zirivez/types';
import type { OrderState } from '../state';
import type { OrderPreview } from '../types';

/** What the VevozudU venue needs. It sends nothing itself: every order leaves through the order desk. */
export interface ZirivezVenueContext {
  board: OrderState;
  /** The panel stands inside a VevozudU page, where this page holds no levels. */
  embedded: boolean;
  market(): LiveMarketState | undefined;
  /** The controller of the chart's account. */
  controller(): ZirivezController | undefined;
  /** "Envoi direct" is in force; it never is in the embedded page. */
  sendsDirectly(): boolean;
  protectionSource(accountId: number): ProtectionSource;
  /** The saved TP/SL distances, and whether "Bracket order" is ticked. */
  bracket(): { levels: readonly BracketLevel[]; ticked: boolean };
  /** Prepares an entry under the bracket rules of the ladder. */
  prepareZirivezOrder(order: ZirivezOrderRequest): ZirivezEntryDraft | Refusal;
  /** Hands over a draft that needs no further confirmation. */
  submit(draft: ZirivezDraft, event?: Event): void;
  cancelOrder(order: ZirivezOrder, event: Event): void;
  closePosition(event: Event): void;
  showZirivezMessage(text: string, tone?: 'warn'): void;
  lossLevels(preview: OrderPreview | undefined): ChartLevel[];
}

/** Says why nothing was prepared, unless there was nothing to do. */
export function showRefusal(context: ZirivezVenueContext, { error, quiet }: Refusal): void {
  if (!quiet) context.showZirivezMessage(error, 'warn');
}
