import { ibkrAccountId, ibkrKey } from '../../trading/accounts/account-key';
import { createBegunCloses } from '../../trading/dangers/begun-closes';
import { createDangers } from '../../trading/dangers/dangers';
import { followReducedPositions } from '../../trading/dangers/left-orders';
import { createSentOrders } from '../../trading/sent-orders';
import { createLanes, type EntryOptions, type Work } from '../lane/lanes';
import { createMarketHours, type MovingFigures } from '../lane/market-hours';
import type { Active } from '../venue/types';
import { holdingIn } from './account/holdings';
import type { IbkrAccounts } from './accounts';
import { watchBegunClose, watchUnreadClose } from './orders/lost-stop';
import { createPlacedOrders } from './orders/placed';
import { followIbkrReopenings } from './orders/reopened';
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
export function createIbkrCore(accounts: IbkrAccounts, services: IbkrServices): IbkrCore {
  const lanes = createLanes({ ...services, busyText: ibkrBusy, describe: ibkrMessage });
  const isUnread = (key: string) =>
    accounts.snapshot() !== undefined && !accounts.isReadSince(Number.NEGATIVE_INFINITY, ibkrAccountId(key));
  const { follow, ...others } = createDangers(isUnread, services.alarm);
  const followReduced = followReducedPositions(services.storage, 'ibkrReducedPositions', others, {
    held: (key, conId) => holdingIn(accounts.snapshot(), ibkrAccountId(key), Number(conId)),
    isReadSince: (key, moment) => accounts.isReadSince(moment, ibkrAccountId(key)),
  });
  const sentOrders = createSentOrders(services.storage, 'ibkrSentOrders');
  const followReopenings = followIbkrReopenings(
    accounts,
    others,
    followReduced,
    services.storage,
    sentOrders,
  );
  const placed = createPlacedOrders(accounts, others, services.report);
  const resting = followRestingOrders(accounts, others, services.storage);
  const hours = createMarketHours(services.market, () => movingPrices(accounts));
  const dangers = {
    ...others,
    follow() {
      hours.look();
      followReopenings();
      placed.follow();
      resting.follow();
      return follow();
    },
  };
  const begunCloses = createBegunCloses(services.storage, 'ibkrBegunCloses', close => {
    watchBegunClose({ accounts, dangers, begunCloses, sentOrders }, close);
    watchUnreadClose({ accounts, dangers, begunCloses, sentOrders }, close);
  });
  return {
    accounts,
    services,
    lanes,
    dangers,
    hours,
    begunCloses,
    followReduced,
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
