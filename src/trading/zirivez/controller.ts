import { guard } from '../../shell/guard';
import { steady, steadyNow } from '../../shell/steady-clock';
import { zirivezKey } from '../accounts/account-key';
import type { ZirivezTrade } from '../types';
import { sameScope, tell } from './account/availability';
import { heardOpen } from './account/heard';
import { subscribeAccount } from './account/hub';
import { abandonRead, primeClose } from './account/inventory';
import { isReadLate } from './account/last-known';
import { mergeTrades } from './account/ledger';
import { type ControllerServices, type Core, newConnection } from './account/state';
import { reconcileExecution, refresh } from './account/stats';
import { brokerView } from './account/view';
import { refuseOverCap } from './checks/known-cap';
import { verifyPause } from './checks/preflight';
import { moveToBreakEven } from './management/break-even';
import { guardFor } from './management/cancel-for-close';
import {
  prepareAction,
  prepareContractAction,
  prepareManagement,
  prepareProtection,
} from './management/drafts';
import { enforceDuration, watchedAccount } from './management/enforcement';
import { manageGrouped } from './management/grouped';
import { closeStrategyPosition, sendManagement } from './management/send';
import { prepare } from './orders/draft';
import { groupedExit, prepareGrouped } from './orders/grouped-entry';
import { withdraw } from './orders/lane';
import { place } from './orders/place';
import { awaitsSearch, searchSentOrders } from './orders/search-sent';
import { lookForSentOrders } from './orders/sent-orders';
import type { AccountDangers } from './protection/account-dangers';
import { findLeftOrders, unexplained } from './protection/executions';
import { type ContractGuard, noteContract, observeRead } from './protection/guard';
import {
  expireLocalBrackets,
  scheduleLocalBracketRetry,
  syncAutomaticBracket,
} from './protection/local-bracket';
import {
  armLocalTarget,
  clearLocalTargets,
  notePrint,
  observeLocalTarget,
  prepareLocalTarget,
  triggerLocalTarget,
} from './protection/local-targets';
import { openContracts } from './protection/lost-limits';
import { stayingWarnings, unwatchedBy } from './protection/warnings';
import { watchedLevels } from './protection/watched-levels';
import { signedSize } from './records';
import { fillTime } from './times';
import type { ZirivezController, ZirivezInventory } from './types';

/** Adopts the present scope. What belongs to the account and not to its session stays. */
function sync(core: Core): void {
  const active = core.services.context();
  const old = core.connection;
  if (sameScope(active, old?.scope)) {
    if (old && active) Object.assign(old.scope, { account: active.account, role: active.role });
    return;
  }
  const connection = active && newConnection(active);
  core.connection = connection;
  if (old) {
    withdraw(core, 'Le compte ou le contrat a changé.');
    old.ended.abort();
    abandonRead(old);
    old.pacedRead?.cancel();
    old.feed?.close();
  }
  if (connection) {
    // Its limits are being read while its lists are, and either may come last.
    void core.services.profiles.profile(core.accountId).loaded.then(core.services.changed);
    subscribeAccount(core, connection);
  }
  core.services.changed();
  void refresh(core);
}

/** Finds out how the open positions came about, on every contract of the account. */
function explain(core: Core, executions: readonly ZirivezTrade[], read?: ZirivezInventory): void {
  const { connection } = core;
  if (connection)
    for (const { contractId } of read ? [...read.accountPositions, ...read.accountOrders] : [])
      guardFor({ core, scope: connection.scope }, contractId);
  const isLate = isReadLate(core) || connection?.stale;
  for (const guard of core.guards.values()) {
    if (read) noteContract(guard, read);
    findLeftOrders(guard, executions, isLate ? heardOpen(core, guard.contractId) : undefined);
  }
  if (connection?.ledger.base && unexplained(core, 'execution').length) reconcileExecution(core, connection);
}

/** The trader has entered the open position himself after the exit that could have opened it, from whichever window. */
function hasEnteredSince({ accountId, services }: Core, { contractId, held, stray }: ContractGuard): boolean {
  if (!held || !stray) return false;
  const side = Math.sign(signedSize(held));
  const since = steadyNow() - (Date.now() - stray.since) - fillTime;
  return services.sentOrders.entered(zirivezKey(accountId), contractId, side, since) >= held.size;
}

function observe(core: Core, read?: ZirivezInventory): void {
  const executions = core.connection ? mergeTrades(core.connection.ledger) : [];
  if (core.sent.length) lookForSentOrders(core, executions, read);
  explain(core, executions, read);
  if (!read) return;
  for (const guarded of core.guards.values()) {
    if (hasEnteredSince(core, guarded)) guarded.stray = undefined;
    if (observeRead(guarded, read))
      tell(core, 'TP/SL locaux désarmés : la position active a changé de sens ou d’identifiant.', 'warn');
  }
}

