import { ibkrAccountId, ibkrKey } from '../../trading/accounts/account-key';
import { createBegunCloses } from '../../trading/dangers/begun-closes';
import { followAccounts, type RelayReads } from '../lane/followed-accounts';
import { createLanes, type EntryOptions, type Work } from '../lane/lanes';
import type { MovingFigures } from '../lane/market-hours';
import type { Active } from '../venue/types';
import { holdingIn } from './account/holdings';
import type { IbkrAccounts } from './accounts';
import { watchBegunClose } from './orders/lost-stop';
import { createPlacedOrders } from './orders/placed';
import { createIbkrNews } from './orders/reopened';
import { followRestingOrders } from './orders/resting';
import { ibkrMessage } from './transport';
import type { IbkrCore, IbkrServices } from './types';

/** Why nothing starts on an account whose lane is taken. */
export const ibkrBusy = 'Une action IBKR est déjà en cours.';

/** The price of the chart's future, as the relay tells it. */
function movingPrices({ snapshot }: Pick<IbkrAccounts, 'snapshot'>): MovingFigures {
  const { executionQuote, stockContract } = snapshot() ?? {};
  const isFuture = executionQuote && executionQuote.conId !== stockContract?.conId;
  return isFuture ? [[`relay ${executionQuote.conId}`, executionQuote.price]] : [];
}

/** Makes what the IBKR operations of a window share. */
export function createIbkrCore(accounts: IbkrAccounts, services: IbkrServices) {
  const lanes = createLanes({ ...services, busyText: ibkrBusy, describe: ibkrMessage });
  const reads: RelayReads = {
    held: (key, conId) => holdingIn(accounts.snapshot(), ibkrAccountId(key), Number(conId)),
    isReadSince: (key, moment) => accounts.isReadSince(moment, ibkrAccountId(key)),
    isUnread: key =>
      accounts.snapshot() !== undefined &&
      !accounts.isReadSince(Number.NEGATIVE_INFINITY, ibkrAccountId(key)),
    news: createIbkrNews(accounts),
    figures: () => movingPrices(accounts),
  };
  const { follow, sentOrders, hours, ...watch } = followAccounts('ibkr', services, reads);
  const placed = createPlacedOrders(accounts, watch.dangers, services.report);
  const resting = followRestingOrders(accounts, watch.dangers, services.storage);
  const dangers = { ...watch.dangers, follow: () => follow(placed.follow, resting.follow) };
  const begunCloses = createBegunCloses(services.storage, 'ibkrCloses', close =>
    watchBegunClose(accounts, { dangers, begunCloses, sentOrders, reads }, close),
  );
  return {
    accounts,
    services,
    lanes,
    dangers,
    hours,
    begunCloses,
    placed,
    resting,
    sentOrders,
  };
}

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
