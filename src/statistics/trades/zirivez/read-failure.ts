import { isTimeout, messageOf } from '../../../shell/net/failures';

/** Why a read at a broker failed, in French: what the browser says of the network is not. */
export const readFailure = (error: unknown): string =>
  error instanceof TypeError || isTimeout(error) ? 'Le courtier ne répond pas.' : messageOf(error).trim();
