/*
 * Makes one poll for calendar news per call and turns a failure into a result; only an abort by
 * the caller is thrown. `check` gets the token, respects a hold that is still in force, then reads
 * either the announced changes or one currency's press releases into the shared `store`. Errors
 * from both paths go to `hold`, which sets the time before which later checks ask nothing. The
 * one-run wrapper keeps two checks from changing the cursors and counters at once.
 */
import { ServiceError } from '../../../shell/net/service-error';
import { sortedJson } from '../../../shell/values/same-json';
import { answerRows, isRow, isToken } from '../answer-values';
import { asFailure } from '../failures';
import { createOneRun } from '../one-run';
import type { Announcements, Follower } from './announcements';
import { type FxNewsItem, hasPress, knownCurrencies } from './calendar-records';
import type { CalendarReads, FxCalendarOptions } from './calendar-source';

/** How one live check ended. */
export interface FxCheckResult {
  message: string;
  failed?: boolean;
  missingCredential?: boolean;
  /** Nothing is asked before `retryAt`. */
  deferred?: boolean;
  /**
   * In ms since the epoch, but infinite after a refusal of rights, so it can't always be shown as
   * a date.
   */
  retryAt?: number;
}

const second = 1000;
const minute = 60 * second;

/**
 * One look for news, to be repeated every second: at the announced publications, or while the event stream brings them
 * at the press releases of one currency after the other. After a refusal it holds off for a while.
 */
export function createLiveChecks(
  { store, status, requests, begin, readPress }: CalendarReads,
  { confirm, settle, takeOver }: Announcements,
): (options: FxCalendarOptions) => Promise<FxCheckResult> {
  let heldUntil = 0;
  let checkedToken: string | undefined;
  let pressTurn = 0;
  let savedAt = 0;

  /** Takes over what was announced since the last time. */
  async function readChanges(follower: Follower): Promise<void> {
    const { token, signal } = follower;
    const scope = follower.currencies.join();
    const dayAgo = new Date(Date.now() - 1440 * minute).toISOString();
    // Asks for at most 10 pages of 100 in one check; the stored cursor lets the next check go on
    // from there.
    for (let page = 0; page < 10; page++) {
      const cursor = store.cursors.get(scope) ?? dayAgo;
      const query = { currencies: scope.toLowerCase(), since: cursor, limit: 100, payload: 'compact' };
      const options = { token, signal, unlessSame: true };
      const answer = await requests.get('/v1/announcements/changes', query, options);
      const items = answerRows(answer);
      const { next_cursor: next, has_more: more } = isRow(answer) ? answer : {};
      if (!items || !isToken(next, 4096))
        throw new ServiceError('invalid', 'Flux de changements FXMacroData invalide.');
      // The cursor moves only after every item of the page is confirmed. A failure midway leaves
      // it in place, so the whole page is read again and its first items may come twice.
      for (const item of items) {
        await settle(item.event_id);
        await confirm(item, item.event_id, follower);
      }
      store.cursors.set(scope, next);
      // Quiet checks save once a minute rather than every time; `savedAt` starts at 0, so the
      // first page is saved in any case.
      if (items.length || Date.now() - savedAt >= minute) {
        savedAt = Date.now();
        await store.save();
      }
      if (more !== true) return;
      // The same cursor would bring the same page again in every remaining round.
      if (next === cursor) throw new ServiceError('invalid', 'Curseur FXMacroData sans progression.');
    }
  }

  /** Reads the press releases of the next currency in turn. */
  async function readNextPress(follower: Follower): Promise<void> {
    const withPress = follower.currencies.filter(hasPress);
    if (!withPress.length) return;
    // With three currencies the turns 0, 1, 2, 3 pick the places 0, 1, 2, 0. The turn advances
    // before the read, so a currency that fails doesn't hold up the others.
    const currency = withPress[pressTurn++ % withPress.length];
    const news = await readPress(currency, follower.token, follower.signal, true);
    // Both times are set to 0 because reading the same items at another moment is no news. Nothing
    // stored compares like an empty list.
    const told = (items: FxNewsItem[] = []) =>
      sortedJson(items.map(item => ({ ...item, fetchedAt: 0, knownAt: 0 })));
    if (told(news) === told(store.press.get(currency)?.news)) return;
    store.press.set(currency, { news, fetchedAt: Date.now() });
    await takeOver(follower);
  }

  function hold(error: unknown): FxCheckResult {
    const { kind } = asFailure(error);
    // Counts only when the error names no time of its own: 60 s after a quota, 5 s after other
    // failures.
    const wait = kind === 'quota' ? minute : 5 * second;
    const retryAt = (error instanceof ServiceError && error.retryAt) || Date.now() + wait;
    // Waiting doesn't restore rights: only a check with another token lifts this hold.
    heldUntil = kind === 'rights' ? Number.POSITIVE_INFINITY : retryAt;
    if (kind === 'quota')
      status.message = 'FXMacroData : quota atteint · contrôle des nouvelles différé, données conservées.';
    else if (kind === 'rights')
      status.message = 'FXMacroData : accès aux publications à vérifier ; données conservées.';
    else status.message = 'FXMacroData : contrôle des nouvelles indisponible ; données conservées.';
    return { failed: true, deferred: true, retryAt: heldUntil, message: status.message };
  }

  async function check(options: FxCalendarOptions): Promise<FxCheckResult> {
    const { signal, onStatus, onUpdate } = options;
    try {
      const token = await begin(options);
      if (!token)
        return {
          failed: true,
          missingCredential: true,
          message: 'FXMacroData : clé requise pour le contrôle des publications à 1 s.',
        };
      if (token !== checkedToken) heldUntil = 0;
      checkedToken = token;
      if (heldUntil > Date.now()) return { deferred: true, retryAt: heldUntil, message: status.message };

      // Read once, so the message below fits the path taken even if the stream opens or drops
      // meanwhile.
      const { connected } = status;
      const follower = { currencies: knownCurrencies(options.currencies), token, signal, onUpdate };
      await (connected ? readNextPress(follower) : readChanges(follower));
      status.message = connected
        ? 'FXMacroData : publications macro en direct SSE · contrôle des communiqués chaque seconde, devises en rotation.'
        : 'FXMacroData : contrôle des nouvelles publications chaque seconde · mode REST de secours.';
      onStatus?.(status.message);
      return { message: status.message };
    } catch (error) {
      // A cancelled check is no failure of the service and must not start a hold.
      signal?.throwIfAborted();
      const result = hold(error);
      onStatus?.(result.message);
      return result;
    }
  }

  return createOneRun(check);
}
