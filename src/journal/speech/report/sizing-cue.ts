/*
 * Words the grade of a setup and the contracts that accounts may take, and packs them with a
 * picture, a signature and past results. spokenSizing decides whether a pass has anything to say
 * and hands its trade to positionSizingCueForVoice. That function gets the grade first, because
 * the subject, title and argument depend on it, then joins the sentences on statistics, reasons
 * and accounts. Levels that don't fit the side remove the grade but leave the sizing text.
 */
import { whole } from '../../../shell/formats';
import { plural } from '../../../shell/french';
import { visualCue } from '../../analysis/visual-cues';
import { spokenDuration } from '../../arguments/spoken-forms';
import type { TradeSuccess } from '../../arguments/types';
import { audioNumber, journalPercentNumber } from '../../formats';
import { journalSetupGrades, shownSetupGrade, ungraded } from '../../grades/scale';
import type { PositionSizing } from '../../grades/types';
import type { JournalPass } from '../../pass/record';
import type { SizingRow } from '../../sizing/types';
import type { TradeIdea } from '../../trade/types';
import type { JournalRow, SetupGradeCue, VisualCue } from '../../types';
import { frameName } from '../../units';
import { joinSentences, sideWord } from './subject';

/** A sizing report with the trade that it sizes. */
export interface SizedTrade {
  /**
   * Source of the grade, the statistics, the reasons and the account rows; the idea below adds the
   * levels and the duration.
   */
  report: PositionSizing;
  idea?: TradeIdea;
  /** Key of the setup's unit. */
  frame?: string;
  symbol?: string;
  /**
   * Time given to the grade's cue; without it the bar's time is used, then 0.
   */
  asOf?: number;
}

/** The simulated account of a size, in US dollars. */
export interface SimulatedSize {
  equity?: number;
  cushion?: number;
  quantity: number;
}

/** The grade of a setup and the size that it may have, as they are said and shown. */
export interface SizingCue {
  signature: string;
  /** The grade in a sentence, and everything that the size rests on. */
  qualificationText: string;
  /**
   * Empty when there is no duration, statistic, reason or account row to tell.
   */
  detailsText: string;
  text: string;
  visual: VisualCue;
  /** Past trades like the setup; absent without a grade. */
  argument?: { factors: readonly string[]; frame?: string; success?: TradeSuccess };
  /** No account could be sized. */
  simulation?: SimulatedSize;
}

/** Fewest past trades from which their frequency speaks for a setup. */
const fewestTrades = 30;
/**
 * Caps three lists separately: the leading reasons, the warnings, and the constraints of one
 * account.
 */
const mostReasons = 3;
const warnings = ['budget réduit', 'Contre-tendance', 'Régime incertain', 'Réintégration'];
/**
 * Picks the constraints worth saying for an account. Without the g flag, test() keeps no position
 * between strings; with it, lastIndex would carry over and could skip a match.
 */
const limits = /[Mm]arge|[Rr]isque|Plafond|Budget|Solde/;

/**
 * NaN fails the first comparison, so it is refused along with zero, negative and infinite prices.
 */
const isPrice = (price: number) => price > 0 && price < Infinity;

/**
 * Multiplying by the side lets one test serve both directions. A long from 20000 with stop 19980
 * and target 20030 gives 20 and 30, both positive. A short needs the stop above the entry and the
 * target below it, and a side of 0 fails.
 */
function isSound({ side, entry, stop, target }: TradeIdea): boolean {
  return [entry, stop, target].every(isPrice) && (entry - stop) * side > 0 && (target - entry) * side > 0;
}

/** The grade of a trade idea as the chart's badge shows it; nothing without sound levels. */
export function setupGradeForVoice(
  { report, idea, frame: setupFrame, symbol, asOf }: SizedTrade,
  row: Pick<JournalRow, 'key' | 'bar'> | undefined,
): SetupGradeCue | undefined {
  if (!idea || !isSound(idea)) return undefined;
  const { side, entry, stop, target, durationMs } = idea;
  // The setup's own unit goes before the row's, so the grade keeps its frame when the row
  // describes another one.
  const frame = setupFrame ?? row?.key;
  const label = frame === undefined ? undefined : frameName(frame);
  const name = `${side > 0 ? 'LONG' : 'SHORT'} — Setup ${shownSetupGrade(report.grade)}`;
  // The setupId is built from the symbol, frame, side, levels and duration, so moving the stop
  // makes another setup. It later serves as the comparison key of past results. A grade outside
  // the known list is shown as ungraded instead of being passed on.
  return {
    grade: journalSetupGrades.includes(report.grade) ? report.grade : ungraded,
    side,
    entry,
    frame,
    label,
    time: asOf ?? row?.bar?.time ?? 0,
    setupId: JSON.stringify([symbol, frame, side, entry, stop, target, durationMs]),
    accessibleLabel: [name, label, 'classement selon les règles, pas une probabilité']
      .filter(Boolean)
      .join(' · '),
  };
}

