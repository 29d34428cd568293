import { ibkrDatedMicroRoot, isConId, sameIbkrMicroFuture } from '../../../feeds/relays/ibkr-contracts';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { biasChanged } from '../../../trading/risk/orders/order-block';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { runEntry } from '../core';
import type { DirectOrder, IbkrCore, Instrument, OrderBody, Target } from '../types';
import { contextChanged, directly, orderBody } from './body';
import { checkIbkrOrder, type Decision, microOrderTypes, seemsToReduce } from './check';
import { sendEntryBracket } from './entry-bracket';
import { previewIdeaMargin } from './margin';
import { post, sendUncertain, timingText } from './post';
import { entryBracketError } from './tranches';

/** Why an order with another type, with exits or for a group can't be sent in a micro future. */
export const microOrdersOnly =
  'Le microcontrat IBKR accepte les ordres individuels Market, Limit et Stop Market.';

function objection(instrument: Instrument, order: DirectOrder): string | undefined {
  const { symbol, secType, conId, exchange } = instrument;
  const { exits, entryBrackets, type } = order;
  const isPlain = microOrderTypes.includes(type) && !exits && !entryBrackets;
  if (ibkrDatedMicroRoot(symbol) && !(isPlain && sameIbkrMicroFuture(symbol, instrument)))
    return microOrdersOnly;
  if (!entryBrackets) return undefined;
  const error = entryBracketError(order, entryBrackets, secType !== 'STK');
  return error ?? (symbol && isConId(conId) && exchange ? undefined : contextChanged);
}

/** Transmits an order that has just passed its checks, and words the result. */
export async function transmit(
  core: IbkrCore,
  request: OrderBody & Decision & { action: string },
  { symbol, clicked }: { symbol: string; clicked: number },
): Promise<ActionResult> {
  const sent = performance.now();
  const { id } = await post(core, { ...request }, sendUncertain);
  const exits = request.action === 'bracket' ? ' avec TP/SL' : '';
  const timing = timingText(clicked, sent);
  return accepted(`Ordre IBKR${exits} #${id} transmis · ${symbol}`, { orderId: id, timing });
}

/** Sends an order without the ticket's preview: from the chart, the ladder, an idea or a strategy. */
export async function direct(
  core: IbkrCore,
  target: Target,
  order: DirectOrder,
  active: Active,
  intent?: 'open',
): Promise<ActionResult> {
  const clicked = performance.now();
  const { account, instrument } = target;
  const refusal = objection(instrument, order);
  if (refusal) return refused(refusal);
  if (!active()) return unsent(contextChanged);
  const { symbol } = instrument;
  const body = orderBody(target, order);

  async function send(turn: Turn): Promise<ActionResult> {
    await core.services.profiles.load(ibkrKey(account));
    if (order.entryBrackets) return sendEntryBracket(core, turn, target, order, order.entryBrackets, clicked);
    const wasAsked = turn.approval.signature !== undefined;
    if (wasAsked || !core.accounts.isFresh(account)) await core.accounts.syncSnapshot(account, symbol);
    const check = () => checkIbkrOrder(core, turn, body, { context: symbol, intent });
    const decision = check();
    if (!order.exits)
      return transmit(core, { ...body, ...directly(intent), ...decision }, { symbol, clicked });
    const preview = await previewIdeaMargin(core, turn, target, order);
    if (!preview?.fits)
      throw new Error(turn.active() ? 'Marge initiale IBKR insuffisante. Relance l’analyse.' : biasChanged);
    const exits = { action: 'bracket', ...order.exits, previewTicket: preview.ticket };
    return transmit(core, { ...body, ...directly(intent), ...exits, ...check() }, { symbol, clicked });
  }

  return runEntry(core, account, active, send, { reduces: seemsToReduce(core, body) });
}
