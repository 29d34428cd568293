import { failureOf } from '../../../feeds/relays/relay-error';
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, unknown } from '../../../trading/action-result';
import { classifyRiskOrders } from '../../../trading/risk/orders/order-rules';
import type { RiskLiquidation } from '../../../trading/risk/types';
import { Halt } from '../../lane/turn';
import { holdingIn, holdingsOf, isFuture } from '../account/holdings';
import { isClosedNow, isTooLateToCancel, mayBeClosed } from '../account/market-hours';
import { ibkrRiskPositionKey } from '../account/metrics';
import { ibkrAge } from '../ages';
import { runExit } from '../core';
import { contractSymbol, type IbkrRelaySnapshot, type RelayOrder, type RelayPosition } from '../snapshot';
import { ibkrMessage } from '../transport';
import type { IbkrCore } from '../types';
import { closingOrder, directly, orderBody } from './body';
import { ibkrCancellationOrder } from './cancel';
import { riskOrder } from './check';
import { watchLostStop } from './lost-stop';
import { isRefused } from './placed';
import { post, postCancel } from './post';
import { delays, readUntil } from './read-until';
import { wantedExit } from './run-close';

/** By contract, the last close that a liquidation of an account has sent, by the steady clock. It outlives a run. */
export type RiskClosing = Map<number, { time: number; id?: number }>;

interface Run {
  core: IbkrCore;
  account: string;
  rule: RiskLiquidation;
  closing: RiskClosing;
  problems: Set<string>;
  cancelled: Set<number>;
  /** The contracts of the positions that it began with. */
  contracts: Set<number>;
  /** By contract, what to call once its close has left. */
  closed: Map<number, () => void>;
  /** By contract whose close leaves ahead of the cancels, what to call if it doesn't. */
  first: Map<number, () => void>;
  /** The contracts that TWS doesn't let go while orders are open. */
  lastOnly: Set<number>;
  refusals: number;
}

/** A close is refused when the account changed between the read and the request: a new read mends that. */
const mostRefusals = 2;

/** What a rule still wants gone, and which of the account's orders could open a position. */
function concerned({ account, rule, contracts }: Run, snapshot: IbkrRelaySnapshot) {
  const held = holdingsOf(snapshot, account);
  const [futures, working] = [held.positions.filter(isFuture), held.orders.filter(isFuture)];
  const sizes = new Map(futures.map(row => [String(row.conId), row.quantity]));
  const entries = new Set(classifyRiskOrders(sizes, working.map(riskOrder)).map(({ id }) => id));
  if (rule.key !== 'trade') return { positions: futures, orders: working, entries };
  const positions = futures.filter(row => ibkrRiskPositionKey(row) === rule.positionKey);
  for (const { conId } of positions) contracts.add(conId);
  const orders = working.filter(({ id, conId }) => contracts.has(conId) || (rule.blocked && entries.has(id)));
  return { positions, orders, entries };
}

/** An order placed in TWS keeps a position from being closed here, so its protections stay. */
function warnOfForeignOrder({ core, account, rule }: Run, { conId, symbol }: RelayPosition): void {
  const danger = {
    account: ibkrKey(account),
    name: `foreign ${conId}`,
    text: `IBKR · ${account} · ${symbol} · ${rule.label} · Position NON fermée : un ordre placé dans TWS est ouvert sur ce contrat. Ses protections restent en place. Annule cet ordre dans TWS.`,
    stands() {
      const { position, orders } = holdingIn(core.accounts.snapshot(), account, conId);
      return position !== undefined && orders.some(({ owned }) => !owned);
    },
  };
  core.dangers.watch(danger, 0);
}

/** How long a reached limit may wait for TWS before the trader hears of it. */
const closePatience = 3900;

