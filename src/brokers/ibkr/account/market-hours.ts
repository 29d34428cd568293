import { whileClosed } from '../../../trading/market-hours';
import type { MarketHours } from '../../lane/market-hours';
import { Halt } from '../../lane/turn';
import { ibkrLate } from '../times';
import type { IbkrCore, Instrument } from '../types';

/** The exchanges whose futures all pause and rest together. */
const exchanges = ['CME', 'CBOT', 'COMEX', 'NYMEX'];

/** As much of a contract as tells its hours. */
export type Traded = Partial<Pick<Instrument, 'secType' | 'exchange'>>;

/** Stocks, options and other exchanges keep other hours. */
const pauses = ({ secType = 'FUT', exchange }: Traded) =>
  secType === 'FUT' && (!exchange || exchanges.includes(exchange));

/** Whether a contract can't be sold now because futures don't trade. */
export const isClosedNow = ({ hours }: { hours: Pick<MarketHours, 'isClosed'> }, traded: Traded): boolean =>
  pauses(traded) && hours.isClosed();

/** Whether a contract's market may be closed soon: a stop that is cancelled now may not come back. */
export const mayBeClosed = ({ hours }: Pick<IbkrCore, 'hours'>, traded: Traded): boolean =>
  pauses(traded) && hours.mayBeClosed();

/** Whether a close that waits for the cancels of its orders would come too late. */
export const isTooLateToCancel = ({ hours }: Pick<IbkrCore, 'hours'>, traded: Traded): boolean =>
  pauses(traded) && hours.isClosed(ibkrLate.cancels);

/** Fails while a contract can't be sold: a stop that is cancelled then can't come back. */
export function requireMarket(core: Pick<IbkrCore, 'hours'>, traded: Traded): void {
  if (isClosedNow(core, traded)) throw new Halt(whileClosed);
}
