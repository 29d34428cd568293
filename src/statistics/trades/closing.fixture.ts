import { dayKey } from './figures/periods';
import type { AccountClosing } from './view/feeds';

/** A long closing of one contract that left at a New York winter time, after `held` seconds if its entry is known. */
export function closing(net: number, at = '2025-02-04T10:00', held?: number): AccountClosing {
  const time = Date.parse(`${at}-05:00`);
  return {
    id: String(net),
    contract: 'NQH5',
    contractId: 'NQ.H25',
    day: dayKey(time),
    direction: 1,
    quantity: 1,
    entry: held === undefined ? {} : { time: time - held * 1000, price: 100 },
    exit: { time, price: 101 },
    net,
  };
}
