/*
 * Words the journal's trade call in French and pairs it with the picture for the chart. The entry
 * function first prepares the sentence on the simulated size, then takes one of three ways: a
 * decision becomes a proposal, an open position with management advice is told as it stands, and
 * otherwise the call is to wait. Each way returns a text put together by joinSentences, where
 * optional sentences may be missing, and a visual that carries the levels to draw. Nothing is kept
 * from one pass to the next.
 */
import { number } from '../../../shell/formats';
import { plural } from '../../../shell/french';
import { visualCue } from '../../analysis/visual-cues';
import { spokenDuration } from '../../arguments/spoken-forms';
import type { VoicePart } from '../../arguments/types';
import { audioNumber, ratioFormat, spokenPrice } from '../../formats';
import { shownSetupGrade } from '../../grades/scale';
import type { TradeCall } from '../../grades/types';
import type { JournalPass, PassMarket } from '../../pass/record';
import type { ProtectionLevel, VisualCue } from '../../types';
import type { SpokenPosition } from './position-cue';
import { type SimulatedSize, spokenSizing } from './sizing-cue';
import { joinSentences, reportRow, sideWord, spokenQuantity } from './subject';

/** The journal's call, or why there is none, with its picture. */
export interface TradeCallPart extends VoicePart {
  text: string;
  visual: VisualCue;
}

/** The entry is to be taken at once, at the market's price. */
export const isImmediate = ({
  orderType,
  marketImmediate,
}: Pick<TradeCall, 'orderType' | 'marketImmediate'>) => orderType === 'market' && marketImmediate;

/**
 * Without a simulation the result is undefined, which callers use both to leave the sentence out
 * and to choose other wording.
 */
function simulationText(simulation: SimulatedSize | undefined): string | undefined {
  if (!simulation) return undefined;
  const { equity, cushion, quantity } = simulation;
  const contracts = `${quantity} contrat${plural(quantity)}`;
  return `Sur une prop firm simulée de ${audioNumber(equity)} dollars US et ${audioNumber(cushion)} dollars de drawdown, taille estimée de ${contracts}.`;
}

/**
 * Only the beginning of the tag decides, in capitals: a tag that doesn't start with SL is
 * announced as a target, so a third sort of level would need a case of its own here.
 */
const protectionText = ({ tag, price }: ProtectionLevel) =>
  `${tag.startsWith('SL') ? 'Stop SL' : 'Objectif TP'} indicatif ${spokenPrice(price)}.`;

/** The levels as the chart draws them. */
const guides = (levels: readonly ProtectionLevel[]): VisualCue =>
  levels.length ? { protectionLevels: levels, fitLevels: true } : {};

/**
 * Returns undefined when there is no management, so that the caller falls through to the waiting
 * call, which still gets the levels.
 */
function managedPosition({ text, levels, management }: SpokenPosition): TradeCallPart | undefined {
  if (!management) return undefined;
  // An empty list becomes undefined. As this field is written after the spread below, it replaces
  // the levels of the management's own picture in either case.
  const protectionLevels = levels.length ? levels : undefined;
  return {
    ...management,
    text: joinSentences([
      text,
      ...levels.map(protectionText),
      management.text,
      'Aucun nouveau trade à cette étape.',
    ]),
    visual: { ...management.visual, protectionLevels },
  };
}

/** The scenario on the side of the bias, as long as only its objective carries its grade. */
function indicativeScenario({ grades }: JournalPass): string | undefined {
  const card = grades?.card;
  // The scenario needs a card that is both available and marked as objective; otherwise the
  // waiting call goes without it.
  if (!card?.available || !card.objective) return undefined;
  const { side, grade, entry, target, stop } = card;
  // Names and prices are matched by position, so both lists must keep the same order.
  const [entryText, targetText, stopText] = [entry, target, stop].map(spokenPrice);
  return `Scénario indicatif ${sideWord(side)}, note technique provisoire ${shownSetupGrade(grade)}. Entrée de référence ${entryText}, TP ${targetText}, SL ${stopText}.`;
}

