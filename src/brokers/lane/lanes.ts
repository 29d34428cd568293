import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import type { AccountKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../trading/action-result';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import { approveOrder } from '../../trading/risk/orders/approve-order';
import { biasCancellation, biasChanged, RiskOrderBlock } from '../../trading/risk/orders/order-block';
import type { BiasApproval, ReviewBias } from '../../trading/risk/types';
import { ReviewNeeded } from '../../trading/zirivez/orders/turn';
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
  exiting: boolean;
  withdrawal: AbortController;
}

const exitFirst = 'Ordre non envoyé : une fermeture de position passe en priorité.';

/**
 * Lets the operations of each account at a relay take turns. A question to the trader holds nothing, and an exit calls
 * back whatever has not left. No operation throws: each answers its result.
 */
export function createLanes(services: LaneServices) {
  const { profiles, busyText } = services;
  const lanes = new Map<AccountKey, Lane>();
  const isTaken = (lane: Lane | undefined) => Boolean(lane?.running || lane?.exiting);

  function laneOf(key: AccountKey): Lane {
    if (!lanes.has(key)) lanes.set(key, { exiting: false, withdrawal: new AbortController() });
    return lanes.get(key)!;
  }

  async function occupy(lane: Lane, work: () => Promise<ActionResult>): Promise<ActionResult> {
    let release = () => {};
    lane.running = new Promise(resolve => {
      release = resolve;
    });
    try {
      // The work begins before anything is redrawn: the orders of a group leave together.
      const result = work();
      queueMicrotask(services.changed);
      return await result;
    } finally {
      lane.running = undefined;
      release();
      services.changed();
    }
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
  ): Promise<ActionResult> {
    const lane = laneOf(key);
    const { signal } = lane.withdrawal;
    const turn: Turn = { active: () => !signal.aborted && active(), approval };
    const attempt = async () =>
      isTaken(lane)
        ? unsent(busyText)
        : occupy(lane, () => profiles.runEntry(key, () => work(turn), { riskExit: reduces, signal }));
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
    return occupy(lane, () => work(turn)).catch(error => failure(key, error, signal));
  }

  /** Runs a close. It calls back what has not left, and waits only for a request that is on the wire. */
  async function exit(key: AccountKey, active: () => boolean, work: Work): Promise<ActionResult> {
    const lane = laneOf(key);
    if (lane.exiting) return unsent(busyText);
    lane.exiting = true;
    try {
      lane.withdrawal.abort();
      lane.withdrawal = new AbortController();
      services.dismissReview(key);
      await lane.running;
      const run = () => work({ active, approval: {} });
      return await occupy(lane, () => profiles.runEntry(key, run, { riskExit: true }));
    } catch (error) {
      return failure(key, error);
    } finally {
      lane.exiting = false;
      services.changed();
    }
  }

  return {
    entry,
    change,
    exit,
    /** An operation runs on this account; without one, on any. */
    busy: (key?: AccountKey): boolean => (key ? isTaken(lanes.get(key)) : [...lanes.values()].some(isTaken)),
    exiting: (key: AccountKey): boolean => lanes.get(key)?.exiting === true,
  };
}

/** The lanes of a broker's accounts. */
export type Lanes = ReturnType<typeof createLanes>;
