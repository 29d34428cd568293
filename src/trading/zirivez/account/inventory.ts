import { ZirivezError } from '../../../feeds/zirivez/zirivez-rest';
import { after } from '../../../shell/worker-clock';
import type { ZirivezPosition } from '../../types';
import { riskState } from '../checks/metrics';
import { sameLocalPosition, samePosition } from '../records';
import type { ZirivezInventory, ZirivezScope } from '../types';
import { compareReadings } from './agreement';
import { accountLine, available, matchesScope, occupied, tell } from './availability';
import { onThisContract } from './elsewhere';
import { asTold } from './open-now';
import { readOpen } from './read-open';
import type { Connection, Core, InventoryRead } from './state';

const inventoryEventDelay = 100;
const inventoryRefreshSpacing = 150;
const inventoryRefreshLimit = 24;
const inventoryRefreshWindow = 60_000;
const orderVisibilityDelays = [150, 300, 600];
const orderVisibilityLife = 2000;
const closeVerificationLimit = 4;
const closeVerificationTime = 2000;
const closeSnapshotFreshness = 400;
/** The ms between two failed reads while `cannotWait` holds. */
const shortestPause = 3000;
/** How long after its start a read may still serve a close, in ms. */
export const closeReadAheadWindow = 1200;

/** VevozudU asks for fewer requests. */
export const isRateLimit = (error: unknown): boolean => error instanceof ZirivezError && error.status === 429;

/** Without a new read a position may be hidden from its close button, its local bracket or its limits. */
function cannotWait(core: Core, connection: Connection): boolean {
  const { scope, view, revision, viewRevision } = connection;
  if (!view || revision !== viewRevision || core.guards.get(scope.contract.id)?.bracket) return true;
  if (core.sent.some(({ read, listed, answer }) => !read || (!listed && answer !== 'refused'))) return true;
  return view.accountPositions.length > 0 && riskState(core, connection).active;
}

/** The clock of all waits here: one that the trader sets back would leave the account unread. */
const steadyNow = () => performance.now();

function mayRead(core: Core, connection: Connection): boolean {
  if (core.connection !== connection || connection.read || occupied(core)) return false;
  const now = steadyNow();
  if (now >= connection.cooldown) return true;
  return now - connection.lastReadAt >= shortestPause && cannotWait(core, connection);
}

function hasBudget(core: Core): boolean {
  const since = steadyNow() - inventoryRefreshWindow;
  core.pacedReads = core.pacedReads.filter(start => start >= since);
  return core.pacedReads.length < inventoryRefreshLimit;
}

function cancelPacedRead(connection: Connection): void {
  connection.pacedRead?.cancel();
  connection.pacedRead = undefined;
}

/** Reads the orders and positions for the view, or joins the read under way. Never fails. */
export function refreshInventory(core: Core): Promise<void> {
  const { connection } = core;
  if (!connection || !mayRead(core, connection)) return connection?.read?.done ?? Promise.resolve();
  cancelPacedRead(connection);
  connection.readWantedAt = undefined;
  connection.lastReadAt = steadyNow();
  const read: InventoryRead = {
    abort: new AbortController(),
    done: Promise.resolve(),
    startedAt: Date.now(),
    socket: connection.inventorySocket,
    revision: connection.revision,
  };
  connection.read = connection.readAhead = read;
  read.done = refreshOpen(core, connection, read);
  return read.done;
}

/** Gives up the read under way. */
export function abandonRead(connection: Connection): void {
  connection.read?.abort.abort();
  connection.read = undefined;
}

async function refreshOpen(core: Core, connection: Connection, read: InventoryRead): Promise<void> {
  const close = connection.manualClose;
  const updates = close?.positionUpdates;
  const undisturbed = () => close?.positionUpdates === updates;
  function publishFlat(positions: ZirivezPosition[]): void {
    if (!close || close.positionClosed || connection.read !== read || !undisturbed()) return;
    if (positions.some(({ contractId, size }) => contractId === connection.scope.contract.id && size)) return;
    close.positionClosed = true;
    tell(core, accountLine(connection.scope, `Position à plat, vérification des ordres${close.timing}`));
    core.services.changed();
  }

  let snapshot: ZirivezInventory | undefined;
  let failure: unknown;
  try {
    snapshot = await readOpen(core, connection.scope, read.abort.signal, publishFlat);
  } catch (error) {
    failure = error;
  }
  if (connection.read !== read) return;
  abandonRead(connection);
  if (!snapshot) {
    connection.stale = true;
    connection.cooldown = steadyNow() + (isRateLimit(failure) ? 30_000 : 6000);
    settleManualClose(core, connection);
  } else if (!snapshot.position && !undisturbed()) settleManualClose(core, connection, connection.view);
  else {
    read.snapshot = snapshot;
    const before = connection.view;
    const orders = asTold(core, snapshot.orders);
    const leftBehind = !snapshot.position && orders.length > 0;
    connection.view = {
      ...snapshot,
      orders,
      flatWithOrders: leftBehind && !!(before?.position || before?.flatWithOrders),
    };
    compareReadings(core, connection);
    connection.viewRevision = read.revision;
    connection.stale = false;
    settleOrderVisibility(connection, snapshot);
    settleManualClose(core, connection, snapshot);
  }
  core.after.read();
  scheduleInventoryRefresh(core, connection);
}

