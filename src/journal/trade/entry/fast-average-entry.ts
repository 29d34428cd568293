/*
 * Turns closed bars and a quote into a reading of a pullback to the 9 and 10 averages within a
 * strong trend. Requests without a strong direction, with invalid numbers or with too few or too
 * old bars leave early with a text that tells why. Otherwise a view of the averages, signed by the
 * side so that long and short share their formulas, yields the measures from which one state is
 * chosen. That state decides the wording and whether a candidate entry is given. The bars supply
 * the averages and the rejection, while the quote decides how far price is now and whether the
 * trigger is reached.
 */
import { emaSeries, smaSeries } from '../../../market-time/indicators/averages';
import { wilderAtr } from '../../../market-time/indicators/oscillators';
import { roundToTick, tickTowards } from '../../../market-time/levels/price-grid';
import type { Bar } from '../../../market-time/types';
import { nextBarStart } from '../../bar-succession';
import type { CueAverage, JournalSource, PriceBounds } from '../../types';
import { closedRun, type EndedBar } from '../levels/closed-run';
import { entryPrice, sideName } from '../texts';
import type {
  FastAverageCandidate,
  FastAverageEntry,
  FastAverageEntryReading,
  FastAverageUnavailable,
  TradeSide,
} from '../types';

export interface FastAverageRequest {
  side: number | undefined;
  /** The trend is a strong one. */
  strong: boolean;
  /** The current quote. */
  price?: number;
  tickSize?: number;
  /** Length of a bar. */
  frameMs?: number;
  asOf: number;
}

/**
 * With 50 bars the earliest index read is 42, for the slope at the first of the six prior bars.
 * That is well past the 20 closes that the longest average spans, which the non-null assertions
 * below rely on.
 */
const leastBars = 50;
/** Bars before the last one in which the trend must have been in order, and how many in a row. */
const priorBars = 6;
const leastPrior = 2;

/** One of the averages at each bar. */
interface Series extends Pick<CueAverage, 'family' | 'length'> {
  values: readonly (number | null)[];
}

function average(bars: readonly Bar[], family: Series['family'], length: number): Series {
  return { family, length, values: (family === 'EMA' ? emaSeries : smaSeries)(bars, length) };
}

/** How the bars stand to the averages, seen in the direction of a trade. */
function createView(bars: readonly Bar[], side: TradeSide, tick: number) {
  // The order is relied on: the EMA pair comes before the SMA pair, and 9 before 10. Both the
  // alignment and the order check pick these by position.
  const fast = [
    average(bars, 'EMA', 9),
    average(bars, 'EMA', 10),
    average(bars, 'SMA', 9),
    average(bars, 'SMA', 10),
  ];
  const trend = [average(bars, 'EMA', 20), average(bars, 'SMA', 20)];
  const valuesAt = (index: number) => fast.map(({ values }) => values[index]!);

  function zoneAt(index: number): PriceBounds {
    const values = valuesAt(index);
    return { high: Math.max(...values), low: Math.min(...values) };
  }

  /** Whether the slow averages slope the trade's way, with the fast ones and the close beyond them. */
  function isAligned(index: number): boolean {
    const values = valuesAt(index);
    return trend.every(({ values: slow }, family) => {
      const base = slow[index]!;
      // Here the second callback parameter is an index: 0 takes the EMA pair and 1 skips to the
      // SMA pair, so each slow average is compared with fast ones of its own kind.
      const [short, long] = values.slice(2 * family);
      // The comparison is strict, so a flat slow average or a close exactly on it isn't aligned.
      return [base - slow[index - 1]!, short - base, long - base, bars[index].c - base].every(
        distance => distance * side > 0,
      );
    });
  }

  /** How far a price lies beyond a zone, in the trade's direction. */
  const beyond = (price: number, zone: PriceBounds) => (price - (side > 0 ? zone.high : zone.low)) * side;

  /** Whether the trend was in order on some bars in a row before the last one. */
  function wasInOrder(): boolean {
    const last = bars.length - 1;
    let count = 0;
    // Stops as soon as two bars in a row pass, so a later failure among the six can't undo them;
    // before that, a failing bar sets the count back to 0. The last bar is left out because it is
    // the one that may be the pullback.
    for (let index = last - priorBars; index < last && count < leastPrior; index++) {
      const [ema9, ema10, sma9, sma10] = valuesAt(index);
      // A shortfall of up to a tenth of a tick still counts as ordered, so averages that are equal
      // but for rounding pass.
      const isOrdered = [ema9 - ema10, sma9 - sma10].every(distance => distance * side >= -0.1 * tick);
      const isBeyond = beyond(bars[index].c, zoneAt(index)) > 0.1 * tick;
      count = isOrdered && isBeyond && isAligned(index) ? count + 1 : 0;
    }
    return count >= leastPrior;
  }

  return { fast, trend, zoneAt, isAligned, beyond, wasInOrder };
}

