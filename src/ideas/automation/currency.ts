/*
 * Decides whether an offer of the last scan may still be shown or used. `offerHolds` first
 * compares market, account and scan, then the bias, and only then lets the closing or the entry be
 * judged again from the present moment. Nothing is stored between calls.
 */
import { tradeEntryPolicy } from '../model/entry-policy';
import { entryRequest, exitAgainst, horizonPlan, neutralRsi, quoteSuits } from './horizon';
import type { NewsShift } from './rules/news-shift';
import { sizeCalibratedTrade } from './rules/sizing';
import type { BiasTradeOffer, CloseOffer, EntryOffer, HorizonRow, Moment } from './types';

const oldestQuote = 90_000;
const rsiBars = 500;

/** Whether the automation runs on a market that trades. */
export function isRunning({ settings, snapshot, now }: Moment): boolean {
  // Without a time the age is NaN and fails the comparison, so a live market needs one; a replay
  // doesn't.
  const { live, replay, time = Number.NaN } = snapshot;
  return settings.enabled && live && (replay || Math.abs(now - time) <= oldestQuote);
}

function closingHolds({ idea, quantity }: CloseOffer, moment: Moment): boolean {
  return moment.position.quantity === -idea.side * quantity && exitAgainst(idea.side, moment).allowed;
}

function entryHolds({ idea, minutes, validation, quantity, action }: EntryOffer, moment: Moment): boolean {
  const { snapshot, scope, position, settings, now } = moment;
  const sizing = sizeCalibratedTrade(idea, snapshot.contract, scope!, validation, position, settings);
  // More room keeps the offer, less ends it: one for 2 contracts survives a sizing of 3, but not
  // of 1.
  if ('reason' in sizing || sizing.quantity < quantity || sizing.action !== action) return false;
  if (!quoteSuits(idea, snapshot)) return false;
  const request = entryRequest(snapshot, { side: idea.side, minutes }, now);
  if (neutralRsi(request.bars.slice(-rsiBars)) === undefined) return false;
  const policy = tradeEntryPolicy(request);
  return policy.allowed && (idea.orderType !== 'market' || policy.orderType === 'market');
}

/** Whether market, bias and account still speak for an offer of the last scan. */
export function offerHolds(
  offer: BiasTradeOffer,
  moment: Moment,
  { rows, news }: { rows: readonly HorizonRow[]; news?: NewsShift },
): boolean {
  const { snapshot, scope, reason } = moment;
  if (!isRunning(moment) || reason) return false;
  if (offer.scopeKey !== scope?.key || offer.state !== snapshot.state) return false;
  // The signature includes `confirmed`, so a watch ends as soon as the price confirms its news.
  if (offer.action === 'news-watch') return news?.signature === offer.id;
  if (!rows.some(row => row.offer?.id === offer.id)) return false;
  const { direction, extreme } = horizonPlan(snapshot, offer.minutes);
  // News of undetermined direction (0) differ from either side, so they suspend closings as well
  // as entries.
  if (direction !== offer.idea.side || (news && news.direction !== direction)) return false;
  return offer.action === 'close' ? closingHolds(offer, moment) : !extreme && entryHolds(offer, moment);
}
