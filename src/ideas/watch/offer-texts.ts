/*
 * Turns a watch proposal or offer into French wording: the chart button, the card's lines, the
 * spoken text and the steps of the argument tour. The functions keep no state and take what they
 * need from the object they are given, so the same offer can be worded again on each draw. Small
 * helpers at the top word the frequency, the evidence and the median exit once, which keeps the
 * card and the speech in agreement. Optional pieces are handed to joinParts as false or undefined
 * instead of being tested around each sentence.
 */
import { barVolatilityLabel } from '../../journal/arguments/volatility-label';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { formatElapsed } from '../../journal/statistics/elapsed';
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import { decimal, number, timeFormat } from '../../shell/formats';
import { counted } from '../../shell/french';
import { frameLabel } from '../model/analysis-frames';
import { joinParts } from '../model/formats';
import { sideWord } from '../model/idea';
import { adaptiveLevelNarration, entryOrderNarration } from '../model/narration';
import { type ArgumentStep, directionWord, ideaArgumentSteps, tradeFocus } from '../voice/argument-steps';
import type { WatchOffer, WatchProposal } from './types';

const share = decimal({ style: 'percent', maximumFractionDigits: 1 });
/**
 * Distances from the entry are tiny shares of the price: 5 points at 20,000 are 0.025 %, which the
 * one decimal of `share` would show as 0 %.
 */
const fineShare = decimal({ style: 'percent', maximumFractionDigits: 4 });
const twoPlaces = decimal({ maximumFractionDigits: 2 });

const contracts = (count: number) => counted(count, 'contrat');
const frequency = ({ qualification }: WatchProposal) => share(qualification.frequency);
/**
 * A reversal is worded with its level; otherwise the fixed trend sentence is used, and no average
 * is compared here. offerSpeech lowercases the result to set it inside a sentence.
 */
const evidence = ({ signal: { reversal } }: WatchProposal) =>
  reversal ? `Retournement confirmé à ${number(reversal.level)}` : 'EMA 10, EMA 20 et SMA 50 alignées';
const higherUnits = ({ confirmation }: WatchProposal) =>
  confirmation.map(({ key, direction }) => `${frameLabel(key)} ${directionWord(direction)}`).join(', ');
/**
 * Gives false when too few exits were timed or no median exists, so callers can write `median &&
 * …`. Durations carry their own count, tested here separately from the number of entries.
 */
const medianExit = ({ cohort: { duration } }: WatchProposal) =>
  duration.count >= minimumPotCases && duration.median !== undefined && formatElapsed(duration.median);

/** The text of the chart's button. */
export function offerButton(offer: WatchOffer, locked: boolean, stale: boolean): string {
  const trade = `${sideWord(offer.side)} · ${offer.quantity} ct`;
  // A locked offer returns early: its button shows side and quantity, without frequency, horizon
  // or the stale mark, even if `stale` is true.
  if (locked) return `Ordre ${trade}`;
  const kind = offer.qualification.exploratory ? 'Exploration' : 'Idée';
  return joinParts(' · ', [
    `${kind} ${trade}`,
    frequency(offer),
    formatElapsed(offer.durationMs),
    stale && 'À réanalyser',
  ]);
}

/** The trade and its account. */
export const offerTitle = ({ side, contract, quantity, scope }: WatchOffer): string =>
  `${sideWord(side)} ${contract.name} · ${contracts(quantity)} · ${scope.label}`;

/** The text of the button that sends. */
export const offerAction = ({ quantity }: WatchOffer): string =>
  `Envoyer ${contracts(quantity)} avec TP et SL`;

/** What the order may lose. */
export const offerRisk = ({ quantity, sizing }: WatchOffer, reserve: number): string =>
  `Risque estimé ${twoPlaces(quantity * sizing.perContract)} $ US avec réserve de ${counted(reserve, 'tick')}.`;

/** Entry, target and stop with their distances. */
export function offerPrices({ entry, target, stop, orderType, contract, durationMs }: WatchOffer): string {
  // Undefined when the contract has no known point value; `level` then leaves the dollar part out
  // and still gives points and percentage.
  const pointValue = dollarsPerPoint(contract);
  // With an entry of 20,000, a price of 20,010 and a point value of 2, this gives 10 points, 0.05
  // % and 20 dollars per contract. Distances are absolute, so longs and shorts read alike.
  const level = (price: number) => {
    const points = Math.abs(price - entry);
    const dollars = pointValue !== undefined && `${twoPlaces(points * pointValue)} $ US / contrat`;
    return `${number(price)} (${joinParts(' · ', [`${number(points)} pts`, fineShare(points / entry), dollars])})`;
  };
  const kind = orderType === 'market' ? 'marché indicative' : 'limite';
  // Reward over risk, for either side: entry 100, stop 95 and target 110 give 10 / 5 = 2. The stop
  // must differ from the entry, or the division is by zero.
  const ratio = twoPlaces(Math.abs(target - entry) / Math.abs(entry - stop));
  return `Entrée ${kind} ${number(entry)} · TP ${level(target)} · SL ${level(stop)} · R/R ${ratio} · horizon étudié ${formatElapsed(durationMs)}`;
}

