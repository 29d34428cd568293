/*
 * Turns the analysis of an idea into French sentences for the voice and into steps for the chart.
 * The speech is one text, joined from levels, bias, odds, sizing and quantity, in which
 * conditional sentences may be false or undefined. The steps carry a focus for the chart and,
 * after the first, their own text. Both read the analysis without changing it.
 */
import { barVolatilityLabel } from '../../journal/arguments/volatility-label';
import { entryShare } from '../../journal/formats';
import type { IdeaSignal } from '../../journal/review/types';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { formatElapsed } from '../../journal/statistics/elapsed';
import { number } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import { frameLabel } from '../model/analysis-frames';
import { joinParts, usd } from '../model/formats';
import { sideWord } from '../model/idea';
import { tradeIdeaSizingText } from '../model/sizing-text';
import type { IdeaAnalysis } from '../model/types';
import { type ArgumentStep, directionWord, ideaArgumentSteps, tradeFocus } from './argument-steps';

function biasSentences({ idea, plan, openingSignals, candleSignal }: IdeaAnalysis) {
  // Units without a finite direction are left out, so directionWord never gets undefined or NaN.
  const units = (plan?.consensus?.units ?? [])
    .filter(({ direction }) => Number.isFinite(direction))
    .map(({ label, direction }) => `${label}, ${directionWord(direction)}.`);
  // The order here is the order of reading. The closing warning needs the exact opposite side: an
  // idea of side 1 gets it at direction -1, but not at 0 or without a plan.
  return [
    plan?.label && `Biais ${plan.label.toLowerCase()}.`,
    plan?.foundation && `Moyennes de fond, ${plan.foundation.unit}. ${plan.foundation.context}`,
    plan?.recent?.argument?.speech,
    ...openingSignals.map(({ speech }) => speech),
    candleSignal?.speech && `${candleSignal.speech}.`,
    plan?.sessionOddsText,
    ...(plan?.marketConfirmation?.items ?? []).map(({ speech }) => speech),
    ...units,
    plan?.direction === -idea.side && 'Attention, le biais du Journal s’oppose à l’idée.',
  ];
}

function oddsSentence({ pending, sample }: IdeaAnalysis): string {
  // Comes first, so that a sample already present isn't announced while the calculation runs.
  if (pending)
    return 'Calcul statistique en cours ; aucune nouvelle probabilité n’est annoncée avant la fin du calcul.';
  if (!sample || sample.entered < minimumPotCases)
    return 'Historique insuffisant pour estimer la probabilité de succès.';
  const { count, entered } = sample;
  // With 30 targets among 50 entries, entryShare gets 0.6. Entries that ended otherwise stay in
  // the divisor.
  return `Objectif avant stop, ${entryShare(count.target / entered)} sur ${entered} entrées historiques comparables.`;
}

/**
 * A missing risk per contract becomes NaN, so it can't pass for a risk of zero.
 */
function quantitySentence({ sizing: { quantity, label, perContract = Number.NaN } }: IdeaAnalysis): string {
  // Written as a negation so that NaN is refused along with zero and negative quantities.
  if (!(quantity > 0)) return 'Quantité suggérée indisponible pour le compte sélectionné.';
  const s = plural(quantity);
  // Two contracts at a risk of 150 each are read with a total risk of 300.
  return `${quantity} contrat${s} suggéré${s} sur ${label}. Risque estimé, ${usd(quantity * perContract)}.`;
}

/** All that the dialog found of an idea, to be read aloud. */
export function ideaSpeech(analysis: IdeaAnalysis): string {
  const { idea, pending, qualification, sizing, medianText, verdict } = analysis;
  // The probability summary needs both a finished calculation and a qualification with enough
  // cases. In the median text the sign "(<" is put into words for the voice.
  return joinParts(' ', [
    `Trade Ideas. ${sideWord(idea.side)} ${idea.symbol}. Durée visée ${formatElapsed(idea.durationMs)}.`,
    `Entrée ${number(idea.entry)}. Objectif ${number(idea.target)}. Stop ${number(idea.stop)}.`,
    ...biasSentences(analysis),
    oddsSentence(analysis),
    !pending && qualification.enough && probabilitySummary(qualification),
    tradeIdeaSizingText(sizing, idea.durationMs),
    medianText && `Durée médiane après l’entrée, ${medianText.replace('(<', '(moins de')}.`,
    quantitySentence(analysis),
    verdict.title === 'Prudence' && 'Le modèle recommande la prudence.',
  ]);
}

function candleArgument({ snapshot, profile: { resolution: frame } }: IdeaAnalysis): IdeaSignal[] {
  const source = snapshot.sourceFor(frame);
  // The bar still forming is preferred; without one, the last closed bar serves. Both may be
  // missing, which leaves the candle undefined.
  const candle = source?.current ?? source?.closed.at(-1);
  const title = barVolatilityLabel(candle);
  const unit = frameLabel(frame);
  const text = `${unit}. ${barVolatilityLabel(candle, true)}`;
  // An empty title gives an empty list, which adds no step when it is spread into the others.
  return title ? [{ text, visual: { title, unit, frame, source, candle } }] : [];
}

/** The arguments of an idea on the chart: its levels, its size, its candle, and what the journal says. */
export function ideaSteps(analysis: IdeaAnalysis): ArgumentStep[] {
  const { idea, snapshot, sizing, signals, levels } = analysis;
  const { quantity, assessment, row } = sizing;
  const focus = tradeFocus(idea, 'Entrée, TP et SL', `${sideWord(idea.side)} ${idea.symbol}`, snapshot.time);
  const text = tradeIdeaSizingText(sizing, idea.durationMs);
  const title = joinParts(' · ', [
    `Qualité ${assessment.grade}`,
    counted(quantity, 'contrat'),
    row?.conditional && 'conditionnel',
  ]);
  // The first step has no text because the audio button reads the whole speech over index 0. The
  // second keeps the focus of the levels under its own title. The candle goes ahead of signals and
  // levels, so a later argument of the same unit and title is merged into its place.
  return [
    { focus },
    { text, focus: { ...focus, title, summary: [text] } },
    ...ideaArgumentSteps([...candleArgument(analysis), ...signals, ...levels]),
  ];
}
