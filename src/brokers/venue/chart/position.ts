/*
 * Describes the open position for the chart and the ladder, and closes it on request. Both sides
 * use the same test for whether a close is possible. A close asks for confirmation unless the desk
 * sends directly, and the position is checked again before the broker is told to go flat.
 */
import { accepted, unsent } from '../../../trading/action-result';
import type { ChartPosition } from '../../../trading/chart-orders/types';
import { positionPnl } from '../../../trading/open-pnl';
import { holds } from '../order-rules';
import { ibkrPositionMark } from '../quotes';
import { contextOf, type RelayDesk } from '../relay-desk';
import type { BrokerChartContext } from '../types';

/**
 * One order that isn't owned blocks the close, since closing cancels orders too. An empty order
 * list passes.
 */
const isClosable = ({ canClose, orders }: BrokerChartContext) =>
  canClose && orders.every(({ owned }) => owned);

/** The position as the chart and the ladder show it. */
export function ibkrChartPosition(
  context: BrokerChartContext | undefined,
  last: number | undefined,
): ChartPosition | undefined {
  const { quantity, entryPrice: average } = context?.position ?? {};
  if (!context || !quantity || average === undefined || !Number.isFinite(average)) return undefined;
  const isIbkr = context.provider === 'IBKR';
  // The other provider has no mark while its account is unread, even if a last price was passed
  // in.
  const mark = isIbkr ? ibkrPositionMark(context) : context.isUnread ? undefined : last;
  return {
    source: isIbkr ? 'ibkr' : 'rithmic',
    quantity,
    isOld: context.isUnread,
    average,
    mark,
    openNet: positionPnl(quantity, average, mark, context.scope?.state.contract),
    canClose: isClosable(context),
  };
}

/** Cancels the contract's orders and closes the position that the line showed. */
export async function closeIbkrChartPosition(desk: RelayDesk): Promise<void> {
  const context = desk.context();
  const { scope, position } = context ?? {};
  const changed = unsent(
    'Le compte, la position ou ses ordres ont changé. La fermeture n’a pas été envoyée.',
  );
  if (!context || !scope || !position || !isClosable(context)) return desk.report(changed);
  const title = `Fermer la position ${scope.provider} et annuler les ordres · ${scope.contract.symbol} ?`;
  if (!desk.sendsDirectly() && !(await desk.ask({ title, lines: [context.label], yes: 'Confirmer' }))) return;
  // Runs after the confirmation, which may have taken a while, and is handed on to manage as well.
  // For IBKR, size and average must still match those captured above; otherwise a context that can
  // still close is enough.
  function active(): boolean {
    const now = contextOf(desk, scope!, 'canClose');
    return scope!.provider === 'IBKR'
      ? holds(now, position!.quantity, position!.entryPrice!)
      : now !== undefined;
  }
  const progress = (text: string) => desk.report(accepted(text));
  await desk.closing.run(() =>
    desk.run('exit', async () =>
      active() ? desk.broker(scope.provider).manage('flat', scope, active, progress) : changed,
    ),
  );
}
