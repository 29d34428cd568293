import { ServiceError, type ServiceErrorKind } from '../../shell/net/service-error';

/** What went wrong in a load; the message is for the trader. */
export interface FxLoadFailure {
  kind: ServiceErrorKind;
  currency?: string;
  indicator?: string;
  /** Only the forecasts failed. */
  surface?: 'predictions';
  message: string;
}

/** A failure as a load reports it. */
export function asFailure(error: unknown, more: Partial<FxLoadFailure> = {}): FxLoadFailure {
  const known = error instanceof ServiceError;
  return {
    kind: known ? error.kind : 'network',
    message: known ? error.message : 'Source indisponible',
    ...more,
  };
}
