import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, accepted, refused, unknown } from '../../../trading/action-result';
import { lookThenClose } from '../../../trading/dangers/held-exits';
import { whileClosed } from '../../../trading/market-hours';
import { classifyRiskOrders } from '../../../trading/risk/orders/order-rules';
import type { RiskLiquidation } from '../../../trading/risk/types';
import type { Turn } from '../../lane/turn';
import { riskOrder } from '../../venue/order-rules';
import { holdingIn, holdingsOf, isFuture } from '../account/holdings';
import { isClosedNow, isTooLateToCancel, mayBeClosed } from '../account/market-hours';
import { ibkrRiskPositionKey } from '../account/metrics';
import { runExit } from '../core';
import { contractSymbol, type IbkrRelaySnapshot, type RelayOrder, type RelayPosition } from '../snapshot';
import { ibkrLate, ibkrPromise } from '../times';
import { ibkrMessage } from '../transport';
import type { IbkrCore, PlainOrder } from '../types';
import { directly, orderBody } from './body';
import { ibkrCancellationOrder } from './cancel';
import type { Decision } from './check';
import { closeFirst, leave } from './close-first';
import { post, postCancel } from './post';
import { delays, readUntil } from './read-until';
import { wantedExit, watchLostStop } from './run-close';

/** By contract, the last close that a liquidation of an account has sent, by the steady clock. It outlives a run. */
export type RiskClosing = Map<number, { time: number; id?: number }>;

const startRun = (core: IbkrCore, account: string, rule: RiskLiquidation, closing: RiskClosing) => ({
  core,
  account,
  rule,
  closing,
  problems: new Set<string>(),
  cancelled: new Set<number>(),
  /** The contracts of the positions that it began with. */
  contracts: new Set<number>(),
  /** The contracts whose orders are being cancelled ahead of a close. */
  begun: new Set<number>(),
  /** The contracts for which this run has done what it can. */
  done: new Set<number>(),
});

type Run = ReturnType<typeof startRun>;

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

/** A limit that can't close yet, mostly because TWS is slow to cancel, is told as a close by hand is. */
function tellHeldLimit({ core, account, rule }: Run, position: RelayPosition): void {
  const symbol = position.symbol || contractSymbol(core.accounts.snapshot(), position.conId);
  const target = { account, instrument: { ...position, symbol } };
  const { about, program, contract, isOpen } = wantedExit(core, target);
  const danger = {
    account: ibkrKey(account),
    name: `exit ${contract}`,
    text: `${about} · ${rule.label} · Position NON fermée : annulation ou clôture en attente dans TWS. ${lookThenClose(program)}`,
    stands: isOpen,
    keepsTime: true,
  };
  core.dangers.watch(danger, ibkrPromise.word);
}

const isLeaving = ({ closing }: Run, { conId }: RelayPosition) =>
  steadyNow() - (closing.get(conId)?.time ?? Number.NaN) < ibkrLate.close;

/** Closes a position, in one of the ways of a close by hand. False when it doesn't leave. */
async function close(run: Run, position: RelayPosition, way: typeof leave): Promise<boolean> {
  const { core, account, closing, problems } = run;
  const { conId } = position;
  const snapshot = core.accounts.snapshot()!;
  const known = [snapshot.contracts, snapshot.chartContracts].flatMap(rows => Object.values(rows ?? {}));
  const exchange = known.find(row => row.conId === conId)?.exchange ?? position.exchange ?? '';
  const symbol = position.symbol || contractSymbol(snapshot, conId);
  const target = { account, instrument: { conId, exchange, symbol } };
  async function send(order: PlainOrder, decision: Decision): Promise<ActionResult> {
    const record: { time: number; id?: number } = { time: steadyNow() };
    closing.set(conId, record);
    const request = { ...orderBody(target, order), ...directly('close'), ...decision };
    record.id = (await post(core, request, `${symbol} · fermeture à vérifier dans TWS`)).id;
    return accepted('', { orderId: record.id });
  }
  const result = exchange
    ? await way(core, target, send).catch(error => refused(ibkrMessage(error)))
    : refused(`${symbol} · position à vérifier dans TWS`);
  if (result && result !== whileClosed && result.outcome !== 'accepted') problems.add(result.text);
  if (!result || result.outcome === 'refused') closing.delete(conId);
  return result !== undefined && result.outcome !== 'refused';
}