function waitingCall(
  pass: JournalPass,
  levels: readonly ProtectionLevel[],
  simulated: string | undefined,
): TradeCallPart {
  // Having levels is what counts as a held position here. It changes the message and the reason,
  // and keeps a new scenario from being told.
  const isHeld = levels.length > 0;
  const message = isHeld
    ? 'Aucun nouveau trade. Attendre. Position en cours.'
    : 'Aucun trade. Attendre un signal confirmé.';
  // Without levels the first message that is present wins: that of the grades, then that of the
  // trade, then the fixed sentence.
  const reason = isHeld
    ? 'Priorité à la gestion de la position ouverte et de ses protections avant d’ajouter une nouvelle exposition.'
    : (pass.grades?.message ??
      pass.trade?.message ??
      'La combinaison de confirmations nécessaire à une entrée n’est pas établie. Rester à l’écart permet d’attendre un scénario avec une entrée et un risque clairement définis.');
  const scenario = isHeld ? undefined : indicativeScenario(pass);
  // The summary keeps the reason even when a position is held, whereas the spoken text below drops
  // it then and tells the protection levels instead.
  const summary = [message, scenario, reason, simulated].filter(text => text !== undefined);
  return {
    text: joinSentences([message, ...levels.map(protectionText), scenario, !isHeld && reason, simulated]),
    visual: visualCue(reportRow(pass), 'Aucun nouveau trade · attendre', { summary, ...guides(levels) }),
  };
}

function sizeText(market: PassMarket, { sizing }: TradeCall, simulated: string | undefined): string {
  const { suggested = 0, label, conditional } = sizing ?? {};
  // Only a positive whole number is told as a suggested size: 2 passes, while 0, 1.5 or a missing
  // sizing, which defaults to 0, gives the simulated sentence or, without one, the notice that the
  // size is undetermined.
  if (!(Number.isInteger(suggested) && suggested > 0))
    return simulated ?? 'Nombre de contrats non déterminé : compte ou contraintes de taille à vérifier.';
  const account = label ? ` pour ${label}` : '';
  const condition = conditional ? ', quantité conditionnelle à la vérification du compte' : '';
  return `${spokenQuantity(market, suggested, String)}${account}${condition}.`;
}

function rewardRiskText({ levelAnalysis }: TradeCall): string | undefined {
  const { rewardRiskMet, actualRewardRisk, rewardRisk } = levelAnalysis.basis;
  // Only an explicit false is worth a sentence; an unknown result stays as silent as a ratio that
  // is met.
  if (rewardRiskMet !== false) return undefined;
  return `Ratio rendement risque ${ratioFormat(actualRewardRisk)} pour 1, objectif ${ratioFormat(rewardRisk)} pour 1.`;
}

function proposedCall(pass: JournalPass, decision: TradeCall, simulated: string | undefined): TradeCallPart {
  const { side, entry, target, stop, setupLabel, window, durationMs, levels, entryPolicy, sizing } = decision;
  const name = sideWord(side === 'buy' ? 1 : -1);
  const immediate = isImmediate(decision);
  // A market order whose marketImmediate isn't set is worded as a conditional limit entry too,
  // because isImmediate asks for both.
  const kind = immediate ? 'au marché, prix indicatif' : 'limite, entrée conditionnelle';
  // A simulated size gives the scenario its name only while no size is suggested for a real
  // account.
  const introduction = simulated && !sizing?.suggested ? 'Scénario simulé' : 'Proposition';
  // An empty window also falls back to the duration, which a nullish check would not do.
  const duration = window || spokenDuration(durationMs);
  // The distance has no sign, so it reads alike for both sides: with an entry of 100, a target of
  // 120 gives 20 points and a stop of 90 gives 10.
  const pointsTo = (price: number) => `${audioNumber(Math.abs(price - entry))} points`;
  // These are for the written caption of the picture; the spoken sentences format the same prices
  // with spokenPrice.
  const [entryPrice, targetPrice, stopPrice] = [entry, target, stop].map(number);
  return {
    text: joinSentences([
      `${introduction} ${name} ${kind} ${spokenPrice(entry)}.`,
      setupLabel && `${setupLabel}.`,
      duration && `Durée du trade, ${duration}.`,
      `Objectif TP ${spokenPrice(target)}, ${pointsTo(target)}.`,
      `Stop SL ${spokenPrice(stop)}, ${pointsTo(stop)}.`,
      sizeText(pass.market, decision, simulated),
      rewardRiskText(decision),
      pass.trade?.rangeReason,
      entryPolicy.reason,
    ]),
    visual: visualCue(
      reportRow(pass),
      `${name} ${immediate ? 'MARCHÉ' : 'LIMITE'} · ${entryPrice} · TP ${targetPrice} · SL ${stopPrice}`,
      { decision, protectionLevels: levels, fitLevels: true },
    ),
  };
}

/** Tells the journal's trade call; else how the open position stands, or why to wait. */
export function tradeCallForVoice(pass: JournalPass, position?: SpokenPosition): TradeCallPart {
  // Worked out before the choice because both the proposal and the waiting call may tell it.
  const simulated = simulationText(spokenSizing(pass)?.simulation);
  const decision = pass.grades?.decision;
  if (decision) return proposedCall(pass, decision, simulated);
  return (position && managedPosition(position)) ?? waitingCall(pass, position?.levels ?? [], simulated);
}
