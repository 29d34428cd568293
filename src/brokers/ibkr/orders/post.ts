import { failureOf } from '../../../feeds/relays/relay-error';
import { decimal } from '../../../shell/formats';
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { entryLatencyText } from '../../../trading/accounts/broker-bar';
import { unknown } from '../../../trading/action-result';
import { exitPatience } from '../../../trading/dangers/held-exits';
import { afterEffect } from '../../../trading/dangers/unanswered';
import type { PricedOrder } from '../../../trading/sent-orders';
import { Halt } from '../../lane/turn';
import { type SentOrder, unansweredOrder } from '../../lane/unanswered';
import { holdingIn } from '../account/holdings';
import { contractSymbol } from '../snapshot';
import { askIbkr } from '../transport';
import type { IbkrCore } from '../types';

/** What the relay answers to an order request. */
export interface OrderReply {
  id: number;
  ids: number[];
  brackets: number[][];
  changedPrice: number;
  uncertain: boolean;
}

/** A request of an account. */
export type Request = { account: string; action: string } & Record<string, unknown>;

/** These place nothing. */
const changes = ['cancel', 'modify'];

/** What is said of an order that may stand. */
export const sendUncertain = 'Résultat de l’envoi incertain · vérifie TWS.';

/** A number with at most two decimals. */
export const printable = decimal({ maximumFractionDigits: 2 });

/** Whether a value can be the id of an order, or a count of contracts. */
export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) > 0;

/** The ids of the relay's brackets in one list; nothing unless each has its size and all ids differ. */
export function nativeIbkrBracketIds(rows: unknown, sizes: readonly number[]): number[] | undefined {
  if (!Array.isArray(rows) || rows.length !== sizes.length) return undefined;
  if (!rows.every((row, index) => Array.isArray(row) && row.length === sizes[index])) return undefined;
  const ids: unknown[] = rows.flat();
  return ids.every(isCount) && new Set(ids).size === ids.length ? ids : undefined;
}

/** Sends a request that places nothing, and fails as the transport does. */
export const request = ({ accounts }: IbkrCore, body: Request) =>
  askIbkr<OrderReply>({ path: '/ibkr-order', body, code: accounts.status().code });

/** Asks for the cancellation of an order. Only a later snapshot tells that it is gone. */
export async function postCancel(core: IbkrCore, account: string, id: number, conId?: number): Promise<void> {
  try {
    await request(core, { account, action: 'cancel', id, conId });
  } finally {
    core.accounts.written(account);
  }
}

/** Notes an order that is no exit, one at a price once TWS has it. Gives what to call if it is refused. */
function noteEntry(core: IbkrCore, body: Request, priced?: PricedOrder): () => void {
  const { account, conId, side, quantity, intent } = body;
  const { position } = holdingIn(core.accounts.snapshot(), account, Number(conId));
  const contracts = side === 'BUY' ? Number(quantity) : -Number(quantity);
  if (intent === 'close' || (priced && (position?.quantity ?? 0) * contracts < 0)) return () => {};
  return core.sentOrders.enter(ibkrKey(account), String(conId), contracts, priced);
}

/**
 * Has a line name an order that the relay doesn't answer, until a snapshot shows what became of it. Gives what to call
 * once there is a plain answer. A close is followed by its own lines.
 */
function tellUnanswered({ accounts, dangers }: IbkrCore, request: Request): () => void {
  const { account, conId, intent } = request;
  const { side, quantity } = request as Partial<SentOrder>;
  const begun = steadyNow();
  const rows = () =>
    accounts
      .snapshot()
      ?.orders?.filter(row => row.account === account && row.conId === conId && !row.preview) ?? [];
  const known = new Set(rows().map(({ id }) => id));
  let isOver = intent === 'close';
  const isShown = () =>
    accounts.isReadSince(begun, account) &&
    rows().some(row => !known.has(row.id) && (!side || (row.side === side && row.quantity === quantity)));
  const symbol = contractSymbol(accounts.snapshot(), Number(conId));
  dangers.watch(
    {
      account: ibkrKey(account),
      name: `unanswered ${begun}`,
      text: unansweredOrder({ about: `IBKR · ${account} · ${symbol}`, side, quantity }),
      stands() {
        isOver ||= isShown() || steadyNow() >= begun + afterEffect;
        return !isOver;
      },
    },
    exitPatience,
  );
  return () => {
    isOver = true;
  };
}

/**
 * Sends a request that places or changes orders. It is accepted only with the ids that are expected, refused only by
 * a 4xx other than 408, and anything else ends the operation as unknown.
 */
export async function post(
  core: IbkrCore,
  body: Request,
  uncertainText: string,
  hasIds: (reply: Partial<OrderReply>) => boolean = ({ id }) => isCount(id),
): Promise<OrderReply> {
  const places = !changes.includes(body.action);
  const isAnswered = places ? tellUnanswered(core, body) : () => {};
  const isMarket = body.type === 'MKT';
  const withdraw = places && isMarket ? noteEntry(core, body) : () => {};
  try {
    const answer = request(core, { ...body, confirm: true });
    const reply = await (places
      ? core.sentOrders.follow(ibkrKey(body.account), answer, body.intent !== 'close')
      : answer);
    if (!reply.uncertain && hasIds(reply)) {
      isAnswered();
      if (places) core.placed.add(body, reply);
      if (places && !isMarket && reply.id) noteEntry(core, body, { id: reply.id });
      return reply as OrderReply;
    }
  } catch (error) {
    const { rejected, status } = failureOf(error);
    if (rejected && status !== 408) {
      isAnswered();
      withdraw();
      throw error;
    }
  } finally {
    core.accounts.written(body.account);
  }
  throw new Halt(unknown(uncertainText));
}

/** How long an order took from the click to its transmission, and from there to now. */
export const timingText = (clicked: number, sent: number): string =>
  entryLatencyText({ preparationMs: sent - clicked, responseMs: performance.now() - sent }, 'relais IBKR');