/** Asks for a read soon; a burst of events gets one. */
export function requestInventoryRefresh(core: Core, connection: Connection): void {
  connection.readWantedAt ??= steadyNow() + inventoryEventDelay;
  scheduleInventoryRefresh(core, connection);
}

function wantedAt(connection: Connection): number {
  if (connection.visibility && steadyNow() > connection.visibility.expiresAt)
    connection.visibility = undefined;
  return Math.min(connection.readWantedAt ?? Infinity, connection.visibility?.dueAt ?? Infinity);
}

function scheduleInventoryRefresh(core: Core, connection: Connection): void {
  if (!mayRead(core, connection) || !hasBudget(core)) return;
  const at = Math.max(connection.lastReadAt + inventoryRefreshSpacing, wantedAt(connection));
  if (at >= (connection.pacedRead?.at ?? Infinity)) return;
  cancelPacedRead(connection);
  const cancel = after(Math.max(0, at - steadyNow()), () => {
    connection.pacedRead = undefined;
    if (!mayRead(core, connection) || wantedAt(connection) === Infinity || !hasBudget(core)) return;
    core.pacedReads.push(steadyNow());
    const watch = connection.visibility;
    if (watch) watch.dueAt = steadyNow() + (orderVisibilityDelays[++watch.attempt] ?? Infinity);
    void refreshInventory(core);
  });
  connection.pacedRead = { at, cancel };
}

/** Keeps reading for a moment until an accepted order shows. */
export function watchOrderVisibility(
  connection: Connection,
  orderId: number,
  type: number,
  before: ZirivezPosition | undefined,
): void {
  const now = steadyNow();
  const orders = (connection.visibility?.orders ?? new Map()).set(orderId, { type, before });
  connection.visibility = {
    orders,
    attempt: 0,
    dueAt: now + orderVisibilityDelays[0],
    expiresAt: now + orderVisibilityLife,
  };
}

/** A Market order that leaves no open order shows by what it did to the position. */
export const positionMoved = (
  before: ZirivezPosition | undefined,
  now: ZirivezPosition | undefined,
): boolean => (before ? !samePosition(before, now) : now !== undefined);

function settleOrderVisibility(connection: Connection, { orders, position }: ZirivezInventory): void {
  const watch = connection.visibility;
  if (!watch) return;
  for (const [id, { type, before }] of watch.orders)
    if (orders.some(order => order.id === id) || (type === 2 && positionMoved(before, position)))
      watch.orders.delete(id);
  if (!watch.orders.size || watch.attempt >= orderVisibilityDelays.length) connection.visibility = undefined;
}

function settleManualClose(core: Core, connection: Connection, read?: ZirivezInventory): void {
  const close = connection.manualClose;
  if (!close) return;
  const flat = !!read && !read.position && !read.orders.length;
  const elapsed = steadyNow() - close.acknowledgedAt;
  const mayYetClose = !!read && (!read.position || sameLocalPosition(close.position, read.position));
  if (!flat && mayYetClose && ++close.checks < closeVerificationLimit && elapsed <= closeVerificationTime) {
    requestInventoryRefresh(core, connection);
    return;
  }
  connection.manualClose = undefined;
  const { text: here, isFlat } = onThisContract(core, connection.scope.contract.id);
  const text = flat
    ? `Position à plat, aucun ordre ouvert${isFlat ? '' : here}${close.timing} · Confirmation ${Math.round(elapsed)} ms`
    : `Fermeture acceptée, état à vérifier dans le DOM${close.timing}`;
  tell(core, accountLine(connection.scope, text), flat ? '' : 'warn');
}

/** Follows an accepted close by hand in the reads of the view, for as long as they may take: the next waits for it. */
export function watchManualClose(
  core: Core,
  scope: ZirivezScope,
  position: ZirivezPosition,
  timing = '',
): void {
  const { connection } = core;
  if (connection?.scope !== scope) return;
  const acknowledgedAt = steadyNow();
  const close = { position, checks: 0, positionUpdates: 0, timing, acknowledgedAt, positionClosed: false };
  connection.manualClose = close;
  after(closeVerificationTime + inventoryRefreshSpacing, () => {
    if (connection.manualClose !== close) return;
    settleManualClose(core, connection);
    core.services.changed();
  });
}

/** The read may stand in for a close's own: the hub would have told of any change since it began. */
export function usableCloseRead(
  core: Core,
  connection: Connection,
  read: InventoryRead | undefined,
): boolean {
  if (!read?.socket || read.socket !== connection.inventorySocket || read.revision !== connection.revision)
    return false;
  const now = Date.now();
  if (!matchesScope(core, connection.scope) || Math.abs(now - read.startedAt) > closeReadAheadWindow)
    return false;
  return read.snapshot ? now - read.snapshot.observedAt <= closeSnapshotFreshness : connection.read === read;
}

/** Starts the read of a close before the trader has asked for it. */
export function primeClose(core: Core): void {
  const connection = available(core);
  if (!connection?.inventorySocket || !connection.view.position || connection.view.orders.length) return;
  if (connection.visibility || connection.read || usableCloseRead(core, connection, connection.readAhead))
    return;
  if (steadyNow() - connection.lastReadAt < inventoryRefreshSpacing || !hasBudget(core)) return;
  core.pacedReads.push(steadyNow());
  void refreshInventory(core);
}