/** Why the bar is a signal. */
export function offerReasons(offer: WatchOffer): string {
  const { volume, range, rsi } = offer.signal;
  return joinParts(' · ', [
    `Bougie ${frameLabel(offer.key)} · volume ×${twoPlaces(volume)} · volatilité ×${twoPlaces(range)} · RSI ${twoPlaces(rsi)}`,
    evidence(offer),
    higherUnits(offer),
    offer.plan.foundation?.context,
    entryOrderNarration(offer),
    adaptiveLevelNarration(offer),
  ]);
}

/** How like trades ended; `criteria` tells in what the archive's cases are alike. */
export function offerStatistics(offer: WatchOffer, criteria: string): string {
  const { cohort, qualification, plan } = offer;
  // The frequency is set against `entered`, the trades that were filled, while missed entries are
  // set against `total`, all signals. The two denominators must not be swapped.
  const { count, entered, total } = cohort;
  const median = medianExit(offer);
  const cases = joinParts(' · ', [
    `Fréquence historique TP avant SL · ${frequency(offer)} (${count.target}/${entered})`,
    `borne basse de l’intervalle à 95 % ${share(qualification.interval?.low)}`,
    median && `sortie médiane ${median}`,
    `${counted(count.unfilled, 'entrée manquée')} sur ${total} signaux`,
  ]);
  // `||` rather than `??`, so that an empty criteria text also falls back to the label of the
  // local, provisional history.
  const origin = criteria || 'Historique local chargé · résultat provisoire';
  return joinParts(' | ', [cases, probabilitySummary(qualification), origin, plan.sessionOddsText]);
}

/** When the signal came, and why it no longer holds. */
export function offerNote({ signal }: WatchOffer, staleReason: string | undefined): string {
  // The stale reason is followed directly by another sentence, so it has to bring its own full
  // stop.
  return joinParts(' ', [
    `Signal du ${timeFormat(signal.end)} NY · conservé jusqu’à « Effacer » ou « Réanalyser ».`,
    staleReason && `Scénario périmé · ${staleReason} Envoi désactivé.`,
  ]);
}

/** What is said before the arguments. */
export function offerSpeech(offer: WatchOffer, stale: boolean): string {
  const { side, contract, quantity, scope, target, stop, cohort, plan, signal } = offer;
  const median = medianExit(offer);
  // The warnings come first so that they are heard before side and prices. Parts are joined by a
  // plain space, so each must be a complete sentence with its own punctuation.
  return joinParts(' ', [
    offer.qualification.exploratory &&
      'Idée exploratoire. L’avantage statistique après frais n’est pas établi.',
    stale &&
      'Attention. Cette suggestion est conservée pour tes notes et son scénario est périmé. Réanalyse nécessaire.',
    `Proposition ${sideWord(side)} ${contract.name}. ${contracts(quantity)} sur ${scope.label}.`,
    `${entryOrderNarration(offer)} Objectif ${number(target)}. Stop ${number(stop)}. Horizon étudié ${formatElapsed(offer.durationMs)}.`,
    adaptiveLevelNarration(offer),
    `Objectif touché avant le stop dans ${frequency(offer)} des cas historiques, ${cohort.count.target} sur ${cohort.entered} entrées.`,
    median && `Sortie médiane ${median}.`,
    plan.sessionOddsText,
    plan.foundation?.context,
    ...(plan.marketConfirmation?.items ?? []).map(({ speech }) => speech),
    `Sur ${frameLabel(offer.key)}, ${evidence(offer).toLowerCase()}, volume ${twoPlaces(signal.volume)} fois la moyenne, volatilité ${twoPlaces(signal.range)} fois la moyenne, RSI ${twoPlaces(signal.rsi)}. Confirmation, ${higherUnits(offer)}.`,
  ]);
}

/** The arguments of a proposal on the chart: its levels, their origin, its bar, and what the journal says. */
export function offerSteps(proposal: WatchProposal): ArgumentStep[] {
  const { key: frame, signal, source, side, plan } = proposal;
  const unit = frameLabel(frame);
  // `signal.end` is the moment the bar closes, so one millisecond less is the last instant that
  // still belongs to it.
  const levels = tradeFocus(
    proposal,
    'Entrée, TP et SL · Proposition Trade Ideas',
    unit,
    signal.end - 1,
    signal.bar.time,
  );
  const narration = adaptiveLevelNarration(proposal);
  const title = joinParts(' · ', [`Bougie ${unit}`, barVolatilityLabel(signal.bar)]);
  const journal = plan.journal();
  // The order matters to the card: step 0 holds the levels, has no text and is the resting view,
  // and the later ones are numbered as arguments from 1. Journal signals come before journal
  // levels.
  return [
    { focus: levels },
    {
      text: narration,
      focus: { ...levels, title: 'ATR, mèches et volatilité à l’horizon', summary: [narration] },
    },
    {
      text: `Bougie ${unit}. ${barVolatilityLabel(signal.bar, true)}`,
      focus: { title, unit, frame, source, candle: signal.bar, candleAlignment: side > 0 ? 'bull' : 'bear' },
    },
    ...ideaArgumentSteps([...journal.signals, ...journal.levels]),
  ];
}
