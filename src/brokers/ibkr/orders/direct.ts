/*
 * Sends IBKR orders that skip the ticket's preview. `direct` turns away what the contract or the
 * order's shape rules out, then hands `send` to `runEntry`, which gives it a turn. From there an
 * order takes one of three paths: plain ones are checked and transmitted, ones with `exits` need a
 * margin preview before they leave as a bracket, and ones with `entryBrackets` go through
 * `sendEntryBracket`. Wherever a preview is awaited, the account is judged once before it and
 * again after it, and the later decision is the one that goes into the request.
 */
import { ibkrDatedMicroRoot, isConId, sameIbkrMicroFuture } from '../../../feeds/relays/ibkr-contracts';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { biasChanged } from '../../../trading/risk/orders/order-block';
import { Halt, type Turn } from '../../lane/turn';
import { freshIbkrExecutionMark } from '../../venue/quotes';
import type { Active, PricedBracket } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { runEntry } from '../core';
import { relayFuture } from '../snapshot';
import type { DirectOrder, IbkrCore, Instrument, OrderBody, Target } from '../types';
import { contextChanged, directly, orderBody } from './body';
import { checkIbkrOrder, type Decision, microOrderTypes, seemsToReduce } from './check';
import { previewIdeaMargin } from './margin';
import { nativeIbkrBracketIds, post, sendUncertain, timingText } from './post';
import { bracketSizes, entryBracketError, exitsLabel, lieAround } from './tranches';

const notFlat = 'Le TP/SL d’entrée IBKR exige une position à plat et aucun ordre actif sur l’échéance.';

/** The quote against which an entry at market or on a stop leaves; it fails when there is none or it has crossed. */
function requireReference(order: DirectOrder, tranches: readonly PricedBracket[]) {
  // A limit order carries its own price, so no quote is read and the empty object adds nothing to
  // the request.
  if (order.type === 'LMT') return {};
  const stop = (text: string) => new Halt(refused(text, { technical: true }));
  const quote = order.readReference?.();
  if (!freshIbkrExecutionMark(quote)) throw stop('Attends une cotation récente de cette échéance IBKR.');
  const direction = order.side === 'BUY' ? 1 : -1;
  // At market the quote must still lie between the exits; a stop must still be ahead of the quote.
  // With a quote of 100, a buy stop at 105 gives (105 − 100) × 1 = 5 and a sell stop at 95 gives
  // (95 − 100) × −1 = 5: both pass. A stop exactly at the quote gives 0 and is refused.
  const isAhead =
    order.type === 'MKT'
      ? lieAround(tranches, quote.price, direction)
      : (order.price! - quote.price) * direction > 0;
  if (!isAhead)
    throw stop('Le prix IBKR a franchi un niveau d’entrée ou de TP/SL. Vérifie les prix préparés.');
  return { reference: quote.price, referenceTime: quote.time };
}

/** Sends an entry with the exits that were prepared on the chart, from a flat contract. */
async function sendEntryBracket(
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
  const body = orderBody(target, order);

  // Runs twice, before and after the margin preview. It holds no await, so what it returns still
  // matches the snapshot when the request is built from it.
  function judge() {
    const snapshot = accounts.snapshot();
    if (snapshot?.entryBrackets !== true || !(isSingle || snapshot.multiEntryBrackets === true))
      throw new Error('Le TP/SL d’entrée IBKR exige un relais à jour.');
    const future = relayFuture(snapshot, symbol);
    const { position, orders } = holdingIn(snapshot, account, conId);
    const isSame = turn.active() && accounts.canTrade(account) && future?.conId === conId;
    // One working order on the contract is enough to refuse, even without a position.
    if (!isSame || future.exchange !== exchange || position || orders.length) throw new Error(notFlat);
    const reference = requireReference(order, tranches);
    const { revision } = checkIbkrOrder(core, turn, body, { context: symbol, intent: 'open' });
    if (revision === undefined) throw new Error(notFlat);
    return { ...reference, revision };
  }

  await accounts.syncSnapshot(account, symbol);
  judge();
  // The margin is asked for the price in the body, which is the one that will be sent.
  const preview = await previewIdeaMargin(core, turn, target, { ...order, price: body.price });
  // A turn that ended during the preview also lands here, and then the text speaks of the change
  // and not of the margin.
  if (!preview?.fits) throw new Error(turn.active() ? 'Marge initiale IBKR insuffisante.' : biasChanged);
  const [{ stop, target: profit }] = tranches;
  // The second `judge()` sees whatever changed while the preview was awaited. The fields written
  // after the spreads win over the same names in the body. A single contract takes the first
  // tranche's levels as plain fields, and other orders take the whole list.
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
  // The reply must hold ids that fit the sizes of the tranches, and its main id must be the first
  // of them. A single bracket is wrapped in a list so that both kinds of reply get the same test.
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

/** Why an order with another type, with exits or for a group can't be sent in a micro future. */
export const microOrdersOnly =
  'Le microcontrat IBKR accepte les ordres individuels Market, Limit et Stop Market.';

function objection(instrument: Instrument, order: DirectOrder): string | undefined {
  const { symbol, secType, conId, exchange } = instrument;
  const { exits, entryBrackets, type } = order;
  const isPlain = microOrderTypes.includes(type) && !exits && !entryBrackets;
  // For a dated micro symbol both conditions must hold: a plain order of an accepted type, and an
  // instrument that is the same micro future. Exits of either kind are enough to refuse it.
  if (ibkrDatedMicroRoot(symbol) && !(isPlain && sameIbkrMicroFuture(symbol, instrument)))
    return microOrdersOnly;
  if (!entryBrackets) return undefined;
  const error = entryBracketError(order, entryBrackets, secType !== 'STK');
  // `sendEntryBracket` compares the contract id and the exchange with the relay's future, so both
  // must be known beforehand.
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
  // Taken before anything is awaited, so the timing told at the end includes the wait for the turn
  // and the reads.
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
    // A fresh account is not read again, which lets a first order leave without delay. After the
    // trader was asked something the read is made regardless, since the answer may have come long
    // after the last one.
    if (wasAsked || !core.accounts.isFresh(account)) await core.accounts.syncSnapshot(account, symbol);
    const check = () => checkIbkrOrder(core, turn, body, { context: symbol, intent });
    // With exits this first check only serves to refuse before a preview is requested; its
    // decision isn't sent.
    const decision = check();
    if (!order.exits)
      return transmit(core, { ...body, ...directly(intent), ...decision }, { symbol, clicked });
    const preview = await previewIdeaMargin(core, turn, target, order);
    if (!preview?.fits)
      throw new Error(turn.active() ? 'Marge initiale IBKR insuffisante. Relance l’analyse.' : biasChanged);
    const exits = { action: 'bracket', ...order.exits, previewTicket: preview.ticket };
    // `check()` is spread last and runs after the preview's await, so the request carries the
    // newest decision. `exits` follows `directly(intent)` for its `bracket` action to prevail.
    return transmit(core, { ...body, ...directly(intent), ...exits, ...check() }, { symbol, clicked });
  }

  return runEntry(core, account, active, send, { reduces: seemsToReduce(core, body) });
}
