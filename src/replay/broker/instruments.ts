import { ibkrMicroChartAsset, microChartRoots } from '../../feeds/relays/ibkr-contracts';
import { ibkrEquityAssets, isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { Contract } from '../../feeds/types';
import { calendarDay, isWeekend, tradingDate } from '../../market-time/time/clock';
import { leadOilMonth } from '../../market-time/time/lead-month';
import {
  contractChoice,
  deliverySuffix,
  indexDeliveries,
  monthValue,
  type ReplayContractChoice,
  replayContractChoices,
} from '../data/replay-contract';
import type { ReplayBroker } from '../data/types';

/** The brokers' names on screen. */
export const brokerReplayNames: Readonly<Record<ReplayBroker, string>> = { ibkr: 'IBKR', rithmic: 'Rithmic' };

const indexRoots = ['MNQ', 'NQ'];

/** The instruments that a broker replays. */
export function replayBrokerInstruments(source: string): string[] {
  if (source !== 'ibkr') return [...indexRoots];
  return [...indexRoots, ...microChartRoots, ...ibkrEquityAssets.map(({ name }) => name)];
}

/** The record of such an instrument, before an expiry is chosen. */
export function replayBrokerInstrument(source: string, instrument: string): Contract | undefined {
  if (indexRoots.includes(instrument)) {
    const isMini = instrument === 'NQ';
    // The shape of a VevozudU id lets the same rule find the expiries; a loaded replay has a real one.
    const id = `CON.F.US.${isMini ? 'ENQ' : 'MNQ'}.H00`;
    return { id, symbolId: instrument, name: instrument, tickSize: 0.25, tickValue: isMini ? 5 : 0.5 };
  }
  if (source !== 'ibkr') return undefined;
  return (
    ibkrMicroChartAsset(`IBKR.FUT.${instrument}`) ?? ibkrEquityAssets.find(({ name }) => name === instrument)
  );
}

/** The instrument that comes nearest to the live chart's contract. */
export function nearestInstrument(contract: Contract | undefined): string {
  const name = contract?.name ?? '';
  return contract?.microRoot ?? (isIbkrEquity(contract) ? name : /^NQ[HMUZ]/.test(name) ? 'NQ' : 'MNQ');
}

function oilDeliveries(time: number): number[] {
  const lead = leadOilMonth(time);
  const hasRolled = tradingDate(time) < monthValue(lead, -1);
  return [monthValue(lead), monthValue(lead, hasRolled ? -1 : 1)];
}

/** Gold is delivered every second month, and traders leave a delivery on the last weekday before its month. */
function goldDeliveries(time: number): number[] {
  const today = new Date(tradingDate(time));
  const month = today.getUTCMonth() % 2 ? today.getUTCMonth() : today.getUTCMonth() + 1;
  const [first, following] = [month, month + 2].map(at => Date.UTC(today.getUTCFullYear(), at));
  let roll = first - calendarDay;
  while (isWeekend(roll)) roll -= calendarDay;
  return today.getTime() >= roll ? [following, first] : [first, following];
}

/** The two nearby contracts of a broker's future at a time, the leading one first; none for a stock. */
export function replayBrokerChoices(
  source: string,
  instrument: string,
  time: number,
): ReplayContractChoice[] {
  const record = replayBrokerInstrument(source, instrument);
  if (!record || record.secType === 'STK' || !Number.isFinite(time)) return [];
  if (!record.microRoot)
    return replayContractChoices(record, time).map(choice => ({
      ...choice,
      wireSymbol: source === 'ibkr' ? instrument + deliverySuffix(choice.expiry) : choice.name,
    }));
  const deliveries =
    instrument === 'MCL' ? oilDeliveries : instrument === 'MGC' ? goldDeliveries : indexDeliveries;
  return deliveries(time).map(expiry => {
    const wireSymbol = instrument + deliverySuffix(expiry);
    return { ...contractChoice(record.id, wireSymbol, expiry), wireSymbol };
  });
}
