/*
 * Sends an IBKR entry and its exits as one bracket request, for a contract that holds no position
 * and has no orders. The snapshot is synchronised and judged, the margin is previewed, and the
 * same judgement runs again while the request is built, so the revision and the reference price
 * that leave are newer than the preview. What fails on the way is thrown; an accepted result is
 * returned once `post` has resolved.
 */
import { type ActionResult, accepted, refused } from '../../../trading/action-result';
import { biasChanged } from '../../../trading/risk/orders/order-block';
import { Halt, type Turn } from '../../lane/turn';
import { freshIbkrExecutionMark } from '../../venue/quotes';
import type { PricedBracket } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { relayFuture } from '../snapshot';
import type { DirectOrder, IbkrCore, Target } from '../types';
import { orderBody } from './body';
import { checkIbkrOrder } from './check';
import { previewIdeaMargin } from './margin';
import { nativeIbkrBracketIds, post, sendUncertain, timingText } from './post';
import { bracketSizes, exitsLabel, lieAround } from './tranches';

const notFlat = 'Le TP/SL d’entrée IBKR exige une position à plat et aucun ordre actif sur l’échéance.';

/** The quote against which an entry at market or on a stop leaves; it fails when there is none or it has crossed. */
function requireReference(order: DirectOrder, tranches: readonly PricedBracket[]) {
  // A limit entry is sent at its own price, so the request gets no reference and no quote is
  // needed.
  if (order.type === 'LMT') return {};
  const stop = (text: string) => new Halt(refused(text, { technical: true }));
  const quote = order.readReference?.();
  if (!freshIbkrExecutionMark(quote)) throw stop('Attends une cotation récente de cette échéance IBKR.');
  const direction = order.side === 'BUY' ? 1 : -1;
  // At market the exits are compared with the quote; on a stop, the entry price must still lie
  // ahead of it. A BUY stop at 105 with a quote of 100 gives (105 - 100) * 1 = 5 and passes; a
  // quote of 105 gives 0 and is refused.
  const isAhead =
    order.type === 'MKT'
      ? lieAround(tranches, quote.price, direction)
      : (order.price! - quote.price) * direction > 0;
  if (!isAhead)
    throw stop('Le prix IBKR a franchi un niveau d’entrée ou de TP/SL. Vérifie les prix préparés.');
  return { reference: quote.price, referenceTime: quote.time };
}

/** Sends an entry with the exits that were prepared on the chart, from a flat contract. */
export async function sendEntryBracket(
  core: IbkrCore,
  turn: Turn,
  target: Target,
  order: DirectOrder,
  tranches: readonly PricedBracket[],
  clicked: number,
): Promise<ActionResult> {
  const { accounts } = core;
  const { account, instrument } = target;
  const { symbol, conId, exchange } = instrument;
  // The relay takes the exits of a single contract by themselves, but for those of a stop.
  const isSingle = order.quantity === 1 && order.type !== 'STP';
  // Built once, so the price that is previewed below is also the price of the request.
  const body = orderBody(target, order);

  function judge() {
    const snapshot = accounts.snapshot();
    if (snapshot?.entryBrackets !== true || !(isSingle || snapshot.multiEntryBrackets === true))
      throw new Error('Le TP/SL d’entrée IBKR exige un relais à jour.');
    const future = relayFuture(snapshot, symbol);
    const { position, orders } = holdingIn(snapshot, account, conId);
    const isSame = turn.active() && accounts.canTrade(account) && future?.conId === conId;
    if (!isSame || future.exchange !== exchange || position || orders.length) throw new Error(notFlat);
    const reference = requireReference(order, tranches);
    const { revision } = checkIbkrOrder(core, turn, body, { context: symbol, intent: 'open' });
    if (revision === undefined) throw new Error(notFlat);
    return { ...reference, revision };
  }

  await accounts.syncSnapshot(account, symbol);
  judge();
  const preview = await previewIdeaMargin(core, turn, target, { ...order, price: body.price });
  if (!preview?.fits) throw new Error(turn.active() ? 'Marge initiale IBKR insuffisante.' : biasChanged);
  const [{ stop, target: profit }] = tranches;
  // `judge` runs a second time because the preview was awaited: position, orders, account or quote
  // may have changed meanwhile. If it throws here, nothing has been posted yet.
  const request = {
    ...body,
    ...judge(),
    ...(isSingle ? { stop, target: profit } : { entryBrackets: tranches }),
    action: 'bracket',
    entryBracket: true,
    intent: 'open',
    ticket: crypto.randomUUID(),
    previewTicket: preview.ticket,
  };
  const sent = performance.now();
  // The reply must name ids that match the tranche sizes, the first being the entry itself. A
  // single contract has one flat list, wrapped here to look like one bracket.
  const { id } = await post(core, request, sendUncertain, reply => {
    const ids = nativeIbkrBracketIds(isSingle ? [reply.ids] : reply.brackets, bracketSizes(tranches));
    return ids !== undefined && ids[0] === reply.id;
  });
  const exits = ` avec ${exitsLabel(tranches[0])}`;
  const text =
    order.quantity > 1
      ? `Ordres IBKR${exits} transmis · ${order.quantity} contrats · #${id} · ${symbol}`
      : `Ordre IBKR${exits} #${id} transmis · ${symbol}`;
  return accepted(text, { orderId: id, timing: timingText(clicked, sent) });
}