/** A limit that can't close yet, mostly because TWS is slow to cancel, is told as a close by hand is. */
function tellHeldLimit({ core, account, rule }: Run, position: RelayPosition): void {
  const symbol = position.symbol || contractSymbol(core.accounts.snapshot(), position.conId);
  const { about, advice, contract, isOpen } = wantedExit(core, account, { ...position, symbol });
  const danger = {
    account: ibkrKey(account),
    name: `exit ${contract}`,
    text: `${about} · ${rule.label} · Position NON fermée : annulation ou clôture en attente dans TWS. ${advice}`,
    stands: isOpen,
    keepsTime: true,
  };
  core.dangers.watch(danger, closePatience);
}

/** A stop that is cancelled while the market may soon be closed may not come back: then the close leaves first. */
const leavesFirst = ({ core, closed, lastOnly }: Run, position: RelayPosition): boolean =>
  !closed.has(position.conId) && !lastOnly.has(position.conId) && mayBeClosed(core, position);

/** TWS has refused the close that left ahead of the cancels: they go first now, if there is time. */
function closeLast({ closing, first, lastOnly }: Run, conId: number): void {
  closing.delete(conId);
  lastOnly.add(conId);
  first.get(conId)!();
  first.delete(conId);
}

async function close(run: Run, snapshot: IbkrRelaySnapshot, position: RelayPosition): Promise<void> {
  const { core, account, closing, problems } = run;
  const { conId, quantity } = position;
  const symbol = position.symbol || contractSymbol(snapshot, conId);
  const known = [snapshot.contracts, snapshot.chartContracts].flatMap(rows => Object.values(rows ?? {}));
  const exchange = known.find(row => row.conId === conId)?.exchange ?? position.exchange;
  const revision = snapshot.revisions?.[account];
  if (!exchange || !Number.isSafeInteger(quantity) || revision === undefined)
    return void problems.add(`${symbol} · position à vérifier dans TWS`);
  const record: { time: number; id?: number } = { time: steadyNow() };
  closing.set(conId, record);
  const body = orderBody(account, { conId, exchange, symbol }, closingOrder(position));
  try {
    const request = { ...body, ...directly('close'), reduceOnly: true, revision };
    record.id = (await post(core, request, `${symbol} · fermeture à vérifier dans TWS`)).id;
    run.closed.get(conId)?.();
  } catch (error) {
    problems.add(ibkrMessage(error));
    if (error instanceof Halt || !failureOf(error).rejected) return;
    closing.delete(conId);
    run.refusals++;
    if (!run.first.has(conId) || run.refusals < mostRefusals) return;
    closeLast(run, conId);
    run.refusals = 0;
  }
}

