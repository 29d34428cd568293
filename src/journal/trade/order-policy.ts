/*
 * Decides how one side of a trade may be entered now: by a market order, by a limit order, or not
 * yet, with the reason in French. The input is checked first, then the forecast, then the age of
 * the averages and of the confirmation, and the first objection ends the decision. A trigger close
 * to the price then gives a market order; otherwise a limit is sought on the zone of the averages,
 * a level or a wick. No state is kept, and asOf is the only clock used here.
 */
import { roundToTick } from '../../market-time/levels/price-grid';
import type { Bar } from '../../market-time/types';
import { whole } from '../../shell/formats';
import { entryShare } from '../formats';
import type { JournalForecast } from '../types';
import {
  type EntryMarket,
  entryInvalidation,
  type LimitKind,
  type LimitReference,
  levelReference,
  nearestReference,
  recentWicks,
  toleranceOf,
  wickReference,
  zoneReference,
} from './entry/entry-references';
import { type ForecastReading, isTime, readForecast } from './forecast-conflict';
import { entryPrice, sideName } from './texts';
import type {
  EntryConfirmation,
  EntryLevel,
  EntryOrder,
  EntryOrderDecision,
  EntryWait,
  FastAverageEntry,
  FastAverageEntryReading,
  TradeSide,
} from './types';

/** A trade that is looked for, with everything that its entry may rest on. */
export interface EntryOrderRequest {
  /**
   * Must be 1 for long or -1 for short; any other number gives a wait without an action.
   */
  side: number;
  /** The current quote. */
  price?: number;
  tickSize?: number;
  asOf: number;
  horizonMs: number;
  forecast?: JournalForecast;
  fastEntry?: FastAverageEntryReading;
  supports?: readonly EntryLevel[];
  resistances?: readonly EntryLevel[];
  /** The newest closed bars of the trade unit. */
  wicks?: readonly Bar[];
  confirmation?: EntryConfirmation;
  /** A limit may wait far below or above a price that ran away from the fast averages. */
  allowExtendedPullback?: boolean;
}

/**
 * Five minutes in ms. A trigger from a 15-minute bar is therefore stale after five minutes, not
 * after fifteen.
 */
const longestConfirmation = 300_000;

/** Why the fast averages can't be used at a time. */
function staleAverages(fast: FastAverageEntry | undefined, asOf: number): string | undefined {
  // Missing averages are no objection, because a level or a wick can still carry the entry.
  if (!fast) return undefined;
  // This has to come first: with NaN as the time both comparisons below would be false, and the
  // averages would pass as fresh.
  if (!isTime(fast.asOf)) return 'Horodatage EMA/SMA 9/10 invalide : aucune entrée autorisée.';
  if (fast.asOf > asOf)
    return 'Analyse EMA/SMA 9/10 future par rapport au graphique : aucune entrée autorisée.';
  // With bars of one minute, averages exactly two minutes old are still accepted.
  if (asOf - fast.asOf > 2 * fast.frameMs)
    return 'Analyse EMA/SMA 9/10 périmée : attendre un calcul actualisé avant de proposer une entrée.';
  return undefined;
}

/** Why a confirmation forbids an entry instead of asking for it. */
function unfitConfirmation(
  confirmation: EntryConfirmation | undefined,
  { side, asOf, horizonMs, unitMs }: EntryMarket,
): string | undefined {
  if (!confirmation) return undefined;
  const { confirmed, time, frameMs = 0 } = confirmation;
  // Stands before the check of confirmed, so even an unconfirmed signal from the future stops the
  // entry.
  if (time > asOf) return 'Signal de confirmation futur : aucune entrée autorisée.';
  if (!confirmed) return undefined;
  // The shortest of three spans counts: the horizon, the signal's own bar (or the unit when it has
  // none) and the five minutes.
  const longestAge = Math.min(horizonMs, frameMs > 0 ? frameMs : unitMs, longestConfirmation);
  // Written as a negation so that a time of NaN, which gets past the check above, is refused here.
  if (!(asOf - time <= longestAge))
    return 'Confirmation périmée ou non datée : attendre un signal actuel avant une entrée.';
  if (confirmation.side !== side)
    return 'La confirmation porte sur le sens opposé : aucune entrée dans le sens demandé.';
  return undefined;
}

/**
 * A trigger that passed its checks. It is also returned when the price has left it, so that the
 * limit order can say why there is no market order.
 */
interface Trigger {
  price: number;
  time: number;
  /** The level of a confirmed breakout. */
  broken?: number;
  /** The price is still where the trigger asked for an entry. */
  isNear: boolean;
}

