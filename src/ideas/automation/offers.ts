import type { SignalMark } from '../../journal/trade/types';
import { tradeEntryPolicy } from '../model/entry-policy';
import type { SizedIdea } from '../model/types';
import { entryRequest } from './horizon';
import { calibrationScore } from './rules/calibration';
import type { BiasTradeOffer, EntryOffer, HorizonRow, TradeOffer } from './types';

/** The offers of a scan, from the shortest horizon on. */
export const offersOf = (rows: readonly HorizonRow[]): TradeOffer[] =>
  rows.flatMap(({ offer }) => offer ?? []);

/** The entry with the best calibration, the shorter one of equals; else the first closing. */
export function bestOffer(offers: readonly TradeOffer[]): TradeOffer | undefined {
  const entries = offers.filter(offer => offer.action !== 'close');
  return entries.sort((a, b) => calibrationScore(b) - calibrationScore(a))[0] ?? offers[0];
}

/** Only a first entry on an account whose own drawdown is known may go to the ticket. */
export function canPrepareAutomationProposal(offer: BiasTradeOffer): offer is EntryOffer {
  return offer.action === 'entry' && !offer.simulated && !offer.sizing.scope.drawdownConditional;
}

/** Hands an entry that is still current to the ticket, with the rule by which its entry is checked again. */
export function prepareAutomationProposal(
  offer: BiasTradeOffer,
  isCurrent: (offer: BiasTradeOffer) => boolean,
  prepare: (idea: SizedIdea) => void,
): boolean {
  if (!canPrepareAutomationProposal(offer) || !isCurrent(offer)) return false;
  const { idea, quantity, minutes } = offer;
  prepare({
    ...idea,
    quantity,
    entryNow: (snapshot, price, asOf) =>
      tradeEntryPolicy(entryRequest(snapshot, { side: idea.side, minutes }, asOf, price)),
  });
  return true;
}

/** An offer as the chart draws it. */
export function offerMark(offer: TradeOffer): SignalMark & { entry: number } {
  const { idea, time, quantity, minutes, action } = offer;
  return {
    side: idea.side > 0 ? 'buy' : 'sell',
    time,
    entry: idea.entry,
    ...(offer.action !== 'close' && { stop: offer.idea.stop, target: offer.idea.target }),
    quantity,
    action: action === 'entry' ? undefined : action,
    horizon: minutes,
    proposal: true,
  };
}
