import type { Intent } from '../types';
import { marketOrder } from './asked-order';
import { type Eyes, patience } from './eyes';
import { readEvery } from './spells';

/** A fill of another window may be so young, in ms, that nobody could know of it. */
const unseen = 300;

/** An entry leaves once, for its own account, and its answer is true. Whatever the browser repeats is told. */
export function judgeEntries({ court, now, held, lasting, must, breach }: Eyes) {
  /**
   * Requests don't name what they were asked for by: of two orders that a window was asked for in the same words, one may
   * pass for the other.
   */
  const isMistaken = (intent: Intent, other: Intent) =>
    other.order !== undefined &&
    other !== intent &&
    (['order', 'account', 'window'] as const).every(field => other[field] === intent[field]) &&
    other.results.some(({ outcome }) => outcome === 'accepted') &&
    !court.arrivals.some(arrival => arrival.intent === other);
  function judge(intent: Intent): void {
    const { id, results, account, tries } = intent;
    const own = court.arrivals.filter(arrival => arrival.intent === intent);
    if (!own.length) return;
    const tags = new Set(own.map(({ tag }) => tag));
    const standing = court.book.orders.filter(
      ({ tag, status, protects }) => tags.has(tag) && status !== 'rejected' && protects === undefined,
    );
    const size = standing.reduce((sum, order) => sum + order.size, 0);
    const times = new Set(standing.map(({ tag }) => tag)).size;
    const mayBeOther = court.intents.some(other => isMistaken(intent, other));
    if (times > 1 && !mayBeOther) breach('entry', `entry ${id} left twice`);
    else if (size > times * own[0].size!) {
      // Only the window that has sent it can know.
      const isRead = intent.window.owner.alive && standing.every(order => court.isListed(order.id));
      const since = lasting(`twice ${id}`, isRead);
      // While its session is away it can't know either.
      const signedIn = lasting(`session ${id}`, intent.window.isSignedIn?.() ?? true) ?? now();
      const from = since && Math.max(since, signedIn + readEvery - patience);
      must('twice', from, 'an order that the browser sent twice stands twice');
    }
    if (own.some(arrival => arrival.account !== account))
      breach('entry', `entry ${id} went to another account`);
    const placed = court.book.orders.some(({ tag }) => tags.has(tag));
    if (!placed && results.some(({ outcome }) => outcome === 'accepted'))
      breach('entry', `entry ${id} was called accepted and isn’t in the book`);
    const isAnnounced = results.some(({ outcome }) => outcome === 'accepted' || outcome === 'unknown');
    const isSilent =
      results.length === tries && standing.length && !isAnnounced && !mayBeOther && intent.window.owner.alive;
    // The answer that came may be that of a repeated request.
    must('entry', lasting(`silent ${id}`, isSilent), `entry ${id} stands unannounced`);
  }
  /** A Market order that was to take off a position, of which nothing is open any more. */
  function isPointless(intent: Intent): boolean {
    const { sign, size } = marketOrder(intent) ?? { sign: 0, size: 0 };
    return intent.held * sign < 0 && size <= Math.abs(intent.held) && held() * intent.held <= 0;
  }
  /** A broker may reject what it has accepted: the trader believes in an order that isn't there. */
  function judgeMissing(intent: Intent): void {
    const { results, id, window } = intent;
    const tag = court.arrivals.findLast(arrival => arrival.intent === intent)?.tag;
    const isMissing =
      results.some(({ outcome }) => outcome === 'accepted') &&
      court.book.orders.findLast(order => tag && order.tag === tag)?.status === 'rejected';
    const isUntold = isMissing && window.owner.alive && !window.warnings().length;
    const mustKnow = !court.isUnreadable() && window.sees() && !isPointless(intent);
    const since = lasting(`missing ${id}`, isUntold && mustKnow);
    if (since && now() - since > 15_000)
      breach('missing', `entry ${id} was rejected after its acceptance, without a word`);
  }
  let seen = 0;
  /** The contracts that were held at a time, of either side. */
  const heldAt = (time: number) =>
    Math.abs(
      court.book.executions
        .filter(fill => fill.account === court.account && fill.symbol === court.symbol && fill.time < time)
        .reduce((sum, { side, size }) => sum + (side === 'buy' ? size : -size), 0),
    );
  /** A strategy enters a flat contract only, whichever window has opened the position. */
  function judgeAutomatic(): void {
    // What the browser repeats was asked for when it first left.
    const arrived = court.arrivals.filter(
      ({ account, tag }, index) =>
        index >= seen &&
        account === court.account &&
        (tag === undefined || court.arrivals.findIndex(other => other.tag === tag) === index),
    );
    for (const { isAutomatic, time, tag } of arrived) {
      const held = Math.min(heldAt(time - unseen), heldAt(time));
      const stands = court.book.orders.some(order => tag && order.tag === tag && order.filled);
      if (isAutomatic && held && stands) breach('signal', `a strategy entered beside a position of ${held}`);
    }
    seen = court.arrivals.length;
  }
  return () => {
    judgeAutomatic();
    for (const intent of court.intents)
      if (intent.kind === 'entry' && now() - intent.time < 60_000) {
        judge(intent);
        judgeMissing(intent);
      }
  };
}