/** Whether a bar turned back in the trade's direction: by its body, or by a wick and a close on the right side. */
function isRejection({ o, h, l, c }: Bar, side: TradeSide, tick: number): boolean {
  // A body in the trade's direction is enough, whatever the wicks. Without one, a long with open
  // and close at 105.9, high 106.1 and low 105.3 still passes: its lower wick is 0.6, and its
  // close stands 0.6 above the low where 0.65 * 0.8 = 0.52 is needed.
  if ((c - o) * side > 0.1 * tick) return true;
  const wick = side > 0 ? Math.min(o, c) - l : h - Math.max(o, c);
  const finish = side > 0 ? c - l : h - c;
  return wick >= 0.5 * tick && finish >= 0.65 * (h - l);
}

type Measures = Pick<
  FastAverageEntry,
  'aligned20' | 'distance' | 'nearDistance' | 'extensionDistance' | 'rejectionConfirmed'
> & {
  /** Price and last close are lost to the other side of the zone. */
  priceIsLost: boolean;
  closeIsLost: boolean;
};

/**
 * The order of the checks matters. A lost zone often breaks the alignment too, so 'broken' has to
 * come before 'misaligned', and 'extended' comes before 'confirmed' so that a valid rejection
 * isn't offered once price has run away. The distance is negative inside or behind the zone, which
 * is why 'approach' also needs the price not to be lost.
 */
function stateOf(measures: Measures): FastAverageEntry['state'] {
  const { priceIsLost, distance } = measures;
  if (priceIsLost && measures.closeIsLost) return 'broken';
  if (!measures.aligned20) return 'misaligned';
  if (distance > measures.extensionDistance) return 'extended';
  if (measures.rejectionConfirmed && !priceIsLost) return 'confirmed';
  return distance <= measures.nearDistance && !priceIsLost ? 'approach' : 'waiting';
}

function stateText(
  state: FastAverageEntry['state'],
  side: TradeSide,
  candidate: FastAverageCandidate | undefined,
): string {
  const name = sideName(side);
  const isLong = side > 0;
  switch (state) {
    case 'broken':
      return `Recherche ${name} sur EMA/SMA 9/10 : la zone est perdue en clôture et le prix reste du mauvais côté. Attendre une reprise confirmée.`;
    case 'misaligned':
      return `Attendre pour le ${name} sur EMA/SMA 9/10. Le prix, les moyennes rapides et la pente des EMA et SMA 20 doivent s’aligner dans le sens ${isLong ? 'haussier' : 'baissier'}.`;
    case 'extended':
      return `Tendance forte ${isLong ? 'haussière' : 'baissière'}, mais le prix est éloigné des EMA/SMA 9/10. Attendre un repli vers la zone avant de rechercher ${name}.`;
    case 'confirmed': {
      // The assertion holds because the caller builds a candidate exactly when the state is
      // 'confirmed'; the two conditions must stay in step.
      const { triggerPrice, triggerReached, entry } = candidate!;
      const trigger = entryPrice(triggerPrice);
      const next = triggerReached
        ? `Le seuil ${trigger} est franchi ; entrée à étudier au prix actuel ${entryPrice(entry)}.`
        : `Entrée conditionnelle à étudier ${isLong ? 'au-dessus' : 'sous'} ${trigger}, après franchissement de la bougie de rejet.`;
      return `Repli ${name} confirmé sur EMA/SMA 9/10 : la bougie a testé la zone puis clôturé dans le sens des EMA et SMA 20. ${next} Vérifier les SL/TP et les statistiques du setup avant toute entrée.`;
    }
    case 'approach':
      return `Recherche ${name} : le prix approche ou teste les EMA/SMA 9/10. Attendre une clôture de rejet et le maintien de la zone.`;
    case 'waiting':
      return `Recherche ${name} sur EMA/SMA 9/10 : attendre un repli suivi d’un rejet clôturé dans le sens de la tendance forte.`;
  }
}