/** The trigger of an entry at once; nothing when nobody asks for one or the forecast doesn't allow it. */
function findTrigger(
  confirmation: EntryConfirmation | undefined,
  { side, price, tickSize }: EntryMarket,
  { conflict, context }: ForecastReading,
  atr: number,
): Trigger | undefined {
  // A forecast conflict that didn't refuse the trade outright still takes away the market order
  // here.
  if (!confirmation?.confirmed || !confirmation.requiresImmediate || conflict) return undefined;
  const { triggerPrice, kind, level = 0, time } = confirmation;
  // The negation also turns away NaN and a missing price.
  if (!(triggerPrice > 0)) return undefined;
  const tolerance = toleranceOf(tickSize);
  // Multiplying by the side makes one test serve both directions. For a long with a level of 199.5
  // and a tick of 0.25, a price of 200 is 0.5 beyond and passes, while 199.5 itself doesn't.
  const isBeyond = (reached: number) => (reached - level) * side >= tickSize - tolerance;
  // The present price must hold beyond the level too, so a breakout that has fallen back no longer
  // counts.
  const isBreakout = kind === 'confirmed-breakout' && level > 0 && isBeyond(triggerPrice) && isBeyond(price);
  // A breakout that fails its test isn't treated as a plain trigger instead. A plain trigger also
  // needs a forecast of comparable horizon, if there is one; a real breakout doesn't.
  if (!isBreakout && (kind === 'confirmed-breakout' || context?.comparable === false)) return undefined;

  // Positive once the price has moved past the trigger in the direction of the trade.
  const distance = (price - triggerPrice) * side;
  // The reach is two ticks or a tenth of the ATR, whichever is more: 0.8 for a tick of 0.25 and an
  // ATR of 8. Only a breakout may also be entered on the near side of its trigger price.
  const isNear =
    Math.abs(distance) <= Math.max(2 * tickSize, 0.1 * atr) + tolerance &&
    (isBreakout || distance >= -tolerance);
  return { price: triggerPrice, time, broken: isBreakout ? level : undefined, isNear };
}

/**
 * Used in the reason when the reference has no name of its own.
 */
const anchors: Readonly<Record<LimitKind, string>> = {
  'fast-average-zone': 'la zone EMA/SMA 9/10',
  support: 'un support réel',
  resistance: 'une résistance réelle',
  'recent-lower-wick': 'une mèche récente réelle',
  'recent-upper-wick': 'une mèche récente réelle',
};

const joined = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' ');

/** The order at the current price that a trigger asks for. */
function marketOrder(
  { price: triggerPrice, time, broken }: Trigger,
  market: EntryMarket,
  note: string,
  invalidationFor: (entry: number) => number | undefined,
): EntryOrder {
  const { side, price, tickSize } = market;
  const entry = roundToTick(price, tickSize);
  // A broken level is itself the invalidation of the trade; for other triggers it is worked out
  // from the rounded entry.
  const isBreakout = broken !== undefined;
  const source = isBreakout
    ? 'cassure prix-volume confirmée en clôture'
    : 'signal immédiat explicitement confirmé';
  return {
    allowed: true,
    action: side > 0 ? 'buy' : 'sell',
    orderType: 'market',
    entry,
    conditional: false,
    marketImmediate: true,
    reference: {
      kind: isBreakout ? 'confirmed-breakout' : 'confirmed-immediate-trigger',
      price: triggerPrice,
      time,
    },
    invalidationPrice: broken ?? invalidationFor(entry),
    reason: joined(
      `${sideName(side)} au marché · ${source}, prix indicatif ${entryPrice(entry)} près du déclenchement ${entryPrice(triggerPrice)}.`,
      note,
    ),
  };
}

/** The order that waits on a reference. */
function limitOrder(
  reference: LimitReference,
  side: TradeSide,
  { conflict, context, note }: ForecastReading,
  missesTrigger: boolean,
  invalidationPrice: number | undefined,
): EntryOrder {
  const { entry, kind, name } = reference;
  const sideText = sideName(side);
  // The reason first tells what rules out a market order, then where the limit waits, and ends
  // with the note of the forecast.
  return {
    allowed: true,
    action: side > 0 ? 'buy' : 'sell',
    orderType: 'limit',
    entry,
    conditional: true,
    marketImmediate: false,
    reference,
    invalidationPrice,
    reason: joined(
      conflict &&
        `Correction ${side > 0 ? 'baissière' : 'haussière'} à ${entryShare(conflict.frequency)} sur ${whole(conflict.sampleSize)} cas : entrée ${sideText} conditionnelle après repli, aucun ordre au marché.`,
      context?.comparable === false &&
        'Les horizons diffèrent ; une entrée au marché n’est pas autorisée sur cette prévision.',
      missesTrigger &&
        'Le prix doit revenir à la zone : le signal immédiat n’est pas atteint ou le prix s’en est déjà éloigné.',
      `${sideText} limite ${entryPrice(entry)}, sur ${name ?? anchors[kind]}. Attendre que le repli atteigne ce prix et revalider le setup.`,
      note,
    ),
  };
}

