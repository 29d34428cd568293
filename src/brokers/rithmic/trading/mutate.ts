import { failureOf } from '../../../feeds/relays/relay-error';
import { pause } from '../../../shell/abortable';
import { isTimeout, messageOf } from '../../../shell/net/failures';
import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { entryLatencyText } from '../../../trading/accounts/broker-bar';
import { type ActionResult, accepted, refused, unknown } from '../../../trading/action-result';
import { type RithmicAction, type RithmicOrder, type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { rithmicPromise } from '../times';
import { Overdue, type OverdueRequests, type Request } from './overdue';
import type { RithmicState, TradingConnection } from './state';

/** The result of an action, with the time that the relay took. */
export interface RithmicResult extends ActionResult {
  responseMs?: number;
  /** When the relay answered, by the steady clock. */
  answeredAt?: number;
  /** Nothing came back at all: the relay may still be at it. */
  unanswered?: boolean;
  /** The relay has judged this very request, and doesn't know its ticket. */
  isVerdict?: boolean;
}

/** What an action names beside its other fields. */
export interface ActionBody extends Request {
  orderId?: string;
  /** The position that it is about: the relay refuses it for any other. */
  positionQuantity?: number;
  /** No click asks for it, but a limit or a strategy. */
  auto?: boolean;
  /** Of a repeated request; another gets its own. */
  ticket?: string;
}

/** Sends one action. It never fails, and never sends twice. `left` hears that the request is on its way. */
export type Mutate = <Body extends ActionBody>(
  key: AccountKey,
  action: RithmicAction,
  body: Body,
  left?: () => void,
) => Promise<RithmicResult>;

const verdicts = [400, 404, 409, 422];

const noAnswer =
  'Réponse du relais Rithmic indisponible. Vérifie l’état dans Rithmic Trader Pro et actualise Quorvantelis.';

const changes: readonly RithmicAction[] = ['cancel', 'cancel-contract', 'modify'];
/** What passes a request that is still without an answer. */
const passing: readonly RithmicAction[] = ['flat', 'flat-protected', 'cancel-contract'];
const changeTimeout = () =>
  pause(rithmicPromise.change).then(() => Promise.reject<never>(new Error(noAnswer)));

function failure(action: RithmicAction, error: unknown): RithmicResult {
  if (error instanceof Overdue) return { ...unknown(noAnswer, { technical: true }), unanswered: true };
  const { status, rejected, uncertain } = failureOf(error);
  if (action === 'flat-protected' && status === 404)
    return refused('Mets à jour le relais Rithmic pour fermer une position en glissant son TP ou son SL.', {
      technical: true,
    });
  if (rejected)
    return { ...refused(messageOf(error), { technical: true }), isVerdict: verdicts.includes(status ?? 0) };
  const text = uncertain && !isTimeout(error) ? messageOf(error) : noAnswer;
  return { ...unknown(text, { technical: true }), unanswered: status === undefined };
}

/** What an accepted cancel is known to leave of the orders. */
function afterCancel(action: RithmicAction, { symbol, orderId }: ActionBody, pending: unknown) {
  type Orders = readonly RithmicOrder[];
  if (action === 'cancel-contract')
    return (all: Orders) => all.filter(row => row.conId !== rithmicExpiry(symbol));
  if (action !== 'cancel' || typeof pending !== 'boolean') return undefined;
  return (all: Orders) =>
    all.flatMap(row => (row.id !== orderId ? row : pending ? { ...row, status: 'PendingCancel' } : []));
}

/** Sends an order that may leave. The result tells how long it took since the click at `started`. */
export async function sendOrder(
  { mutate }: { mutate: Mutate },
  key: AccountKey,
  request: RithmicOrderRequest,
  started: number,
): Promise<ActionResult> {
  const preparationMs = performance.now() - started;
  const { responseMs, ...result } = await mutate(key, 'order', request);
  if (result.outcome !== 'accepted') return result;
  return { ...result, timing: entryLatencyText({ preparationMs, responseMs }, 'Rithmic') };
}

/** Makes the one way by which actions leave for Rithmic. */
export function createMutate(
  connection: TradingConnection,
  state: RithmicState,
  overdue: OverdueRequests,
): Mutate {
  return async (key, action, body, left) => {
    const started = performance.now();
    let result: RithmicResult;
    let remain: ReturnType<typeof afterCancel>;
    try {
      if (passing.includes(action)) overdue.pass(key, body.symbol);
      const request = connection.mutate(key, action, body);
      left?.();
      const answer = changes.includes(action)
        ? Promise.race([request, changeTimeout()])
        : overdue.answer(key, action, body, request);
      const { id, text, pending } = await answer;
      const orderId = typeof id === 'string' && id ? id : undefined;
      const told =
        (typeof text === 'string' && text) || `Demande Rithmic reçue${orderId ? ` · Réf. ${orderId}` : ''}`;
      result =
        action === 'order' && !orderId ? unknown(noAnswer, { technical: true }) : accepted(told, { orderId });
      result.responseMs = performance.now() - started;
      result.answeredAt = steadyNow();
      remain = afterCancel(action, body, pending);
    } catch (error) {
      result = failure(action, error);
    }
    const read = state.wrote(key, remain);
    // The callers of the other actions go on from their effect. A relay that is silent would only hold them twice.
    if (result.outcome !== 'unknown' && action !== 'order' && !action.startsWith('cancel'))
      await Promise.race([read, pause(rithmicPromise.effect)]);
    return result;
  };
}