/** The entry beyond the extreme of the bar that rejected the zone. */
function candidateAfter(
  { bar, end }: EndedBar,
  side: TradeSide,
  price: number,
  tick: number,
): FastAverageCandidate {
  // One tick past the extreme, then rounded onward in the trade's direction so that the trigger
  // never falls back onto the bar. A long after a high of 106.1 with a tick of 0.01 triggers at
  // 106.11.
  const triggerPrice = tickTowards(side > 0 ? bar.h + tick : bar.l - tick, side, tick);
  // The tiny allowance lets a quote exactly on the trigger count as reached despite floating-point
  // error. Once reached, the entry follows the quote instead of the trigger.
  const triggerReached = (price - triggerPrice) * side >= -1e-6 * tick;
  return {
    side,
    entry: triggerReached ? roundToTick(price, tick) : triggerPrice,
    triggerPrice,
    triggerReached,
    referenceTime: bar.time,
    confirmedAt: end,
  };
}

const zoneText = ({ low, high }: PriceBounds) => `${entryPrice(low)} à ${entryPrice(high)}`;
const zoneSentence = (zone: PriceBounds) => `EMA et SMA 9/10 : zone ${zoneText(zone)}.`;

function reasonsFor(
  reading: Pick<FastAverageEntry, 'side' | 'zone' | 'testedZone' | 'priorAligned' | 'touched'>,
  priceIsLost: boolean,
): string[] {
  const { side, zone, testedZone, priorAligned, touched } = reading;
  const reasons = [
    `Tendance forte ${side > 0 ? 'haussière' : 'baissière'} fournie par le biais existant.`,
    zoneSentence(zone),
    'Les quatre moyennes et le rejet utilisent uniquement des bougies clôturées ; la zone testée est celle connue avant la bougie de rejet.',
  ];
  if (!priorAligned)
    reasons.push(
      'Le contexte récent ne montre pas encore deux clôtures consécutives alignées avant un repli ; aucun simple croisement ne devient une entrée.',
    );
  if (touched) reasons.push(`La dernière clôture a testé la zone connue ${zoneText(testedZone)}.`);
  if (priceIsLost) reasons.push('Le prix actuel ne maintient pas encore le côté favorable de la zone.');
  return reasons;
}

/**
 * Looks for a pullback on EMA and SMA 9 and 10 in a trend that is known to be strong. It reads closed bars only, tells no
 * chance of success and places no order.
 */