/** Does what one snapshot allows. True when a request has left, or a cancel is awaited: another read is worth it. */
async function advance(run: Run, snapshot: IbkrRelaySnapshot): Promise<boolean> {
  const { core, account, closing, problems, cancelled } = run;
  const { entries, ...all } = concerned(run, snapshot);
  for (const conId of run.first.keys()) {
    const lost = snapshot.orders?.find(row => row.id === closing.get(conId)?.id && isRefused(row));
    if (!lost) continue;
    // TWS may yet take up an order that it holds as inactive, behind the close that follows.
    await postCancel(core, account, lost.id).catch(() => {});
    closeLast(run, conId);
  }
  const isHeld = (row: RelayPosition) =>
    run.lastOnly.has(row.conId) ? isTooLateToCancel(core, row) : isClosedNow(core, row);
  // What can't be sold now keeps its stops. Once they are being cancelled, the close had better follow.
  const waiting = all.positions
    .filter(row => !run.closed.has(row.conId) && isHeld(row))
    .map(({ conId }) => conId);
  const [positions, orders] = [
    all.positions.filter(({ conId }) => !waiting.includes(conId)),
    all.orders.filter(({ conId }) => !waiting.includes(conId)),
  ];
  if (waiting.length) problems.add('Marché fermé');
  const foreign = orders.filter(({ owned }) => !owned);
  for (const { id } of foreign) problems.add(`Ordre #${id} à annuler dans TWS`);
  const stuck = positions.filter(({ conId }) => foreign.some(order => order.conId === conId));
  for (const position of stuck) warnOfForeignOrder(run, position);
  const first = positions.filter(row => !stuck.includes(row) && leavesFirst(run, row));
  const isFirst = (conId: number) => first.some(row => row.conId === conId);
  const stays = ({ id, conId, type, owned, protection, expectedQuantity }: RelayOrder) =>
    !owned ||
    // A close that rests at a price may never fill, and no other can leave beside it.
    (expectedQuantity === 0 && type === 'MKT') ||
    closing.get(conId)?.id === id ||
    isFirst(conId) ||
    (stuck.some(row => row.conId === conId) && (protection || !entries.has(id)));
  const due = orders.filter(order => !stays(order));

  for (const position of positions) {
    const { conId } = position;
    if (stuck.includes(position) || run.closed.has(conId) || run.first.has(conId)) continue;
    if (isFirst(conId)) {
      const own = orders.filter(order => order.conId === conId);
      run.first.set(conId, core.resting.begin(account, position, own));
    } else run.closed.set(conId, watchLostStop(core, account, position));
    tellHeldLimit(run, position);
  }
  for (const { id, status } of ibkrCancellationOrder(due)) {
    if (status === 'PendingCancel' || cancelled.has(id) || !core.accounts.canTrade(account)) continue;
    cancelled.add(id);
    await postCancel(core, account, id).catch(error => problems.add(ibkrMessage(error)));
  }
  const next = positions.find(
    ({ conId }) =>
      (isFirst(conId) || !orders.some(order => order.conId === conId)) &&
      !(steadyNow() - (closing.get(conId)?.time ?? Number.NaN) < ibkrAge.close),
  );
  // A close carries the account's revision, so it leaves only on a snapshot that knows of every request before it.
  if (!next || run.refusals >= mostRefusals) return due.length > 0 || first.length > 0;
  if (core.accounts.isFresh(account)) await close(run, core.accounts.snapshot()!, next);
  return true;
}

/**
 * Cancels the orders and closes the futures that a reached limit concerns. `ruleNow` gives the rule in force on the
 * latest snapshot. Accepted only when nothing of it is left; nothing when the rule no longer holds.
 */
export async function liquidateRisk(
  core: IbkrCore,
  account: string,
  rule: RiskLiquidation,
  ruleNow: () => RiskLiquidation | undefined,
  closing: RiskClosing,
): Promise<ActionResult | undefined> {
  const { accounts } = core;
  const sets = { problems: new Set<string>(), cancelled: new Set<number>(), contracts: new Set<number>() };
  const run: Run = {
    core,
    account,
    rule,
    closing,
    ...sets,
    closed: new Map(),
    first: new Map(),
    lastOnly: new Set(),
    refusals: 0,
  };
  let isVoid = false;
  const result = await runExit(
    core,
    account,
    () => true,
    async () => {
      let isFirst = true;
      await readUntil(core, { account }, delays.close, async snapshot => {
        const now = isFirst ? ruleNow() : rule;
        isVoid =
          now?.key !== rule.key || now.session !== rule.session || now.positionKey !== rule.positionKey;
        isVoid ||= isFirst && !accounts.canTrade(account);
        isFirst = false;
        return isVoid || !accounts.canTrade(account) || !(await advance(run, snapshot)) || undefined;
      });
      const snapshot = accounts.snapshot()!;
      const isKnown = snapshot.positionsReady && snapshot.ordersReady;
      for (const conId of closing.keys())
        if (isKnown && !holdingIn(snapshot, account, conId).position) closing.delete(conId);
      const { positions, orders } = concerned(run, snapshot);
      if (isKnown && !positions.length && !orders.length) return accepted('Liquidation confirmée dans TWS.');
      const problems = [...run.problems].join(' / ').replace(/\.$/, '');
      return { ...unknown(`Liquidation à vérifier dans TWS${problems && ` · ${problems}`}.`), disarm: false };
    },
  );
  return isVoid ? undefined : { ...result, reviewed: true, text: `${rule.label} · ${result.text}` };
}