/**
 * How a side may be entered: by a limit on a price that the market has shown, at once near a fresh confirmed trigger, or
 * not now. It makes up no price and permits no order.
 */
export function entryOrderPolicy(request: EntryOrderRequest): EntryOrderDecision {
  // A missing price or tick becomes 0 and so fails the check of the input below.
  const { side, price = 0, tickSize = 0, asOf, horizonMs, confirmation, allowExtendedPullback } = request;
  const isSide = side === 1 || side === -1;
  const wait = (reason: string, facts?: Partial<EntryWait>): EntryWait => ({
    allowed: false,
    conditional: true,
    marketImmediate: false,
    action: isSide ? (side > 0 ? 'buy' : 'sell') : undefined,
    reason,
    ...facts,
  });
  // These comparisons are false for NaN as well, so only positive finite numbers get through.
  const isPriced = price > 0 && price < Infinity && tickSize > 0 && tickSize < Infinity;
  if (!isSide || !isPriced || !isTime(asOf) || !(Number.isSafeInteger(horizonMs) && horizonMs > 0))
    return wait('Entrée indisponible : sens, prix, tick, heure et durée du trade valides requis.');

  // Read before averages and confirmation, so a refusal by the forecast is the reason that is
  // shown. Every later answer carries its context and conflict along.
  const forecast = readForecast(request.forecast, side, asOf, horizonMs);
  const { context: forecastContext, conflict: forecastConflict, note } = forecast;
  const facts = { forecastContext, forecastConflict };
  if (forecast.refusal) return wait(forecast.refusal, facts);

  const fast = request.fastEntry?.available ? request.fastEntry : undefined;
  // Without averages the unit is the horizon, but a minute at most.
  const unitMs = fast?.frameMs ?? Math.min(horizonMs, 60_000);
  const market: EntryMarket = { side, price, tickSize, asOf, horizonMs, unitMs };
  const unfit = staleAverages(fast, asOf) ?? unfitConfirmation(confirmation, market);
  if (unfit) return wait(unfit, facts);

  const zone = fast?.zone;
  const wicks = recentWicks(request.wicks ?? [], market);
  // Without an ATR the reach of the trigger is just two ticks.
  const trigger = findTrigger(confirmation, market, forecast, fast?.atr ?? 0);
  // Returns before the distance to the zone is measured: near a valid trigger, a price far from
  // the averages may still be entered.
  if (trigger?.isNear) {
    const invalidationFor = (entry: number) => entryInvalidation(entry, market, zone, wicks);
    return { ...marketOrder(trigger, market, note, invalidationFor), ...facts };
  }

  const name = sideName(side);
  // How far the price is from the near edge of the zone, in the direction of the trade. A long at
  // 204.5 over a zone up to 198.1 has a gap of 6.4; inside the zone it is negative.
  const gap = zone ? (price - (side > 0 ? zone.high : zone.low)) * side : 0;
  // Averages that point the other way never make the price count as extended.
  const isExtended = fast?.side === side && gap > fast.extensionDistance + toleranceOf(tickSize);
  if (isExtended && !allowExtendedPullback)
    return wait(
      `Attendre : cours éloigné de ${entryPrice(gap)} pts de la zone EMA/SMA 9/10. Le repli requis pour une limite ${name} est trop important. Une entrée au marché exige un déclenchement confirmé près du prix actuel.`,
      { ...facts, code: 'extended-pullback' },
    );

  const levels = side > 0 ? request.supports : request.resistances;
  const onZone = zoneReference(zone, market);
  // Normally the zone comes before levels and levels before wicks, and a later kind is read only
  // when the earlier ones give nothing. For an extended price all three are read, and the one
  // nearest to the price wins.
  const onLevel = !onZone || isExtended ? levelReference(levels ?? [], market) : undefined;
  const onWick = !(onZone || onLevel) || isExtended ? wickReference(wicks, market) : undefined;
  const reference = isExtended
    ? nearestReference([onLevel, onWick, onZone], price)
    : (onZone ?? onLevel ?? onWick);
  if (!reference)
    return wait(
      joined(
        `Attendre une zone réelle de repli pour ${name} : aucune EMA/SMA, ${side > 0 ? 'support' : 'résistance'} ou mèche récente admissible du bon côté du prix. Aucun prix d’entrée artificiel n’est créé.`,
        forecastConflict && 'La correction contraire interdit une entrée au marché.',
        note,
      ),
      facts,
    );
  // Once far pullbacks are allowed, the entry may rest on a level or wick away from the zone; the
  // zone then has no say in its invalidation.
  const restsOnZone = !allowExtendedPullback || reference.kind === 'fast-average-zone';
  const invalidation = entryInvalidation(reference.entry, market, restsOnZone ? zone : undefined, wicks);
  // A trigger that still exists here is one that the price isn't near, since a near one has
  // returned above.
  return { ...limitOrder(reference, side, forecast, trigger !== undefined, invalidation), ...facts };
}
