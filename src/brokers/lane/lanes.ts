import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import type { AccountKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../trading/action-result';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import { approveOrder } from '../../trading/risk/orders/check-order';
import {
  biasCancellation,
  biasChanged,
  ReviewNeeded,
  RiskOrderBlock,
} from '../../trading/risk/orders/order-block';
import type { BiasApproval, ReviewBias } from '../../trading/risk/types';
import { Halt, type Turn } from './turn';

/** What the lanes of a broker need. */
export interface LaneServices {
  profiles: Pick<RiskProfiles, 'runEntry'>;
  review: ReviewBias;
  dismissReview(account: AccountKey): void;
  /** An operation has begun or ended. */
  changed(): void;
  /** Why nothing starts on an account that is taken. */
  busyText: string;
  /** The French words for a failure. */
  describe(error: unknown): string;
}

/** What an operation does once it has its turn. */
export type Work = (turn: Turn) => Promise<ActionResult>;

/** How an entry takes its turn. */
export interface EntryOptions {
  /** It only makes a position smaller: a trading pause lets it through. */
  reduces?: boolean;
  /** What the trader accepted at an earlier check of the same order. */
  approval?: BiasApproval;
}

interface Lane {
  running?: Promise<void>;
  /** The exit that has the lane, or waits for it. */
  exit?: object;
  /** Calls back whatever has not left, but no exit. */
  withdrawal: AbortController;
  /** Calls back the exits from a part of a position: a close takes them along. */
  reductions: AbortController;
  /** Ends the turn of the operation that runs now. */
  giveBack(): void;
}

/** Keeps other windows out while an operation runs. */
type Hold = (run: () => Promise<void>) => Promise<void>;

const exitFirst = 'Ordre non envoyé : une fermeture de position passe en priorité.';

/**
 * Lets the operations of each account at a relay take turns. A question to the trader holds nothing, and an exit calls
 * back whatever has not left. No operation throws: each answers its result.
 */
export function createLanes(services: LaneServices) {
  const { profiles, busyText } = services;
  const lanes = new Map<AccountKey, Lane>();
  /** The closes that are under way, by account and contract. */
  const closing = new Map<string, Promise<ActionResult>>();
  const isTaken = (lane: Lane | undefined) => Boolean(lane?.running || lane?.exit);

  function laneOf(key: AccountKey): Lane {
    const [withdrawal, reductions] = [new AbortController(), new AbortController()];
    if (!lanes.has(key)) lanes.set(key, { withdrawal, reductions, giveBack() {} });
    return lanes.get(key)!;
  }

  /** Runs an operation in its turn, which ends with it, or as soon as it gives it back to wait for an answer. */
  async function occupy(
    lane: Lane,
    work: Work,
    turn: Turn,
    hold: Hold = run => run(),
  ): Promise<ActionResult> {
    let result: Promise<ActionResult> | undefined;
    const running = new Promise<void>(resolve => {
      lane.giveBack = resolve;
    });
    const { giveBack, exit } = lane;
    lane.running = running;
    function end(): void {
      giveBack();
      if (lane.running === running) lane.running = undefined;
      if (lane.exit === exit) lane.exit = undefined;
      services.changed();
    }
    const run = () => {
      result = work(turn);
      return Promise.race([result.then(() => {}), running]);
    };
    try {
      // The work begins before anything is redrawn: the orders of a group leave together.
      const held = hold(run);
      queueMicrotask(services.changed);
      await held;
    } finally {
      end();
    }
    return result!;
  }

  function failure(key: AccountKey, error: unknown, signal?: AbortSignal): ActionResult {
    const isHalt = error instanceof Halt;
    if (isHalt && (error.result.outcome === 'unknown' || error.result.completed)) return error.result;
    if (signal?.aborted) return unsent(exitFirst);
    if (isHalt) return error.result;
    const text = services.describe(error);
    if (text === biasCancellation) return unsent(text, { reviewed: true });
    if (error instanceof RiskOrderBlock && error.biasReview) {
      void services.review(error.biasReview, { account: key });
      return refused(text, { reviewed: true });
    }
    const isLost = error instanceof RelayError && !failureOf(error).rejected;
    return refused(text, isLost ? { technical: true, disarm: true } : undefined);
  }

  /** Runs what may open or add to a position: inside the account's lock, and subject to its pause. */
  async function entry(
    key: AccountKey,
    active: () => boolean,
    work: Work,
    { reduces, approval = {} }: EntryOptions = {},
    { signal } = laneOf(key).withdrawal,
  ): Promise<ActionResult> {
    const lane = laneOf(key);
    const turn: Turn = { active: () => !signal.aborted && active(), approval };
    const attempt = async () =>
      isTaken(lane)
        ? unsent(busyText)
        : occupy(lane, work, turn, run => profiles.runEntry(key, run, { riskExit: reduces, signal }));
    try {
      return await attempt().catch(async error => {
        if (!(error instanceof ReviewNeeded) || signal.aborted) throw error;
        const ask = (request: Parameters<ReviewBias>[0]) => services.review(request, { account: key });
        await approveOrder({ warning: error.warning }, approval, ask);
        if (!turn.active()) throw new Error(biasChanged);
        return attempt();
      });
    } catch (error) {
      return failure(key, error, signal);
    }
  }

  /** Runs a change of working orders. It begins at once, without the account's lock. */
  async function change(key: AccountKey, active: () => boolean, work: Work): Promise<ActionResult> {
    const lane = laneOf(key);
    if (isTaken(lane)) return unsent(busyText);
    const { signal } = lane.withdrawal;
    const turn: Turn = { active: () => !signal.aborted && active(), approval: {} };
    return occupy(lane, work, turn).catch(error => failure(key, error, signal));
  }

  function withdraw(key: AccountKey, lane: Lane): void {
    lane.withdrawal.abort();
    lane.withdrawal = new AbortController();
    services.dismissReview(key);
  }

  /**
   * Runs an exit from a part of a position, or a cancel of its orders. It goes ahead of all entries, after others of its
   * kind, and a close goes ahead of it.
   */
  async function reduce(key: AccountKey, active: () => boolean, work: Work): Promise<ActionResult> {
    const lane = laneOf(key);
    if (lane.exit) return unsent(busyText);
    withdraw(key, lane);
    while (lane.running && !lane.exit) await lane.running;
    return entry(key, active, work, { reduces: true }, lane.reductions);
  }

  /** Runs a close. It calls back what has not left, and waits only for a request that is on the wire. */
  async function exit(key: AccountKey, active: () => boolean, work: Work): Promise<ActionResult> {
    const lane = laneOf(key);
    if (lane.exit) return unsent(busyText);
    const own = {};
    lane.exit = own;
    try {
      withdraw(key, lane);
      lane.reductions.abort();
      lane.reductions = new AbortController();
      await lane.running;
      const turn: Turn = { active, approval: {} };
      return await occupy(lane, work, turn, run => profiles.runEntry(key, run, { riskExit: true }));
    } catch (error) {
      return failure(key, error);
    } finally {
      if (lane.exit === own) lane.exit = undefined;
      services.changed();
    }
  }

  /**
   * Closes a contract's position. Another click meanwhile has the same answer: that a close is under way could come to be
   * the last word. When nothing has left, all such clicks together are one more attempt.
   */
  async function close(key: AccountKey, contract: string, run: () => Promise<ActionResult>) {
    const name = `${key} ${contract}`;
    const first = closing.get(name);
    const answer = first && (await first);
    if (answer?.outcome === 'accepted' || answer?.outcome === 'unknown') return answer;
    const own = closing.get(name) ?? run().finally(() => closing.delete(name));
    closing.set(name, own);
    return own;
  }

  return {
    entry,
    change,
    reduce,
    exit,
    close,
    /** An operation runs on this account; without one, on any. */
    busy: (key?: AccountKey): boolean => (key ? isTaken(lanes.get(key)) : [...lanes.values()].some(isTaken)),
    exiting: (key: AccountKey): boolean => lanes.get(key)?.exit !== undefined,
    /** What lets others go ahead, in all windows, of the operation that has the account's turn now. */
    giveBack: (key: AccountKey): (() => void) => laneOf(key).giveBack,
  };
}

/** The lanes of a broker's accounts. */
export type Lanes = ReturnType<typeof createLanes>;
