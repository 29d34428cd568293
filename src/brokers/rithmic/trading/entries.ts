import { pause } from '../../../shell/abortable';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { type CheckTime, tooSlow } from '../../../trading/check-time';
import type { GroupLeg, GroupLine } from '../../../trading/groups/types';
import { confirmBias, requireApproved } from '../../../trading/risk/orders/check-order';
import { biasCancellation, biasChanged } from '../../../trading/risk/orders/order-block';
import type { BiasApproval } from '../../../trading/risk/types';
import type { Work } from '../../lane/lanes';
import type { Turn } from '../../lane/turn';
import type { Active, EntryLot, RelayEntry } from '../../venue/types';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { rithmicPromise } from '../times';
import { checkRithmicOrder } from './check';
import { closingText } from './close-once';
import type { RithmicCore } from './core';
import { isMarketExit, sendMarketExit } from './exits';
import { sendOrder } from './mutate';
import { overdueText } from './overdue';
import { holding, inTime, onSameRelay, type RithmicSnapshot } from './state';

const types = { MKT: 'MARKET', LMT: 'LIMIT', STP: 'STOP', 'STP LMT': 'STOP_LIMIT', TRAIL: 'TRAIL' } as const;
const tick = 0.25;

/** An entry of the chart as the relay takes it. */
export function rithmicRequest(
  symbol: string,
  entry: RelayEntry,
  lots: EntryLot[] = [],
): RithmicOrderRequest {
  const { side, quantity, type, price, limit, trigger } = entry;
  const prices = {
    MKT: {},
    LMT: { price: price! },
    STP: { trigger: price! },
    'STP LMT': { trigger: price!, price: limit! },
    TRAIL: { trigger, trailTicks: Math.round(price! / tick) },
  }[type];
  const exits = lots.length > 1 ? { entryBrackets: lots } : lots[0];
  return { symbol, side, type: types[type], ...prices, ...exits, quantity };
}

/** Reads the account, checks an order and, with the trader's word on a warning, goes on to `then`. */
async function whenChecked(
  core: RithmicCore,
  key: AccountKey,
  request: RithmicOrderRequest,
  active: Active,
  approval: BiasApproval,
  then: Work,
): Promise<ActionResult> {
  let warning: string | undefined;
  const work: Work = async turn => {
    const snapshot = await inTime(core.state.reread(key));
    if (!turn.active()) return unsent(biasChanged);
    if (await core.overdue.isElsewhere(key)) return refused(overdueText);
    // What the close or the reversal still trades would come on top of it.
    if (await core.isClosing(key, request.symbol)) return refused(closingText, { technical: true });
    const verdict = checkRithmicOrder(core, key, request, snapshot);
    warning = verdict.warning?.message;
    confirmBias(verdict, turn.approval);
    return then(turn);
  };
  const result = await core.lanes.entry(key, active, work, { approval });
  return result.text === biasCancellation && warning ? { ...result, text: warning } : result;
}

/** Sends an order: an exit at once, anything else once it is checked. */
export function transmitRithmicOrder(
  core: RithmicCore,
  key: AccountKey,
  request: RithmicOrderRequest,
  active: Active,
): Promise<ActionResult> {
  if (isMarketExit(core, key, request)) return sendMarketExit(core, key, request, active);
  const started = performance.now();
  return whenChecked(core, key, request, onSameRelay(core.state, key, active), {}, () =>
    sendOrder(core, key, request, started),
  );
}

/** Reads the account of a checked order again. The read of its checks serves when the relay is slow and it still holds. */
function latestRead(
  { state, sentOrders }: RithmicCore,
  key: AccountKey,
  { symbol, side }: RithmicOrderRequest,
): Promise<RithmicSnapshot | undefined> {
  const known = state.fresh(key);
  const reading = inTime(state.reread(key));
  // Another window may have sent an order since the checks, and had the account's lock until now.
  if (!known || !state.ready(key) || sentOrders.isSince(key, known.begun)) return reading;
  // A position that the order would make smaller may be gone, whoever closed it: the order would open another.
  const held = holding(known, rithmicExpiry(symbol)).position?.quantity ?? 0;
  if (held * (side === 'BUY' ? 1 : -1) < 0) return reading;
  return Promise.race([reading, pause(rithmicPromise.newerRead).then(() => known)]);
}

/** Checks an account's share of a grouped entry and sends nothing. A refusal names the account. */
export async function prepareRithmicOrder(
  core: RithmicCore,
  { key, label, quantity }: GroupLine,
  entry: RithmicOrderRequest,
  wanted: Active,
  time: CheckTime,
): Promise<GroupLeg | ActionResult> {
  const request = { ...entry, quantity };
  const active = onSameRelay(core.state, key, wanted);
  const approval: BiasApproval = { aside: time.aside };
  let checked: Turn | undefined;
  const send: Work = async turn => {
    const snapshot = await latestRead(core, key, request);
    if (await core.overdue.isElsewhere(key)) return refused(overdueText);
    const isClosing = await core.isClosing(key, request.symbol);
    if (time.isOver()) return refused(tooSlow('Rithmic'));
    // An exit of this account since its checks has called the order back.
    if (!turn.active() || !checked?.active()) return unsent(biasChanged);
    if (isClosing) return refused(closingText, { technical: true });
    requireApproved(checkRithmicOrder(core, key, request, snapshot), approval);
    return core.mutate(key, 'order', request);
  };
  const leg: GroupLeg = {
    key,
    label,
    quantity,
    checkedAt: 0,
    async recheck() {
      leg.checkedAt = Date.now();
      const result = await whenChecked(core, key, request, active, approval, async turn => {
        checked = turn;
        return accepted(label);
      });
      return result.outcome === 'accepted' ? undefined : { ...result, text: `${label} · ${result.text}` };
    },
    send: () => core.lanes.entry(key, active, send, { approval }),
  };
  return (await leg.recheck()) ?? leg;
}