/** Starts whatever is due by itself. No failing step keeps another from protecting the account. */
function protect(core: Core): void {
  guard('limits', core.services.checkLimits);
  guard('local bracket', () => syncAutomaticBracket(core));
  guard('duration limit', () => enforceDuration(core));
  guard('local exit', () => triggerLocalTarget(core));
}

/** Builds the controller of one account. */
export function setupZirivezTrading(
  accountId: number,
  services: ControllerServices,
  dangers: Pick<AccountDangers, 'observe' | 'warnings'>,
): ZirivezController {
  let warned = new Map<string, string>();
  /** Rings each new danger once. True when the warnings have changed. */
  function announce(): boolean {
    const before = warned;
    const warnings = stayingWarnings(core, dangers);
    warned = new Map(warnings.map(({ key, text }) => [key, text]));
    for (const { key, text, urgent } of warnings) if (urgent && !before.has(key)) services.alarm(text);
    return before.size !== warned.size || warnings.some(({ key, text }) => before.get(key) !== text);
  }
  function publish(): void {
    announce();
    services.changed();
  }
  const core: Core = {
    accountId,
    services,
    lane: { withdrawal: new AbortController() },
    pacedReads: [],
    guards: new Map(),
    ended: new Map(),
    sent: [],
    after: {
      observed(read, begunAt) {
        observe(core, read);
        dangers.observe(core, read, steady(begunAt));
      },
      read() {
        protect(core);
        publish();
      },
      executions() {
        observe(core);
        protect(core);
        publish();
      },
      operation() {
        if (core.connection) core.connection.nextStatsAt = 0;
        guard('local exit', () => triggerLocalTarget(core));
        publish();
        void refresh(core);
        scheduleLocalBracketRetry(core);
      },
      guard: publish,
    },
  };
  const guarded = () => [...core.guards.values()];

  return {
    accountId,
    get: () => brokerView(core),
    sync: () => sync(core),
    refresh: () => refresh(core),
    primeClose: () => primeClose(core),
    prepare: order => prepare(core, order),
    refuseOverCap: draft => refuseOverCap(core, draft),
    prepareManagement: prepareManagement.bind(undefined, core) as ZirivezController['prepareManagement'],
    prepareAction: (action, order, price) => prepareAction(core, action, order, price),
    prepareProtection: (order, price, options) => prepareProtection(core, order, price, options),
    prepareContractAction: action => prepareContractAction(core, action),
    holds: scope => core.connection?.scope === scope,
    place: (draft, active) => place(core, draft, active),
    send: (draft, active) =>
      draft.kind === 'entry' ? place(core, draft, active) : sendManagement(core, draft),
    closeStrategyPosition: (draft, active) => closeStrategyPosition(core, draft, active),
    moveToBreakEven: ({ position }, offset) => moveToBreakEven(core, position, offset),
    groupedExit: order => groupedExit(core, order),
    prepareGrouped: (order, active, time) => prepareGrouped(core, order, active, time),
    manageGrouped: (active, action) => manageGrouped(core, active, action),
    prepareLocalTarget: (tag, price, expected, options) =>
      prepareLocalTarget(core, tag, price, expected, options),
    armLocalTarget: (draft, previous) => armLocalTarget(core, draft, previous),
    clearLocalTargets: tag => clearLocalTargets(core, core.connection?.scope.contract.id, tag),
    observeLocalTarget(price, time, contractId) {
      notePrint(core, contractId, time);
      observeLocalTarget(core, price, time, contractId);
    },
    verifyPause: () => verifyPause(core),
    limits: watchedAccount(core),
    tick() {
      expireLocalBrackets(core);
      void searchSentOrders(core);
      // What a late read would show can't wait for the next.
      if (isReadLate(core)) observe(core);
      guard('duration limit', () => enforceDuration(core));
      guard('local exit', () => triggerLocalTarget(core));
      if (announce()) services.changed();
    },
    hasLocalTargets: () => guarded().some(({ plan, bracket }) => plan || bracket),
    guards: () =>
      core.lane.exits !== undefined ||
      core.lane.failed !== undefined ||
      core.sent.some(({ read }) => !read) ||
      awaitsSearch(core) ||
      guarded().some(
        one => one.plan || one.bracket || one.exposure || one.leftovers || one.stray || one.reopened,
      ),
    warnings: () => stayingWarnings(core, dangers),
    openContracts: () => openContracts(core),
    unwatchedBy: departure => unwatchedBy(core, departure),
    watchedLevels: () => watchedLevels(guarded()),
  };
}
