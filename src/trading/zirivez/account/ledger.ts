import { globexBounds } from '../../../market-time/time/clock';
import type { Span } from '../../../market-time/types';
import { zirivezTradeNet } from '../../open-pnl';
import type { ZirivezTrade } from '../../types';
import type { Connection, Ledger } from './state';

/** For how many ms the hub's word on an execution holds against reads that say otherwise. */
const updateLife = 30_000;

/** VevozudU may date the last fills of a day a moment after its close: they belong to it until the next one opens. */
function inSession(trade: ZirivezTrade, { start }: Span): boolean {
  const time = Date.parse(trade.creationTimestamp ?? '');
  return Number.isFinite(time) && globexBounds(time).start === start;
}

/** Turns the ledger to the Globex day of a time. A live hub has missed nothing, so the new day starts at 0. */
export function enterLedgerSession(connection: Connection, now: number): Span {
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
export function receiveTrade(ledger: Ledger, event: ZirivezTrade, now: number): boolean {
  const trade = { ...ledger.base?.get(event.id), ...ledger.updates.get(event.id)?.trade, ...event };
  if (!Number.isInteger(trade.id) || !ledger.session || !inSession(trade, ledger.session)) return false;
  ledger.updates.set(trade.id, { trade, receivedAt: now });
  return true;
}

/** Takes the executions of a read, and drops the hub's older words that it confirms or has outlived. */
export function confirmTrades(ledger: Ledger, trades: ZirivezTrade[], startedAt: number, now: number): void {
  const ofTheDay = trades.filter(trade => Number.isInteger(trade.id) && inSession(trade, ledger.session!));
  ledger.base = new Map(ofTheDay.map(trade => [trade.id, trade]));
  for (const [id, { trade, receivedAt }] of ledger.updates) {
    const read = ledger.base.get(id);
    const agrees = read && !read.voided === !trade.voided && zirivezTradeNet(read) === zirivezTradeNet(trade);
    if (receivedAt < startedAt && (agrees || now - receivedAt >= updateLife)) ledger.updates.delete(id);
  }
}
