/** Why a data service gave nothing: callers decide by it whether and when to ask again. */
export type ServiceErrorKind = 'quota' | 'rights' | 'invalid' | 'network' | 'coverage' | 'storage';

/** The failure of a data service; its message is for the trader. */
export class ServiceError extends Error {
  readonly kind: ServiceErrorKind;
  /** When to ask again, after a quota. */
  declare readonly retryAt?: number;
  /** Or the whole seconds to wait, from a service that tells them so. */
  declare readonly retryAfter?: number;
  /** Which right is missing, where the service says so. */
  declare readonly code?: 'key' | 'premium';

  constructor(
    kind: ServiceErrorKind,
    message: string,
    more: { retryAt?: number; retryAfter?: number; code?: 'key' | 'premium' } = {},
  ) {
    super(message);
    this.name = 'ServiceError';
    this.kind = kind;
    Object.assign(this, more);
  }
}
