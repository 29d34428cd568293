/*
 * Builds the equity series of a replay beside the price of its own contract, sampled at the end of
 * each complete 5-minute period. The contract's name is tested first, then capital, flows, costs
 * and price history; a failure leaves the points empty and gives a reason. Otherwise the complete
 * steps are walked together with the fills, and the account is valued at each step's close. The
 * step readers are shared between calls for the same bars.
 */
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { minute } from '../../../market-time/time/clock';
import { replayFillMarks } from '../../../trading/simulated/ledger';
import { accountValue, valuationOf } from '../replay/account-value';
import type { PlacedBars, RecordedReplay } from '../replay/types';
import { type CashFlow, isPositive, withoutFlows } from './cash-flows';
import { readCompleteSteps } from './complete-steps';

/** The length in ms of the periods whose returns are compared. */
export const betaInterval = 5 * minute;
/**
 * Bounds the stored series: 2000 periods of 5 minutes are about 167 hours of complete steps, and
 * the oldest are dropped first.
 */
const keptPoints = 2000;
/**
 * Matches the whole name in either case: NQ or MNQ alone, with a month letter and one to four
 * digits, or with a continuous suffix such as 1!.
 */
const nasdaqFuture = /^M?NQ([HMUZ]\d{1,4}|1!?|!)?$/i;

/** A replay's equity in USD and its contract's price at the end of a complete period. */
export interface ReplayBetaPoint {
  time: number;
  equity: number;
  benchmark: number;
  complete: boolean;
  segment: string;
}

/** The equity of a replay beside the market, as it is stored. */
export interface ReplayBetaSeries {
  schema: 1;
  intervalMs: number;
  asOf?: number;
  accountId: string;
  currency: 'USD';
  flowsKnown: boolean;
  cashFlows: readonly CashFlow[];
  basis: 'net-liquidation-with-open-pnl-and-replay-fee-reserve';
  benchmarkLabel?: string;
  points: ReplayBetaPoint[];
  /** Why there can be no points. */
  reason?: string;
}

/**
 * A reader remembers the steps it has already examined, so it is kept for each bars object. The
 * weak key lets it go once the bars are no longer used.
 */
const stepReaders = new WeakMap<PlacedBars, ReturnType<typeof readCompleteSteps>>();

/**
 * The first failed check gives the reason. The points may be built only after this returns
 * nothing, as they rely on a last price with a finite time.
 */
function refusal(state: RecordedReplay): string | undefined {
  const { contract, costs, replayData } = state;
  if (!isPositive(state.startingBalance) || !dollarsPerPoint(contract) || !Number.isFinite(state.last?.time))
    return 'Capital initial USD ou valorisation du replay indisponible.';
  if (state.cashFlowsKnown === false || !withoutFlows(state.cashFlows ?? []))
    return 'Flux externes présents ou inconnus : série d’équité non ajustée.';
  const roundTrip = costs.fee + costs.commission;
  if (!Number.isFinite(roundTrip) || roundTrip < 0) return 'Frais du replay indisponibles.';
  if (!replayData.bars.length || (replayData.executionPeriod ?? 0) >= minute)
    return 'Historique seconde du replay indisponible.';
}

function pointsOf({ contract, costs, orders, last, startingBalance, replayData: { bars } }: RecordedReplay) {
  if (!stepReaders.has(bars)) stepReaders.set(bars, readCompleteSteps(bars, betaInterval));
  const steps = stepReaders.get(bars)!(last!.time).slice(-keptPoints);
  const [marks, valuation] = [replayFillMarks(orders), valuationOf(contract, costs)];
  // Counts the fills before the current step's end. It only moves forward, which needs both marks
  // and steps in time order.
  let filled = 0;
  return steps.map(({ time, close, contractCode }): ReplayBetaPoint => {
    // The comparison is strict: a fill exactly at 10:05:00 belongs to the period that starts then,
    // not to the one that ends.
    while (filled < marks.length && marks[filled].time < time) filled++;
    // The latest mark is valued at this step's close. Before the first fill there is none, and the
    // equity is the starting balance.
    const net = filled ? accountValue(marks[filled - 1], close, valuation).net : 0;
    // A change of contract code starts a new segment, so the price jump between two contracts
    // isn't taken for a return.
    const segment = contractCode ?? contract.name;
    return { time, equity: startingBalance + net, benchmark: close, complete: true, segment };
  });
}

/** The series of a replay up to its last price. */
export function replayBetaSeries(state: RecordedReplay): ReplayBetaSeries {
  const { name } = state.contract;
  const series: ReplayBetaSeries = {
    schema: 1,
    intervalMs: betaInterval,
    asOf: state.last?.time,
    accountId: state.statsId,
    currency: 'USD',
    flowsKnown: state.cashFlowsKnown !== false,
    cashFlows: state.cashFlows ?? [],
    basis: 'net-liquidation-with-open-pnl-and-replay-fee-reserve',
    points: [],
  };
  if (!nasdaqFuture.test(name))
    return { ...series, reason: 'Prix NDX ou proxy NQ/MNQ du replay indisponible.' };
  series.benchmarkLabel = `${name} · futures Nasdaq-100, proxy du NDX`;
  const reason = refusal(state);
  return reason ? { ...series, reason } : { ...series, points: pointsOf(state) };
}
