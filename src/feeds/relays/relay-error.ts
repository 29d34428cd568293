import type { FeedAction } from '../types';

/** What the callers of a relay need to know of a failure, beside its French message. */
export interface RelayFailure {
  /** HTTP status, when the relay answered. */
  status?: number;
  /** What the empty chart offers the trader. */
  action?: FeedAction;
  kind?: 'replay-connection' | 'history-route' | 'unbound' | 'equity-extended-unavailable';
  /** IBKR's own error code. */
  brokerCode?: number;
  /** Pause that the relay asks for. */
  retryAfterMs?: number;
  /** The relay refused the request, so nothing of it happened. */
  rejected?: boolean;
  /** Nobody knows whether the request had its effect. */
  uncertain?: boolean;
  /** Nothing answers at the relay's port. */
  unreachable?: boolean;
  /** The desktop connector has to be installed or repaired first. */
  setupRequired?: boolean;
  /** The relay runs, but not as the trader asked for. */
  profileMismatch?: boolean;
}

/** A failure around a relay on the trader's computer. Its message can be shown as it is. */
export class RelayError extends Error {
  readonly failure: RelayFailure;

  constructor(message: string, failure: RelayFailure = {}, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'RelayError';
    this.failure = failure;
  }
}

/** What a failure tells beside its message; nothing for a failure of another origin. */
export function failureOf(error: unknown): RelayFailure {
  return error instanceof RelayError ? error.failure : {};
}

/** Whether the relay refused its code. */
export const isRefusedCode = (status: number | undefined) => status === 401 || status === 403;

/** Whether the relay is too old for the path. */
export const isUnknownRoute = (status: number | undefined) => status === 404 || status === 405;
