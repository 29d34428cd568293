import type { AccountKey } from '../../trading/accounts/account-key';
import type { ActionResult } from '../../trading/action-result';
import type { LineDrag, OrderBoard } from '../../trading/chart-orders/types';
import type { OneClose } from '../../trading/desk/one-close';
import type { Question } from '../../trading/desk/question';
import type { OperationKind } from '../../trading/groups/operations';
import type { BracketLevel } from '../../trading/targets/types';
import type { IbkrBroker } from '../ibkr/broker';
import { sameIbkrChartScope, scopeKey } from './scope';
import type { Active, BrokerChartContext, RelayBroker, RelayScope } from './types';

/** What the orders at the relays work on. */
export interface RelayDesk {
  /** What the chart's account holds in the shown instrument, at this instant. */
  context(): BrokerChartContext | undefined;
  broker(provider: RelayScope['provider']): RelayBroker;
  /** Only asked for a context of IBKR. */
  ibkr(): IbkrBroker;
  board: OrderBoard & { dragged(): LineDrag | undefined };
  closing: Pick<OneClose, 'run'>;
  /** The chart shows the past or days to come. */
  paused(): boolean;
  grouped(): boolean;
  isLinked(account: AccountKey, id: number | string): boolean;
  /** Cancels the whole grouped entry of this order; false when it belongs to none. */
  cancelLinked(account: AccountKey, id: number | string): boolean;
  busy(): boolean;
  /** "Envoi direct" is on for the scope of the moment. */
  sendsDirectly(): boolean;
  /** How many contracts the trader allows the account at once; 0 is no cap. */
  contractCap(account: AccountKey): number;
  ask(question: Question): Promise<boolean>;
  /** Runs an operation as the only one of its kind, and shows its result. An exit withdraws an entry. */
  run(kind: OperationKind, work: (wanted: Active) => Promise<ActionResult>): Promise<ActionResult>;
  report(result: ActionResult): void;
  breakEvenTicks(): number;
  /** The TP and SL prepared for the next entries, by `scopeKey`. They last as long as the page. */
  entryProtections: Map<string, readonly BracketLevel[]>;
  changed(): void;
}

/** Why no TP or SL is placed or moved now: its price would be read off an old picture. */
export const pauseOf = (desk: Pick<RelayDesk, 'paused'>): string | undefined =>
  desk.paused() ? 'Reviens au graphique actuel pour placer un TP ou un SL.' : undefined;

/** The chart's context, provided that it is still about this scope and has this right. */
export function contextOf(
  desk: Pick<RelayDesk, 'context'>,
  scope: RelayScope,
  right: 'canSend' | 'canCancel' | 'canClose' = 'canSend',
) {
  const context = desk.context();
  return context?.[right] && sameIbkrChartScope(scope, context.scope) ? context : undefined;
}

/** The chart still trades this scope, and can. */
export const ibkrScopeMatches = (desk: Pick<RelayDesk, 'context'>, scope: RelayScope): boolean =>
  contextOf(desk, scope) !== undefined;

/** The TP and SL that an entry of this context would take along. */
export function brokerEntryProtection(desk: RelayDesk, context: BrokerChartContext | undefined) {
  return context?.scope && !context.position?.quantity
    ? desk.entryProtections.get(scopeKey(context.scope))
    : undefined;
}
