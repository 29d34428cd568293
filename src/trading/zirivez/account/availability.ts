import { accountName, accountRights, hasFreshLocalQuote } from '../records';
import type { MessageTone, ZirivezScope } from '../types';
import type { Connection, Core } from './state';

/** Both are the same account on the same contract under the same session. */
export const sameScope = (a: ZirivezScope | undefined, b: ZirivezScope | undefined): boolean =>
  a?.account.id === b?.account.id && a?.token === b?.token && a?.contract.id === b?.contract.id;

/** The scope with the prices of this moment, while the market is still on its contract. */
export function liveScope(core: Core, scope: ZirivezScope): ZirivezScope | undefined {
  const active = core.services.context();
  return active?.contract.id === scope.contract.id ? active : undefined;
}

/** The price of the scope's contract, if it is recent. */
export function freshPrice(core: Core, scope: ZirivezScope): number | undefined {
  const active = liveScope(core, scope);
  return hasFreshLocalQuote(active) ? active?.tradePrice : undefined;
}

/** The scope is still in force and its account may be written to; a protective action needs fewer rights. */
export function matchesScope(core: Core, scope: ZirivezScope, protection = false): boolean {
  const active = core.services.context();
  if (core.connection?.scope !== scope || !active || !sameScope(active, scope)) return false;
  const { account: record, accountUnavailable } = core.connection.stats ?? {};
  const rights = accountRights(active.account);
  if (rights === 'none' || accountUnavailable || record?.canTrade === false) return false;
  const isTraded = active.role === 'chart' || active.role === 'linked';
  return protection || (rights === 'all' && record?.simulated !== false && isTraded);
}

/** An operation holds the lane, or is about to. */
export const occupied = ({ lane }: Core): boolean => lane.running !== undefined || lane.exits !== undefined;

/** A connection that has been read. */
export type Loaded = Connection & Required<Pick<Connection, 'view'>>;

/** The account's rules have been read, or can't be: then they refuse in words. Until then it is still loading. */
function hasRules({ services, accountId }: Core): boolean {
  const { ready, failed } = services.profiles.profile(accountId);
  return ready || failed;
}

/** The connection, when an operation may start on what its view shows. */
export function available(
  core: Core,
  scope = core.connection?.scope,
  protection = false,
): Loaded | undefined {
  const { connection } = core;
  if (!scope || !connection?.view || connection.stale || connection.manualClose || occupied(core))
    return undefined;
  if (!protection && !hasRules(core)) return undefined;
  return matchesScope(core, scope, protection) ? (connection as Loaded) : undefined;
}

/**
 * The connection, when an exit may start: it reads for itself and goes before any entry. What the trader asks for waits
 * for the exit before it.
 */
export function mayExit(
  core: Core,
  scope = core.connection?.scope,
  protection = false,
): Connection | undefined {
  const { connection, lane } = core;
  if (!scope || (protection && (lane.exits || connection?.manualClose))) return undefined;
  return matchesScope(core, scope, protection) ? connection : undefined;
}

/** A line about an account, as the trader reads it. */
export const accountLine = (scope: ZirivezScope, text: string): string =>
  `VevozudU · ${accountName(scope.account)} · ${text}`;

/** Tells the trader of what he asked for. A group tells its accounts' results itself. */
export function tell(core: Core, text: string, tone: MessageTone = ''): void {
  if (core.connection?.scope.role !== 'linked') core.services.message(text, tone);
}
