/*
 * Turns the state of the chain and its analysis into the French labels and lines of the options
 * dialog. The functions hold no state and touch no page: the caller passes in the state, the
 * analysis or the clock and gets back choices or a string. The lines are built alike, as parts
 * joined by a middle dot, with fallbacks for what the relay left out.
 */
import { missing, preciseClock } from '../../shell/formats';
import type { OfferedChoice } from '../../shell/offer-choices';
import { optionQuoteAge } from './analysis';
import type { ChainState } from './chain';
import { optionFigure as figure } from './prices';
import { expiryDate, isExpiry, isMonth } from './settings';
import type { AnalysedRow, OptionsAnalysis } from './types';

/**
 * A field of the reply that isn't an array counts as empty, so one malformed list doesn't stop the
 * whole text.
 */
const listOf = <Entry>(value: Entry[] | undefined): Entry[] => (Array.isArray(value) ? value : []);

/** The futures that the relay lists, and the chosen one. */
export function monthChoices({ reply, settings }: ChainState): OfferedChoice[] {
  const months = new Map([['', 'Prochain contrat disponible']]);
  for (const future of listOf(reply?.futures))
    if (isMonth(future?.month)) months.set(future.month, future.localSymbol || future.month);
  if (!months.has(settings.futureMonth)) months.set(settings.futureMonth, settings.futureMonth);
  // The map holds value to label, while an offered choice is label first, hence the swap.
  return Array.from(months, ([month, label]) => [label, month]);
}

/** The expiries that the relay lists, and the chosen one. */
export function expiryChoices({ reply, settings: { expiry } }: ChainState): OfferedChoice[] {
  const expiries = new Map([['', 'Prochaine disponible']]);
  for (const listed of listOf(reply?.expiries))
    if (isExpiry(listed)) expiries.set(listed, expiryDate(listed));
  // An empty choice is already in the map, so only a chosen day that the relay doesn't list gets
  // here. It stays selectable, marked as unavailable once there is a reply.
  if (!expiries.has(expiry)) expiries.set(expiry, reply ? `${expiry} · indisponible` : expiryDate(expiry));
  return Array.from(expiries, ([day, label]) => [label, day]);
}

/** What the relay sent, or why it sent nothing. */
export function statusText({ reply, settings, notice }: ChainState): string {
  if (!reply) return notice;
  // An expiry of 20260320 reads "échéance 2026-03-20"; an absent one gives an empty string and so
  // "en attente". Errors from the relay close the line.
  return [
    reply.underlying?.localSymbol || settings.symbol,
    reply.tradingClass || 'CME',
    reply.stage ?? missing,
    `${figure(reply.selectedStrikes)}/${figure(reply.availableStrikes)} strikes sélectionnés`,
    `échéance ${expiryDate(reply.selectedExpiry ?? '') || 'en attente'}`,
    ...listOf(reply.errors),
  ].join(' · ');
}

/** How much of the sample can be trusted. */
export function qualityText({ reply, settings }: ChainState, analysis: OptionsAnalysis): string {
  // With 3 sound pairs of 5 requested and a coverage of 0.6, the line opens with "3/5 paires
  // fiables · couverture 60 %".
  return [
    `${analysis.eligible}/${reply?.requestedStrikes || settings.strikes} paires fiables`,
    `couverture ${Math.round(analysis.coverage * 100)} %`,
    `PCR pondéré ATM ${figure(analysis.weightedRatio)}`,
    `P/C primes estimées ${figure(analysis.premiumRatio)} (volume × milieu, pas un flux d’achats)`,
    ...(reply?.received ? [`réponse reçue ${preciseClock(reply.received)} NY`] : []),
  ].join(' · ');
}

/** Where the open interest lies. */
export function interestText({ reply }: ChainState, { nearCallOi, nearPutOi }: OptionsAnalysis): string {
  const basis = reply?.openInterestBasis || 'OI quotidien, date de calcul inconnue';
  return `Concentration OI calls : ${figure(nearCallOi)} · puts : ${figure(nearPutOi)} · ${basis}`;
}

/** How good the quotes of a strike are. */
export function rowQualityText({ call, put, callPrice, putPrice }: AnalysedRow, now: number): string {
  // `Math.min` returns NaN as soon as one of the times is missing, so the age is given only when
  // all four are known.
  const oldest = Math.min(...[call.bidTime, call.askTime, put.bidTime, put.askTime].map(time => time ?? NaN));
  const age = Math.max(0, Math.floor((now - oldest) / 1000));
  const live = age * 1000 > optionQuoteAge ? `Cotation périmée (${age} s)` : 'Temps réel';
  // Parts that are undefined, empty or false are filtered out before the join. An error of the
  // call hides one of the put.
  return [
    call.error || put.error,
    call.mode === 1 && put.mode === 1 ? live : 'Différé / figé / mode inconnu',
    Number.isFinite(age) && `Reçu il y a ${age} s`,
    `Spread C ${figure(callPrice.spread)} % / P ${figure(putPrice.spread)} %`,
  ]
    .filter(Boolean)
    .join(' · ');
}