export function fastAverageEntry(
  source: readonly Bar[] | Pick<JournalSource, 'closed' | 'incomplete' | 'partial'>,
  request: FastAverageRequest,
): FastAverageEntryReading {
  // A missing price becomes NaN, which fails the range check below and ends in the unavailable
  // reading.
  const { strong, price = Number.NaN, tickSize: tick = 0.25, frameMs = 60_000, asOf } = request;
  // Any number but 1 and -1 counts as no direction and leads to the inactive reading.
  const side = request.side === 1 || request.side === -1 ? request.side : undefined;
  const unavailable = (text: string): FastAverageUnavailable => ({
    available: false,
    active: true,
    state: 'unavailable',
    side,
    averages: [],
    calibrated: false,
    reasons: [text],
    text,
  });
  if (!strong || !side)
    return {
      ...unavailable('Recherche EMA/SMA 9/10 inactive : aucune tendance forte directionnelle établie.'),
      active: false,
      state: 'inactive',
      reasons: ['Recherche EMA/SMA 9/10 réservée à une tendance forte déjà établie.'],
    };
  const isPriced = price > 0 && price < Infinity && tick > 0 && tick < Infinity;
  if (!Number.isFinite(asOf) || !(Number.isInteger(frameMs) && frameMs >= 1000) || !isPriced)
    return unavailable(
      'Recherche EMA/SMA 9/10 indisponible : heure, prix, unité et taille du tick valides requis.',
    );

  const run = closedRun(source, asOf, frameMs);
  const count = run.length;
  if (count < leastBars)
    return unavailable(
      `EMA/SMA 9/10 : ${count}/${leastBars} clôtures continues requises pour préparer le repli.`,
    );
  const { bar, end } = run[count - 1];
  // The age runs from where the next bar is due, not from the last end. With one-minute bars, more
  // than 120,000 ms beyond that point is too old.
  if (asOf - nextBarStart(end, frameMs) > 2 * frameMs)
    return unavailable(
      'EMA/SMA 9/10 : dernières clôtures trop anciennes pour rechercher une entrée actuelle.',
    );
  const bars = run.map(each => each.bar);
  const atr = wilderAtr(bars) ?? 0;
  if (!(atr > 0)) return unavailable('EMA/SMA 9/10 : moyennes ou ATR 14 indisponibles sur les clôtures.');

  const last = count - 1;
  const view = createView(bars, side, tick);
  const zone = view.zoneAt(last);
  // The averages one bar earlier, so that the rejecting bar is tested against a zone its own close
  // had no part in.
  const testedZone = view.zoneAt(last - 1);
  const trendAverages = view.trend.map(({ family, length, values }) => ({
    family,
    length,
    price: values[last]!,
    slope: values[last]! - values[last - 1]!,
  }));
  // The bar's close has to be beyond the slow averages, and so does the quote, since price may
  // have moved back since the close.
  const aligned20 =
    view.isAligned(last) && trendAverages.every(({ price: slow }) => (price - slow) * side > 0);
  // The three margins grow with the ATR but keep a floor in ticks for quiet markets. An ATR of 0.8
  // and a tick of 0.01 give 0.08, 0.2 and 0.6; with an ATR of 0.04 the floor of 0.01 replaces
  // 0.004 as the buffer.
  const buffer = Math.max(tick, 0.1 * atr);
  const nearDistance = Math.max(2 * tick, 0.25 * atr);
  const extensionDistance = Math.max(4 * tick, 0.75 * atr);
  const distance = view.beyond(price, zone);
  const priorAligned = view.wasInOrder();
  // An overlap test widened by the buffer on both sides, so it reads the same for long and short
  // and a bar that just misses the zone still counts.
  const touched = bar.l <= testedZone.high + buffer && bar.h >= testedZone.low - buffer;
  // The close must clear the zone it tested and also the one that includes it.
  const closedBeyond = [zone, testedZone].every(each => view.beyond(bar.c, each) > 0.1 * tick);
  const rejectionConfirmed =
    aligned20 && priorAligned && touched && closedBeyond && isRejection(bar, side, tick);
  // Measured from the far edge, so a price inside the zone isn't lost. For a long with the edge at
  // 105.55 and a buffer of 0.08, 105.5 still holds and 105.4 is lost.
  const isLost = (reached: number) => ((side > 0 ? zone.low : zone.high) - reached) * side > buffer;
  const priceIsLost = isLost(price);

  const state = stateOf({
    aligned20,
    distance,
    nearDistance,
    extensionDistance,
    rejectionConfirmed,
    priceIsLost,
    closeIsLost: isLost(bar.c),
  });
  const candidate = state === 'confirmed' ? candidateAfter(run[last], side, price, tick) : undefined;
  const speech = stateText(state, side, candidate);
  return {
    available: true,
    active: true,
    state,
    side,
    asOf,
    frameMs,
    atr,
    averages: view.fast.map(({ family, length, values }) => ({ family, length, price: values[last]! })),
    trendAverages,
    aligned20,
    zone,
    testedZone,
    buffer,
    nearDistance,
    extensionDistance,
    distance,
    priorAligned,
    touched,
    rejectionConfirmed,
    bar,
    confirmedAt: rejectionConfirmed ? end : undefined,
    count,
    candidate,
    calibrated: false,
    reasons: reasonsFor({ side, zone, testedZone, priorAligned, touched }, priceIsLost),
    speech,
    text: `${speech} ${zoneSentence(zone)}`,
  };
}
