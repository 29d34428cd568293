import { ibkrKey } from '../../trading/accounts/account-key';
import { createLanes, type EntryOptions, type Work } from '../lane/lanes';
import type { Active } from '../venue/types';
import type { IbkrAccounts } from './accounts';
import { followIbkrOrders } from './orders/followed';
import { ibkrMessage } from './transport';
import type { IbkrCore, IbkrServices } from './types';

/** Why nothing starts on an account whose lane is taken. */
export const ibkrBusy = 'Une action IBKR est déjà en cours.';

/** Makes what the IBKR operations of a window share. */
export const createIbkrCore = (accounts: IbkrAccounts, services: IbkrServices) => ({
  accounts,
  services,
  lanes: createLanes({ ...services, busyText: ibkrBusy, describe: ibkrMessage }),
  ...followIbkrOrders(accounts, services),
});

async function thenRead<Result>({ accounts }: IbkrCore, operation: Promise<Result>): Promise<Result> {
  const result = await operation;
  accounts.pollNow();
  return result;
}

/** Runs an entry of an account in its lane. */
export const runEntry = (core: IbkrCore, id: string, active: Active, work: Work, options?: EntryOptions) =>
  thenRead(core, core.lanes.entry(ibkrKey(id), active, work, options));

/** Runs a change of an account's orders in its lane. */
export const runChange = (core: IbkrCore, id: string, active: Active, work: Work) =>
  thenRead(core, core.lanes.change(ibkrKey(id), active, work));

/** Runs an exit from a part of a position in its lane, ahead of all entries. */
export const runReduction = (core: IbkrCore, id: string, active: Active, work: Work) =>
  thenRead(core, core.lanes.reduce(ibkrKey(id), active, work));

/** Runs a close of an account in its lane, ahead of everything else. */
export const runExit = (core: IbkrCore, id: string, active: Active, work: Work) =>
  thenRead(core, core.lanes.exit(ibkrKey(id), active, work));
