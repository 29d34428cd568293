import { post } from '../../../feeds/zirivez/zirivez-rest';
import { globexBounds } from '../../../market-time/time/clock';
import type { Span } from '../../../market-time/types';
import { after } from '../../../shell/worker-clock';
import { zirivezTradeNet } from '../../open-pnl';
import type { ZirivezAccount, ZirivezTrade } from '../../types';
import { balanceLag } from '../times';
import { compareReadings } from './agreement';
import { isRateLimit, refreshInventory } from './inventory';
import { rowsOf } from './read-open';
import type { Connection, Core, Ledger } from './state';
import { underSession } from './under-session';

const executionDelay = 250;
const executionSpacing = 1500;
/** For how many ms the lists may be awaited before the statistics wait for them. */
const listPatience = 2000;

/** By so many ms this computer's clock may be behind: a search up to its time would miss what has just happened. */
export const clockDoubt = 3_600_000;

/** For how many ms the hub's word on an execution holds against reads that say otherwise. */
const updateLife = 30_000;

/** VevozudU may date the last fills of a day a moment after its close: they belong to it until the next one opens. */
function inSession(trade: ZirivezTrade, { start }: Span): boolean {
  const time = Date.parse(trade.creationTimestamp ?? '');
  return Number.isFinite(time) && globexBounds(time).start === start;
}

/** Turns the ledger to the Globex day of a time. A live hub has missed nothing, so the new day starts at 0. */
function enterLedgerSession(connection: Connection, now: number): Span {
  const session = globexBounds(now);
  const before = connection.ledger.session;
  if (before?.start === session.start) return before;
  const known = !!before && connection.realtime;
  connection.ledger = { session, base: known ? new Map() : undefined, updates: new Map() };
  connection.stats = {
    ...connection.stats,
    session: session.start,
    end: session.end,
    daily: known ? 0 : undefined,
    dailyObservedAt: undefined,
    trades: known ? [] : undefined,
  };
  return session;
}

/** The day's executions as far as they are known, voided ones left out. */
export function mergeTrades({ base, updates }: Ledger): ZirivezTrade[] {
  const merged = new Map(base);
  for (const [id, { trade }] of updates) merged.set(id, { ...merged.get(id), ...trade });
  return [...merged.values()].filter(trade => !trade.voided);
}

/** Takes an execution from the hub; false when it isn't of the ledger's day. */
function receiveTrade(ledger: Ledger, event: ZirivezTrade, now: number): boolean {
  const trade = { ...ledger.base?.get(event.id), ...ledger.updates.get(event.id)?.trade, ...event };
  if (!Number.isInteger(trade.id) || !ledger.session || !inSession(trade, ledger.session)) return false;
  ledger.updates.set(trade.id, { trade, receivedAt: now });
  return true;
}

/** Takes the executions of a read, and drops the hub's older words that it confirms or has outlived. */
function confirmTrades(ledger: Ledger, trades: ZirivezTrade[], startedAt: number, now: number): void {
  const ofTheDay = trades.filter(trade => Number.isInteger(trade.id) && inSession(trade, ledger.session!));
  ledger.base = new Map(ofTheDay.map(trade => [trade.id, trade]));
  for (const [id, { trade, receivedAt }] of ledger.updates) {
    const read = ledger.base.get(id);
    const agrees = read && !read.voided === !trade.voided && zirivezTradeNet(read) === zirivezTradeNet(trade);
    if (receivedAt < startedAt && (agrees || now - receivedAt >= updateLife)) ledger.updates.delete(id);
  }
}

/** Reads an account's executions between two times; nothing when the reply holds no list. */
export async function searchTrades(
  { account, token }: { account: { id: number }; token: string },
  start: number,
  end: number,
  signal: AbortSignal,
): Promise<ZirivezTrade[] | undefined> {
  const period = { startTimestamp: new Date(start).toISOString(), endTimestamp: new Date(end).toISOString() };
  const { trades } = await post('/Trade/search', { accountId: account.id, ...period }, token, signal);
  return Array.isArray(trades) ? rowsOf<ZirivezTrade>(trades, account.id) : undefined;
}

/** For how many ms controllers that ask together share one search: its answer is the same for every account. */
const sharedFor = 200;

/** Makes what reads the active accounts of a session, and says when that read began, `begun` on the monotonic clock. */
export function createAccountSearch() {
  let last: { token: string; startedAt: number; begun: number; accounts: Promise<unknown> } | undefined;
  return (token: string) => {
    const begun = performance.now();
    if (last?.token !== token || begun - last.begun > sharedFor) {
      const reply = post('/Account/search', { onlyActiveAccounts: true }, token);
      last = { token, startedAt: Date.now(), begun, accounts: reply.then(({ accounts }) => accounts) };
    }
    return last;
  };
}