const dollars = (amount: number | undefined) => `${audioNumber(amount)} dollars US`;

/** What past trades and past losses say. */
function statisticsSentences({ continuation, probability, varRisk }: PositionSizing): string[] {
  // The three blocks below test their own data, so one missing statistic doesn't silence the
  // others.
  const sentences: string[] = [];
  if (continuation.available && Number.isFinite(continuation.frequency)) {
    const { direction = 0, frequency = 0, n, definition, aligned } = continuation;
    const side = direction > 0 ? 'haussière' : 'baissière';
    sentences.push(
      `Continuation ${side} observée, ${journalPercentNumber(100 * frequency)} pour cent sur ${whole(n)} cas.`,
    );
    if (definition) sentences.push(definition);
    if (!aligned)
      sentences.push(
        'Cette statistique porte sur le sens opposé au setup ; elle ne mesure pas sa probabilité de suivi.',
      );
  }
  if (Number.isFinite(probability.frequency)) {
    // The frequency is a fraction: 0.6 becomes 60 before it is formatted.
    const share = journalPercentNumber(100 * probability.frequency!);
    sentences.push(
      `TP avant SL observé, ${share} pour cent sur ${whole(probability.n)} cas. Cette mesure est distincte de la continuation.`,
    );
  }
  if (varRisk.available) {
    const { confidence = 0, horizonMs = 0, n, lossPerContract, fullArchive, coverage } = varRisk;
    sentences.push(
      `VaR historique ${Math.round(100 * confidence)} pour cent sur ${spokenDuration(horizonMs)}, ${n} fenêtres sans chevauchement.`,
      `Seuil de perte de prix ${dollars(lossPerContract)} par contrat avant frais. Ce seuil peut être dépassé; il ne représente pas la perte maximale.`,
    );
    if (fullArchive && coverage) {
      // Ten characters keep the day of an ISO date: "2024-01-31T00:00:00Z" gives "2024-01-31".
      const [from, to] = [coverage.start, coverage.end].map(date => date.slice(0, 10));
      sentences.push(
        `Source : archive NQ une minute du ${from} au ${to}, rendements ramenés au prix actuel.`,
      );
    }
  }
  return sentences;
}

/** The size that an account may take, with what it has and what holds it back. */
function accountSentences(row: SizingRow): string[] {
  const { label, simulated, conditional, quantity, equity, propFirm, availableMargin, cushion } = row;
  const { budget, varRiskPerContract, effectiveRiskPerContract, riskAmount, constraints } = row;
  // Simulation is tested first, so a row that is both simulated and conditional is announced as a
  // simulation.
  const kind = simulated ? 'Simulation de risque' : conditional ? 'Taille conditionnelle' : 'Taille proposée';
  const sentences = [`${label}. ${kind}, ${quantity} contrat${plural(quantity)}.`];
  if (Number.isFinite(equity)) sentences.push(`Valeur du compte ${dollars(equity)}.`);
  // For a prop firm account the margin amount isn't said, even when the row has one.
  if (propFirm)
    sentences.push('Compte prop firm : la marge initiale n’est pas requise pour ce dimensionnement.');
  else if (Number.isFinite(availableMargin))
    sentences.push(
      `Marge disponible ${row.manualMarginUsed ? 'saisie' : 'reçue'} ${dollars(availableMargin)}.`,
    );
  if (Number.isFinite(cushion)) {
    const origin = row.manualDrawdownUsed ? 'saisi, à confirmer' : 'retenu';
    sentences.push(`Drawdown disponible ${origin} ${dollars(cushion)}.`);
  }
  if (Number.isFinite(budget)) sentences.push(`Budget de risque ajusté à la qualité ${dollars(budget)}.`);
  if (Number.isFinite(varRiskPerContract))
    sentences.push(
      `Réserve retenue par contrat, ${dollars(effectiveRiskPerContract)} : maximum du risque au stop et de la VaR, coûts inclus une fois.`,
    );
  if (Number.isFinite(riskAmount))
    sentences.push(`Risque supplémentaire estimé ${dollars(riskAmount)}, frais et slippage inclus.`);
  // The filter runs before the cut, so constraints on other subjects don't use up the three
  // places.
  return [...sentences, ...constraints.filter(text => limits.test(text)).slice(0, mostReasons)];
}

