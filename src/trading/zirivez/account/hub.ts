import { after } from '../../../shell/worker-clock';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { guardFor } from '../management/cancel-for-close';
import { hearOrder } from '../orders/sent-orders';
import { accountLine, tell } from './availability';
import { requestInventoryRefresh } from './inventory';
import { hearOfOrder, notePosition } from './open-now';
import { type Connection, type Core, firstReconnectDelay, type HubConnection } from './state';
import { onAccount, onTrade, reconcile, reconcileExecution, refresh } from './stats';

const longestReconnectDelay = 30_000;
const revisionLimit = 128;
const revisionFields = [
  'status',
  'type',
  'side',
  'size',
  'fillVolume',
  'averagePrice',
  'limitPrice',
  'stopPrice',
  'trailPrice',
  'creationTimestamp',
] as const;

/** An event only says that something has changed: the read that follows says what. */
function onInventoryEvent(
  core: Core,
  connection: Connection,
  kind: 'order' | 'position',
  row: Partial<ZirivezOrder & ZirivezPosition>,
): void {
  const { scope, revisions, manualClose } = connection;
  if (row.accountId !== core.accountId || row.contractId !== scope.contract.id || !Number.isInteger(row.id))
    return;
  const key = `${kind}:${row.id}`;
  const revision = JSON.stringify(revisionFields.map(field => row[field]));
  if (revisions.get(key) === revision) return;
  connection.revision++;
  revisions.set(key, revision);
  if (revisions.size > revisionLimit) revisions.delete(revisions.keys().next().value!);
  if (kind === 'position' && manualClose && (row.size ?? 0) > 0) {
    manualClose.positionUpdates++;
    if (manualClose.positionClosed) {
      manualClose.positionClosed = false;
      tell(core, accountLine(scope, `Position à vérifier${manualClose.timing}`), 'warn');
      core.services.changed();
    }
  }
  requestInventoryRefresh(core, connection);
}

/** Follows the account on the user hub for as long as its scope lasts. */
export function subscribeAccount(core: Core, connection: Connection): void {
  if (core.connection !== connection) return;
  const contractId = connection.scope.contract.id;
  const bracket = () => core.guards.get(contractId)?.bracket;
  let feed: HubConnection;
  const whileLive =
    <Event = void>(handle: (event: Event) => void) =>
    (event: Event) => {
      if (core.connection === connection && connection.feed === feed) handle(event);
    };
  function retry(): void {
    connection.feed = connection.inventorySocket = connection.readAhead = undefined;
    connection.realtime = false;
    reconcile(core, connection);
    after(connection.reconnectDelay, () => subscribeAccount(core, connection));
    connection.reconnectDelay = Math.min(connection.reconnectDelay * 2, longestReconnectDelay);
  }

  try {
    connection.feed = feed = core.services.connectAccount(connection.scope.token, core.accountId, {
      inventoryReady: whileLive(() => {
        connection.inventorySocket = feed;
        connection.heardFrom = performance.now();
      }),
      ready: whileLive(() => {
        connection.realtime = true;
        if (connection.reconnectDelay > firstReconnectDelay) requestInventoryRefresh(core, connection);
        connection.reconnectDelay = firstReconnectDelay;
        reconcile(core, connection);
      }),
      trade: whileLive(trade => {
        onTrade(core, connection, trade);
        if (bracket() && trade.orderId === bracket()?.orderId) void refresh(core);
      }),
      account: whileLive(account => onAccount(core, connection, account)),
      fill: whileLive(order => {
        if (order.id === bracket()?.orderId) void refresh(core);
        reconcileExecution(core, connection);
      }),
      order: whileLive(order => {
        // Events may come in any order: what has ended works no more.
        if (order.status === 1 && core.ended.has(order.id)) return;
        hearOfOrder(core, order);
        guardFor({ core, scope: connection.scope }, order.contractId);
        hearOrder(core, order);
        onInventoryEvent(core, connection, 'order', order);
      }),
      position: whileLive(position => {
        notePosition(core, position);
        onInventoryEvent(core, connection, 'position', position);
        const awaited = bracket();
        if (!awaited || position.contractId !== contractId || position.type !== awaited.payload.side + 1)
          return;
        if (position.size > (awaited.initial?.size ?? 0) + awaited.armedSize) void refresh(core);
      }),
      closed: whileLive<string>(retry),
    });
  } catch {
    retry();
  }
}
