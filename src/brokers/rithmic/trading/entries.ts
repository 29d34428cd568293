import type { AccountKey } from '../../../trading/accounts/account-key';
import { entryLatencyText } from '../../../trading/accounts/broker-bar';
import { type ActionResult, accepted, unsent } from '../../../trading/action-result';
import type { GroupLeg, GroupLine } from '../../../trading/groups/types';
import { requireApproved } from '../../../trading/risk/orders/check-order';
import { biasCancellation, biasChanged } from '../../../trading/risk/orders/order-block';
import type { BiasApproval } from '../../../trading/risk/types';
import type { Work } from '../../lane/lanes';
import { requireVerdict } from '../../lane/turn';
import type { Active, EntryLot, RelayEntry } from '../../venue/types';
import type { RithmicOrderRequest } from '../rows';
import { checkRithmicOrder } from './check';
import type { RithmicCore } from './types';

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

/** `active`, for as long as the same relay serves the account. */
export function onSameRelay({ state }: RithmicCore, key: AccountKey, active: Active): Active {
  const port = state.account(key)?.port;
  return () => active() && state.account(key)?.port === port;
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
    const snapshot = await core.state.reread(key);
    if (!turn.active()) return unsent(biasChanged);
    const verdict = checkRithmicOrder(core, key, request, snapshot);
    warning = verdict.warning?.message;
    requireVerdict(turn, verdict);
    return then(turn);
  };
  const result = await core.lanes.entry(key, active, work, { approval });
  return result.text === biasCancellation && warning ? { ...result, text: warning } : result;
}

/** Checks an order and sends it. */
export function transmitRithmicOrder(
  core: RithmicCore,
  key: AccountKey,
  request: RithmicOrderRequest,
  active: Active,
): Promise<ActionResult> {
  const started = performance.now();
  return whenChecked(core, key, request, onSameRelay(core, key, active), {}, async () => {
    const preparationMs = performance.now() - started;
    const { responseMs, ...result } = await core.mutate(key, 'order', request);
    if (result.outcome !== 'accepted') return result;
    return { ...result, timing: entryLatencyText({ preparationMs, responseMs }, 'Rithmic') };
  });
}

/** Checks an account's share of a grouped entry and sends nothing. A refusal names the account. */
export async function prepareRithmicOrder(
  core: RithmicCore,
  { key, label, quantity }: GroupLine,
  entry: RithmicOrderRequest,
  wanted: Active,
): Promise<GroupLeg | ActionResult> {
  const request = { ...entry, quantity };
  const active = onSameRelay(core, key, wanted);
  const approval: BiasApproval = {};
  const send: Work = async turn => {
    if (!turn.active()) return unsent(biasChanged);
    requireApproved(checkRithmicOrder(core, key, request, core.state.fresh(key)), approval);
    return core.mutate(key, 'order', request);
  };
  const leg: GroupLeg = {
    ...{ key, label, quantity, checkedAt: 0 },
    async recheck() {
      leg.checkedAt = Date.now();
      const result = await whenChecked(core, key, request, active, approval, async () => accepted(label));
      return result.outcome === 'accepted' ? undefined : { ...result, text: `${label} · ${result.text}` };
    },
    send: () => core.lanes.entry(key, active, send, { approval }),
  };
  return (await leg.recheck()) ?? leg;
}
