import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, unsent } from '../../../trading/action-result';
import type { GroupOrder } from '../../../trading/groups/types';
import { directionOf, fromRelaySide } from '../../../trading/sides';
import type { Turn } from '../../lane/turn';
import type { Active } from '../../venue/types';
import { runChange, runEntry } from '../core';
import { contextChanged } from '../orders/body';
import { checkIbkrOrder, seemsToReduce } from '../orders/check';
import { askPreview, isPriced, previewRow } from '../orders/margin';
import { isMarketExit, sendMarketExit } from '../orders/market-exit';
import { post, printable, sendUncertain, timingText } from '../orders/post';
import { contractSymbol, type IbkrRelaySnapshot } from '../snapshot';
import { ibkrAge } from '../times';
import type { IbkrCore, OrderBody } from '../types';

/** The order whose margin was asked for: the only one that the ticket can transmit. */
export interface Preview {
  body: OrderBody;
  /** Names the order at the relay. */
  ticket: string;
  /** The relay's row that gets the margin, and when it was named. */
  id?: number;
  started?: number;
  /** When it was asked for, the order did nothing but take off a position. */
  isExit?: boolean;
}

/** The preview of an order; asking again for the same order keeps its ticket. */
export const previewOf = (body: OrderBody, before: Preview | undefined): Preview => ({
  body,
  ticket:
    before && JSON.stringify(before.body) === JSON.stringify(body) ? before.ticket : crypto.randomUUID(),
});

/** What the margin line says of a preview, and whether its order may be transmitted; else what that waits for. */
export function previewState(
  snapshot: IbkrRelaySnapshot | undefined,
  preview: Preview | undefined,
  isAsking = false,
) {
  const row = preview && previewRow(snapshot, preview.body.account, preview.id);
  if (!row?.margin || !preview || !isPriced(row)) {
    const isComing = preview && (isAsking || preview.id !== undefined);
    const wait = isComing ? 'Attends l’aperçu de marge de TWS.' : 'Demande d’abord l’aperçu de marge.';
    const text = row?.status || wait;
    return { text, wait: text };
  }
  const { account, side, quantity, conId, secType } = preview.body;
  const text = [
    snapshot?.mode === 'live' ? 'RÉEL' : 'PAPER',
    account,
    `${side} ${quantity}${secType ? ' action(s) ou part(s)' : ''}`,
    row.symbol,
    `conId ${conId}`,
    `marge initiale Δ ${printable(row.margin.initialChange)}`,
    `maintien Δ ${printable(row.margin.maintenanceChange)}`,
    `commission ${printable(row.margin.commission)}`,
  ].join(' · ');
  const isOld = Date.now() - preview.started! > ibkrAge.preview;
  return { text, wait: isOld ? 'Cet aperçu de marge a expiré : demandes-en un nouveau.' : '' };
}

function runChecked(
  core: IbkrCore,
  body: OrderBody,
  active: Active,
  work: (turn: Turn) => Promise<ActionResult>,
) {
  async function attempt(turn: Turn): Promise<ActionResult> {
    await core.services.profiles.load(ibkrKey(body.account));
    await core.accounts.syncSnapshot(body.account);
    return turn.active() ? work(turn) : unsent(contextChanged);
  }
  return runEntry(core, body.account, active, attempt, { reduces: seemsToReduce(core, body) });
}

/** Checks an order and asks for its margin. Once the relay has taken the request, the preview knows its row. */
export function requestPreview(
  core: IbkrCore,
  preview: Preview,
  context: string | undefined,
  active: Active,
) {
  const { body, ticket } = preview;
  preview.isExit = isMarketExit(core, { account: body.account, instrument: body }, body);
  return runChecked(core, body, active, async turn => {
    const decision = checkIbkrOrder(core, turn, body, { context, preview: true });
    preview.id = await askPreview(core, { ...body, ...decision, ticket }, 'Aperçu de marge IBKR incertain.');
    preview.started = Date.now();
    return accepted('');
  });
}

/** Transmits the previewed order: an exit at once, anything else once it is checked on a new snapshot. */
export function sendPreviewed(
  core: IbkrCore,
  { body, ticket, isExit }: Preview,
  context: string | undefined,
  active: Active,
) {
  if (isExit) {
    const symbol = context ?? body.symbol ?? contractSymbol(core.accounts.snapshot(), body.conId);
    return sendMarketExit(core, { account: body.account, instrument: { ...body, symbol } }, body, active);
  }
  const clicked = performance.now();
  return runChecked(core, body, active, async turn => {
    const decision = checkIbkrOrder(core, turn, body, { context });
    const sent = performance.now();
    const { id } = await post(core, { ...body, ...decision, ticket, action: 'send' }, sendUncertain);
    const timing = timingText(clicked, sent);
    return accepted(`Ticket #${id} transmis au relais · ${body.account}`, { orderId: id, timing });
  });
}

/** Cancels an order of the ticket's list, which may also be one that TWS holds as inactive. */
export const cancelListed = (core: IbkrCore, account: string, id: number) =>
  runChange(
    core,
    account,
    () => true,
    async () => {
      await post(core, { account, action: 'cancel', id }, 'Annulation à vérifier dans TWS.', () => true);
      return accepted(`Annulation demandée pour #${id}`);
    },
  );

/** A ticket's order for a group, which takes a trailing stop by its trigger: `last` turns the distance into one. */
export function groupOrderOf(body: OrderBody, last: number | undefined): GroupOrder {
  const order = { side: fromRelaySide(body.side), quantity: body.quantity };
  const price = body.price ?? undefined;
  switch (body.type) {
    case 'MKT':
      return { ...order, type: 'market' };
    case 'LMT':
      return { ...order, type: 'limit', limit: price };
    case 'STP':
      return { ...order, type: 'stop-market', stop: price };
    case 'STP LMT':
      return { ...order, type: 'stop-limit', stop: price, limit: body.limit ?? undefined };
    case 'TRAIL':
      return { ...order, type: 'trailing', trail: last && last + directionOf(order.side) * price! };
  }
}