/** The trades like the setup that came to their end, where there are enough of them. */
function pastSuccess({ report, idea }: SizedTrade, setupId: string, symbol?: string) {
  const { n, frequency } = report.probability;
  // The idea is certain here because the caller asks for past results only once a grade exists,
  // and there is no grade without an idea.
  const { side, durationMs } = idea!;
  // A missing frequency fails both comparisons. With 30 trades and a frequency of 0.6 the result
  // below is 18 wins of 30; with 29 trades nothing is returned.
  const isKnown = Number.isInteger(n) && n >= fewestTrades && frequency! >= 0 && frequency! <= 1;
  // The duration becomes the horizon of the comparison, so zero, NaN or infinity rules the result
  // out.
  if (!isKnown || !(durationMs > 0 && durationMs < Infinity)) return undefined;
  const success: TradeSuccess = {
    wins: Math.round(frequency! * n),
    total: n,
    outcome: 'tp-before-sl',
    side,
    horizonMs: durationMs,
    symbol,
    comparisonKey: setupId,
  };
  return success;
}

/** Tells the grade of a setup and the size that each account may take. */
export function positionSizingCueForVoice(trade: SizedTrade, row: JournalRow | undefined): SizingCue {
  const { report, idea, symbol } = trade;
  const { grade, riskMultiplier, reasons, rows, continuation, probability } = report;
  const setupGrade = setupGradeForVoice(trade, row);
  // Without sound levels there is no side to name, so the sentence speaks of quality alone, and a
  // grade outside the list is said as not evaluated.
  const subject = setupGrade
    ? `Setup ${sideWord(setupGrade.side)}, note ${shownSetupGrade(grade)}`
    : `Qualité du setup ${journalSetupGrades.includes(grade) ? shownSetupGrade(grade) : 'non évaluée'}`;
  const qualificationText = `${subject}. La note est une appréciation du modèle, pas une probabilité de gain.`;
  const duration = idea && spokenDuration(idea.durationMs);
  // The order is the order of speech: duration, statistics, reasons, warnings, then accounts.
  // joinSentences drops the empty entries.
  const detailsText = joinSentences([
    duration && `Durée du trade étudiée : ${duration}.`,
    ...statisticsSentences(report),
    ...reasons.slice(0, mostReasons),
    ...reasons.filter(reason => warnings.some(warning => reason.includes(warning))).slice(0, mostReasons),
    ...rows.flatMap(accountSentences),
  ]);
  const text = joinSentences([qualificationText, detailsText]);
  // Without a trade nothing was sized: that is no size of 0.
  const [simulated] = report.simulationFallback && idea ? report.scenarios : [];
  const title = setupGrade
    ? `${setupGrade.side > 0 ? 'LONG' : 'SHORT'} — Setup ${shownSetupGrade(grade)}`
    : `Taille de position · qualité ${shownSetupGrade(grade)}`;
  // The signature is made of chosen values, not of the sentences. A new grade, quantity or
  // constraint changes it, while a new account value or stop alone does not. Anything else that
  // must count as a change has to be added to this list.
  return {
    signature: JSON.stringify([
      ...[grade, riskMultiplier, setupGrade?.side, setupGrade?.frame, idea?.durationMs],
      ...[continuation.frequency, probability.frequency],
      rows.map(({ label, quantity, conditional, constraints }) => [
        ...[label, quantity, conditional, constraints],
      ]),
    ]),
    qualificationText,
    detailsText,
    text,
    visual: visualCue(row, title, {
      summary: setupGrade ? [text, setupGrade.accessibleLabel] : [text],
      setupGrade,
    }),
    argument: setupGrade && {
      factors: [],
      frame: setupGrade.frame,
      success: pastSuccess(trade, setupGrade.setupId, symbol),
    },
    simulation: simulated && {
      equity: simulated.equity,
      cushion: simulated.cushion,
      quantity: simulated.quantity,
    },
  };
}

/** The grade and the size of the journal's trade; nothing without live prices or where the account forbids its side. */
export function spokenSizing({ market, bias, trade, grades }: JournalPass): SizingCue | undefined {
  const { report, card } = grades ?? {};
  // Only an explicit false from the technical risk stops the cue; a pass without a card, or a card
  // without that field, goes on.
  if (!market.live || !trade || !report || card?.technicalRisk?.allowed === false) return undefined;
  const { idea, sizing } = trade;
  // The main bias row carries the picture, and lends its key and bar time where the sizing has no
  // frame or time.
  return positionSizingCueForVoice(
    { report, idea, frame: sizing.setupFrame, symbol: sizing.contract?.name, asOf: sizing.asOf },
    bias.main,
  );
}