function setAccount(
  core: Core,
  connection: Connection,
  account: ZirivezAccount | undefined,
  observedAt: number,
): void {
  const { balance, daily } = connection.stats ?? {};
  if (balance !== undefined && balance !== account?.balance)
    connection.formerBalance = { balance, daily, until: performance.now() + balanceLag };
  connection.stats = {
    ...connection.stats,
    account,
    observedAt,
    accountUnavailable: !account || account.isVisible === false,
    balance: Number.isFinite(account?.balance) ? account?.balance : undefined,
  };
  compareReadings(core, connection);
}

function publishTrades(core: Core, connection: Connection): void {
  if (connection.ledger.base) {
    const trades = mergeTrades(connection.ledger);
    const daily = trades.reduce((sum, trade) => sum + zirivezTradeNet(trade), 0);
    connection.stats = { ...connection.stats, trades, daily, dailyObservedAt: Date.now() };
    compareReadings(core, connection);
  }
  core.after.executions();
}

async function readAccount(core: Core, connection: Connection): Promise<void> {
  const { token } = connection.scope;
  const { startedAt, begun, accounts } = core.services.searchAccounts(token);
  const list = await underSession(core, token, accounts);
  if (core.connection !== connection || !Array.isArray(list) || connection.accountEventAt >= begun) return;
  const record = (list as (ZirivezAccount | null)[]).find(account => account?.id === core.accountId);
  setAccount(core, connection, record ?? undefined, startedAt);
  core.services.changed();
}

async function readTrades(
  core: Core,
  connection: Connection,
  start: number,
  startedAt: number,
): Promise<void> {
  const { scope, ended } = connection;
  const search = searchTrades(scope, start, startedAt + clockDoubt, ended.signal);
  const trades = await underSession(core, scope.token, search);
  if (core.connection !== connection) return;
  if (enterLedgerSession(connection, Date.now()).start !== start) connection.reconcileQueued = true;
  else if (trades) {
    confirmTrades(connection.ledger, trades, startedAt, Date.now());
    publishTrades(core, connection);
  }
}

/** Reads the account's record and the day's executions when that is due, or joins the read under way. Never fails. */
export function refreshStats(core: Core): Promise<void> {
  const { connection } = core;
  if (!connection || connection.statsRead) return connection?.statsRead ?? Promise.resolve();
  // Every request without an answer keeps a connection from the exits, and the lists have theirs already.
  if (connection.read && performance.now() - connection.lastReadAt > listPatience) return Promise.resolve();
  const now = Date.now();
  const day = connection.ledger.session?.start;
  const { start } = enterLedgerSession(connection, now);
  const moment = performance.now();
  if (moment < connection.statsBackoffUntil || (moment < connection.nextStatsAt && start === day))
    return Promise.resolve();
  const reads = [readAccount(core, connection), readTrades(core, connection, start, now)];
  connection.statsRead = Promise.allSettled(reads).then(results => {
    connection.statsRead = undefined;
    if (core.connection !== connection) return;
    connection.nextStatsAt = performance.now() + (connection.realtime ? 12_000 : 2500);
    if (results.some(result => result.status === 'rejected' && isRateLimit(result.reason)))
      connection.statsBackoffUntil = performance.now() + 30_000;
    if (connection.reconcileQueued) reconcile(core, connection);
  });
  return connection.statsRead;
}

/** Reads the statistics now, or right after the read under way. */
export function reconcile(core: Core, connection: Connection): void {
  connection.nextStatsAt = 0;
  connection.reconcileQueued = connection.statsRead !== undefined;
  void refreshStats(core);
}

/** Reads all that is due of the account. */
export async function refresh(core: Core): Promise<void> {
  await Promise.all([refreshInventory(core), refreshStats(core)]);
}

/** Reads everything shortly after an execution; a burst of them gets one read. */
export function reconcileExecution(core: Core, connection: Connection): void {
  if (connection.executionDue) return;
  connection.executionDue = true;
  after(
    Math.max(executionDelay, connection.executionReconciledAt + executionSpacing - performance.now()),
    () => {
      connection.executionDue = false;
      if (core.connection !== connection) return;
      connection.executionReconciledAt = performance.now();
      reconcile(core, connection);
      void refresh(core);
    },
  );
}

/** Takes an execution from the hub. */
export function onTrade(core: Core, connection: Connection, trade: ZirivezTrade): void {
  const now = Date.now();
  enterLedgerSession(connection, now);
  if (receiveTrade(connection.ledger, trade, now)) publishTrades(core, connection);
  // A new balance has asked for that read already.
  if (performance.now() - connection.accountEventAt > executionDelay) reconcileExecution(core, connection);
}

/** Takes an account record from the hub. */
export function onAccount(core: Core, connection: Connection, event: ZirivezAccount): void {
  const now = Date.now();
  const newBalance = Number.isFinite(event.balance) && event.balance !== connection.stats?.balance;
  connection.accountEventAt = performance.now();
  enterLedgerSession(connection, now);
  setAccount(core, connection, { ...connection.stats?.account, ...event }, now);
  core.services.checkLimits();
  core.services.changed();
  if (newBalance) reconcileExecution(core, connection);
}
