import { guard } from '../../shell/guard';
import { steady, steadyNow } from '../../shell/steady-clock';
import { zirivezKey } from '../accounts/account-key';
import type { ZirivezTrade } from '../types';
import { sameScope, tell } from './account/availability';
import { zirivezHolding } from './account/holding';
import { subscribeAccount } from './account/hub';
import { abandonRead, primeClose } from './account/inventory';
import { heardOpen, isReadLate } from './account/open-now';
import { type ControllerServices, type Core, newConnection } from './account/state';
import { mergeTrades, reconcileExecution, refresh } from './account/stats';
import { brokerView } from './account/view';
import { refuseOverCap } from './checks/entry-checks';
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
import { noteAwake } from './orders/awake';
import { prepare } from './orders/draft';
import { groupedExit, prepareGrouped } from './orders/grouped-entry';
import { withdraw } from './orders/lane';
import { place } from './orders/place';
import { awaitsSearch, searchSentOrders } from './orders/search-sent';
import { lookForSentOrders } from './orders/sent-orders';
import type { AccountDangers } from './protection/account-dangers';
import { type ContractGuard, noteContract, observeRead } from './protection/guard';
import { findLeftOrders, unexplained } from './protection/left-orders';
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
import type { Active, ProtectionTag, ZirivezDraft, ZirivezInventory, ZirivezScope } from './types';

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
    // The executions go with their scope: they alone explain a position that only the hub has told of.
    explain(core, mergeTrades(old.ledger));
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
  const isLate = isReadLate(core) || !connection || connection.stale;
  for (const guard of core.guards.values()) {
    if (read) noteContract(guard, read);
    findLeftOrders(core, guard, executions, isLate ? heardOpen(core, guard.contractId) : undefined);
  }
  if (connection?.ledger.base && unexplained(core, 'execution').length) reconcileExecution(core, connection);
}

/** The trader has entered the open position himself after the exit that could have opened it, from whichever window. */
function hasEnteredSince({ accountId, services }: Core, { contractId, held, stray }: ContractGuard): boolean {
  if (!held || !stray) return false;
  const side = Math.sign(signedSize(held));
  const since = steadyNow() - (Date.now() - stray.since);
  const enteredSince = (moment: number) =>
    services.sentOrders.entered(zirivezKey(accountId), contractId, side, moment);
  const entered = enteredSince(since);
  // An order that was yet to turn the position when the exit left has closed it first.
  const turned = Math.max(0, enteredSince(since - fillTime) - entered - stray.position.size);
  return entered + turned >= held.size;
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
) {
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
    lane: { withdrawal: new AbortController(), followed: new Map() },
    pacedReads: [],
    guards: new Map(),
    toldOrders: new Map(),
    ended: new Map(),
    sent: [],
    after: {
      observed(read, begunAt) {
        observe(core, read);
        dangers.observe(core, read, steady(begunAt));
      },
      read() {
        // Not in `executions`, which a search calls itself: it would go on without a pause.
        void searchSentOrders(core);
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

  /** Gives a function that works on this account to those who don't hold its state. */
  const bound =
    <Needs extends unknown[], Result>(run: (core: Core, ...needs: Needs) => Result) =>
    (...needs: Needs): Result =>
      run(core, ...needs);

  return {
    accountId,
    /** Nothing while the account isn't followed. */
    get: bound(brokerView),
    holding: bound(zirivezHolding),
    sync: bound(sync),
    refresh: bound(refresh),
    primeClose: bound(primeClose),

    prepare: bound(prepare),
    refuseOverCap: bound(refuseOverCap),
    prepareManagement: bound(prepareManagement),
    prepareAction: bound(prepareAction),
    prepareProtection: bound(prepareProtection),
    prepareContractAction: bound(prepareContractAction),

    /** A draft of this scope can still be sent: session and contract haven't changed since. */
    holds: (scope: ZirivezScope) => core.connection?.scope === scope,
    place: bound(place),
    /** Sends an entry as `place` does, and any other draft by its kind. */
    send: (draft: ZirivezDraft, active?: Active) =>
      draft.kind === 'entry' ? place(core, draft, active) : sendManagement(core, draft),
    closeStrategyPosition: bound(closeStrategyPosition),
    moveToBreakEven: bound(moveToBreakEven),
    groupedExit: bound(groupedExit),
    prepareGrouped: bound(prepareGrouped),
    manageGrouped: bound(manageGrouped),

    prepareLocalTarget: bound(prepareLocalTarget),
    armLocalTarget: bound(armLocalTarget),
    clearLocalTargets: (tag?: ProtectionTag) =>
      clearLocalTargets(core, core.connection?.scope.contract.id, tag),
    /** One live print. */
    observeLocalTarget(price: number, time: number, contractId: string): void {
      notePrint(core, contractId, time);
      observeLocalTarget(core, price, time, contractId);
    },

    verifyPause: bound(verifyPause),
    limits: watchedAccount(core),
    /** Starts the exits that are due again. Called every second. */
    tick(): void {
      noteAwake(core);
      expireLocalBrackets(core);
      void searchSentOrders(core);
      // What a late read would show can't wait for the next.
      if (isReadLate(core)) observe(core);
      guard('duration limit', () => enforceDuration(core));
      guard('local exit', () => triggerLocalTarget(core));
      if (announce()) services.changed();
    },
    /** This page holds a level of this account, or is about to. */
    hasLocalTargets: () => guarded().some(({ plan, bracket }) => plan || bracket),
    /** The account must stay followed: a level is armed, a stop is missing, or an order or exit is unconfirmed. */
    guards: () =>
      core.lane.exits !== undefined ||
      core.lane.followed.size > 0 ||
      core.sent.some(({ read }) => !read) ||
      awaitsSearch(core) ||
      guarded().some(
        one => one.plan || one.bracket || one.exposure || one.leftovers || one.stray || one.reopened,
      ),
    warnings: () => stayingWarnings(core, dangers),
    openContracts: bound(openContracts),
    unwatchedBy: bound(unwatchedBy),
    watchedLevels: () => watchedLevels(guarded()),
  };
}

/**
 * The one way to trade one VevozudU account. What prepares is judged on the last view and sends nothing; its refusal
 * is for the caller to show. What sends never rejects, and has told its result to the message line of the chart's
 * account already.
 */
export type ZirivezController = ReturnType<typeof setupZirivezTrading>;