/** A stop that is cancelled while the market may soon be closed may not come back: then the close leaves first. */
async function closeAhead(run: Run, turn: Turn): Promise<void> {
  const { core, done } = run;
  const { positions, orders } = concerned(run, core.accounts.snapshot()!);
  const isForeign = ({ conId }: RelayPosition) => orders.some(row => row.conId === conId && !row.owned);
  const first = positions.filter(row => mayBeClosed(core, row) && !isClosedNow(core, row) && !isForeign(row));
  await Promise.all(
    first.map(async position => {
      tellHeldLimit(run, position);
      const way: typeof leave = (_, target, send) => closeFirst(core, turn, target, send);
      if (isLeaving(run, position) || (await close(run, position, way))) done.add(position.conId);
    }),
  );
}

/** Does what one snapshot allows. True when a request has left, or a cancel is awaited: another read is worth it. */
async function advance(run: Run, snapshot: IbkrRelaySnapshot): Promise<boolean> {
  const { core, account, closing, problems, cancelled } = run;
  const { entries, ...all } = concerned(run, snapshot);
  // What can't be sold now keeps its stops. Once they are being cancelled, the close had better follow.
  const waiting = all.positions
    .filter(row => !run.begun.has(row.conId) && !run.done.has(row.conId) && isTooLateToCancel(core, row))
    .map(({ conId }) => conId);
  const isDue = ({ conId }: { conId: number }) => !waiting.includes(conId) && !run.done.has(conId);
  const [positions, orders] = [all.positions.filter(isDue), all.orders.filter(isDue)];
  if (waiting.length) problems.add('Marché fermé');
  const foreign = orders.filter(({ owned }) => !owned);
  for (const { id } of foreign) problems.add(`Ordre #${id} à annuler dans TWS`);
  const stuck = positions.filter(({ conId }) => foreign.some(order => order.conId === conId));
  for (const position of stuck) warnOfForeignOrder(run, position);
  const stays = ({ id, conId, type, owned, protection, expectedQuantity }: RelayOrder) =>
    !owned ||
    // A close that rests at a price may never fill, and no other can leave beside it.
    (expectedQuantity === 0 && type === 'MKT') ||
    closing.get(conId)?.id === id ||
    (stuck.some(row => row.conId === conId) && (protection || !entries.has(id)));
  const due = orders.filter(order => !stays(order));

  for (const position of positions) {
    const { conId } = position;
    if (stuck.includes(position) || run.begun.has(conId)) continue;
    run.begun.add(conId);
    watchLostStop(core, { account, instrument: position });
    tellHeldLimit(run, position);
  }
  for (const { id, status } of ibkrCancellationOrder(due)) {
    if (status === 'PendingCancel' || cancelled.has(id) || !core.accounts.canTrade(account)) continue;
    cancelled.add(id);
    await postCancel(core, account, id).catch(error => problems.add(ibkrMessage(error)));
  }
  const next = positions.find(
    row => !orders.some(({ conId }) => conId === row.conId) && !isLeaving(run, row),
  );
  if (!next) return due.length > 0;
  // A close carries the account's revision, so it leaves only on a snapshot that knows of every request before it.
  if (!core.accounts.canTrade(account) || !core.accounts.knowsOrders(account)) return true;
  if (!(await close(run, next, leave))) run.done.add(next.conId);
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
  const run = startRun(core, account, rule, closing);
  let isVoid = false;
  const result = await runExit(
    core,
    account,
    () => true,
    async turn => {
      let isFirst = true;
      await readUntil(core, { account }, delays.close, async () => {
        if (isFirst) {
          const now = ruleNow();
          isVoid =
            now?.key !== rule.key || now.session !== rule.session || now.positionKey !== rule.positionKey;
          if (!isVoid && accounts.canTrade(account)) await closeAhead(run, turn);
        }
        isFirst = false;
        if (isVoid || !accounts.canTrade(account)) return true;
        return !(await advance(run, accounts.snapshot()!)) || undefined;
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
