/*
 * Joins an account's closed trades, their measured excursions and its watched equity into one
 * snapshot. `snapshot` doesn't wait: it starts a load if one is due and returns what has been read
 * so far, and `changed` tells the caller when to ask again. The equity comes from `observe`
 * instead, so peak and drawdown cover only what those calls saw. One job is held at a time, and
 * replacing it aborts its reads.
 */
import { accountName } from '../../../trading/zirivez/records';
import type { BrokerView } from '../../../trading/zirivez/types';
import type { AccountFeed } from '../view/feeds';
import { createExcursions } from './excursions';
import { type HistoryJob, loadWhenDue, type ShownDates, shownDates } from './history-job';
import { type EquityWatch, watchEquity } from './open-equity';
import { readFailure } from './read-failure';
import { readTradeCandles } from './trade-prices';
import type { ContractLookup } from './types';

/** The closed trades and the open equity of the chart's VevozudU account. `observe` is for every panel pass. */
export function createZirivezStatSource(
  view: () => BrokerView | undefined,
  lookup: ContractLookup,
  changed: () => void,
): AccountFeed & { observe(): void } {
  const excursions = createExcursions(lookup, changed);
  let job: HistoryJob | undefined;
  let watch: EquityWatch | undefined;

  function dropJob(): void {
    job?.abort.abort();
    job = undefined;
  }

  function jobFor({ account, token }: BrokerView, dates: ShownDates): HistoryJob {
    // Another account or token also ends the measuring run. Other dates replace only the job,
    // since measurements are remembered by trade, not by date.
    if (job && (job.account.id !== account.id || job.token !== token)) {
      dropJob();
      excursions.cancel();
    }
    if (job?.from !== dates.from || job.to !== dates.to) dropJob();
    job ??= { account, token, ...dates, abort: new AbortController(), next: 0 };
    return job;
  }

  return {
    excursionsLoading: excursions.isLoading,
    excursionStatus: excursions.status,
    snapshot(from, to, month) {
      const broker = view();
      if (!broker) {
        dropJob();
        excursions.cancel();
        return { status: 'Choisis un compte VevozudU sur le graphique.' };
      }
      const current = jobFor(broker, shownDates(from, to, month, Date.now()));
      // Must come before `current.status` is read: a load that starts here sets its status before
      // it first waits.
      loadWhenDue(current, lookup, changed);
      return {
        account: broker.account.id,
        accountName: accountName(broker.account),
        status: current.status,
        trades: current.read?.trades.map(excursions.complete),
        equity: watch?.account === broker.account.id ? watch.snapshot : undefined,
      };
    },
    observe() {
      const broker = view();
      // Without a broker view the watch is dropped, and the peak starts anew afterwards.
      watch = broker && watchEquity(watch, broker, Date.now());
    },
    async loadExcursions(trades) {
      const broker = view();
      if (broker) await excursions.load(trades, broker.token);
    },
    async loadTradeChart(trade, account, signal) {
      const broker = view();
      if (broker?.account.id !== account) throw new Error('Choisis le compte associé à cette clôture.');
      const { contractId } = trade;
      const chart = await readTradeCandles({ contractId, token: broker.token, signal }, trade).catch(
        cause => {
          throw new Error(readFailure(cause), { cause });
        },
      );
      return { ...chart, tickSize: lookup(contractId)?.tickSize };
    },
    stop() {
      // A job that has finished loading stays, so its rows are there for the next snapshot.
      if (job?.loading) dropJob();
      excursions.cancel();
    },
  };
}
