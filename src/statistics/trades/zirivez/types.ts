import type { Contract } from '../../../feeds/types';
import type { AccountClosing } from '../view/feeds';

/** Finds a contract by its id. */
export type ContractLookup = (id: string) => Contract | undefined;

/** What one execution closed, under its id. `net` counts the entry's costs only when the entry was found. */
export type ClosedTrade = AccountClosing;
