import { whileClosed } from '../../../trading/market-hours';
import { Halt } from '../../lane/turn';
import type { IbkrCore, Instrument } from '../types';

/** The exchanges whose futures all pause and rest together. */
const exchanges = ['CME', 'CBOT', 'COMEX', 'NYMEX'];

/** As much of a contract as tells its hours. */
export type Traded = Partial<Pick<Instrument, 'secType' | 'exchange'>>;

/** Whether a contract can't be sold now because futures don't trade. Stocks, options and other exchanges keep other hours. */
export const isClosedNow = (
  { hours }: Pick<IbkrCore, 'hours'>,
  { secType = 'FUT', exchange }: Traded,
): boolean => secType === 'FUT' && (!exchange || exchanges.includes(exchange)) && hours.isClosed();

/** Fails while a contract can't be sold: a stop that is cancelled then can't come back. */
export function requireMarket(core: Pick<IbkrCore, 'hours'>, traded: Traded): void {
  if (isClosedNow(core, traded)) throw new Halt(whileClosed);
}
