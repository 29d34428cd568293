/*
 * Turns a trade offer into the French steps that are shown and spoken, and into the chart that
 * goes with a step. stepsFor picks by the offer's action: a news watch or a close gives a single
 * step, other offers give six numbered ones. stepFocus then takes that list and an index, and
 * gathers the price lines told up to there. The step functions only build text and lines from the
 * offer and the context; they keep no state.
 */
import { audioNumber as figure } from '../../../journal/formats';
import type { CueLine, VisualCue } from '../../../journal/types';
import { minute } from '../../../market-time/time/clock';
import type { OutcomeSample } from '../../../recognition/archive/types';
import { whole } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { joinParts } from '../../model/formats';
import { adaptiveLevelNarration, entryOrderNarration } from '../../model/narration';
import { offerMark } from '../offers';
import type { NewsShift } from '../rules/news-shift';
import type { BiasTradeOffer, CloseOffer, EntryOffer, NewsOffer } from '../types';
import { percent, sideLabel } from './words';

/** One thing to tell of an offer, with the lines that it adds to the chart. */
export interface Step {
  title: string;
  text: string;
  lines?: readonly CueLine[];
}

/** What the steps tell beside the offer itself. */
export interface StepContext {
  feedLabel: string;
  news?: NewsShift;
  historicalCriteria(sample: OutcomeSample): string;
}

/**
 * With fewer resolved exits than this, targetStep says that the median can't be estimated: 24
 * exits give no duration, 25 do.
 */
const fewestExits = 25;

function newsStep({ news: { text, reference } }: NewsOffer): Step {
  const line = { label: 'Dernière clôture avant la nouvelle', color: '#ffc66e' };
  const lines = reference === undefined ? [] : [{ ...line, price: reference }];
  return { title: 'Nouveau biais potentiel après publication', text, lines };
}

/**
 * The side is that of the new bias, opposite to the position held, so a positive side buys back a
 * short.
 */
function closeStep({ idea, quantity, exitMessage }: CloseOffer): Step {
  const order = idea.side > 0 ? 'BUY : fermeture Short' : 'SELL : fermeture Long';
  return {
    title: 'Changement de biais : fermeture proposée',
    text: `${order} · prix indicatif ${figure(idea.entry)} · ${counted(quantity, 'contrat')}. Le biais du Journal s’oppose à la position. ${exitMessage} Prix proposé, pas un prix exécuté.`,
  };
}

/**
 * An empty plan label also falls back to the wording of the side, as || is used rather than ??.
 * The sentence on the absence of a signal appears only when there is no news text.
 */
function biasStep({ simulated, plan, idea, minutes }: EntryOffer, { feedLabel, news }: StepContext): Step {
  return {
    title: '1 · Biais du marché',
    text: joinParts(' ', [
      simulated && 'Simulation sans compte réel.',
      `${plan.label || sideLabel(idea.side)} · horizon ${counted(minutes, 'minute')} · ${feedLabel}.`,
      news?.text ?? 'Aucun signal de retournement majeur identifié dans les nouvelles reçues.',
    ]),
  };
}

/**
 * A simulated entry says so in place of the action, even for a reinforcement, and its closing note
 * depends on whether the account scope is a prop firm's.
 */
function entryStep({ simulated, action, idea, quantity, sizing }: EntryOffer): Step {
  const realLabel = action === 'reinforce' ? 'Renfort pyramidal proposé' : 'Entrée proposée';
  const simulatedNote = sizing.scope.propFirm
    ? 'Aucun ordre autorisé ; marge initiale non requise en prop firm, limites de perte à vérifier.'
    : 'Aucun ordre autorisé ; la marge par contrat reste à vérifier.';
  return {
    title: '2 · Triangle et prix d’entrée',
    text: joinParts(' ', [
      `${simulated ? 'Entrée simulée' : realLabel} ${sideLabel(idea.side)} · ${quantity} contrat(s).`,
      entryOrderNarration(idea),
      simulated ? simulatedNote : 'Prix proposé, pas une exécution.',
    ]),
    lines: [{ label: 'Entrée proposée', price: idea.entry, color: '#9be4ff' }],
  };
}

function stopStep({ idea, quantity, sizing }: EntryOffer): Step {
  const { perContract, combinedRisk, riskPercent, accountRiskLimit, scope } = sizing;
  const drawdown = joinParts(' · ', [
    `Drawdown disponible retenu ${figure(scope.cushion)} dollars US`,
    scope.manualDrawdownUsed && 'plafond manuel',
    scope.drawdownConditional &&
      'non vérifié auprès du compte, analyse conditionnelle sans préparation d’ordre',
  ]);
  return {
    title: '3 · Quantité et stop loss',
    text: joinParts(' ', [
      `SL ${figure(idea.stop)} · risque du nouvel ordre ${figure(perContract * quantity)} dollars US, frais et slippage inclus. Risque combiné ${figure(combinedRisk)} dollars US. Plafond choisi ${figure(riskPercent)} % du capital par trade et par compte : ${figure(accountRiskLimit)} dollars US ; maximum réglable 20 %.`,
      scope.cushion !== undefined && `${drawdown}.`,
    ]),
    lines: [{ label: 'SL proposé', price: idea.stop, color: '#ff718a' }],
  };
}

/**
 * The ratio needs no absolute values: for a long at 100 with stop 90 and target 120 it is 20 / 10
 * = 2, and for a short at 100 with stop 110 and target 80 it is -20 / -10 = 2.
 */
function targetStep({ idea, minutes, sample }: EntryOffer): Step {
  const { entry, stop, target } = idea;
  const { count = 0, median = Number.NaN } = sample.validation?.duration ?? {};
  const duration =
    count >= fewestExits
      ? `durée médiane des sorties résolues ${figure(median / minute)} minutes`
      : 'médiane des sorties non estimable';
  return {
    title: '4 · Take profit et Reward/Risk',
    text: `TP ${figure(target)} · Reward/Risk ${figure((target - entry) / (entry - stop))} · durée maximale étudiée ${counted(minutes, 'minute')}; ${duration}. ${adaptiveLevelNarration(idea)}`,
    lines: [{ label: 'TP proposé', price: target, color: '#79e4ba' }],
  };
}

/**
 * Two sources meet here: the rates come from the offer's own validation, the number of entries
 * from the sample's. A missing interval reaches percent as undefined, which its default turns into
 * NaN.
 */
function controlStep({ sample, validation, gridSize }: EntryOffer, context: StepContext): Step {
  const { frequency, interval, breakEven } = validation;
  return {
    title: '5 · Contrôle historique',
    text: `Calibrage avant 2024 : ${whole(sample.training?.entered)} cas. Contrôle depuis 2024 : TP avant SL ${percent(frequency)} sur ${sample.validation?.entered} entrées; borne basse 95 % ${percent(interval?.low)}; équilibre après frais ${percent(breakEven)}. ${context.historicalCriteria(sample)}. Les niveaux adaptatifs utilisent la volatilité déjà connue, qui peut inclure des clôtures depuis 2024. Le choix entre ${gridSize} couples se fait sur le calibrage ; aucun autre couple n’est choisi après consultation du contrôle. Ce contrôle n’est donc pas une validation hors échantillon intégrale des niveaux adaptatifs ni un backtest intégral des règles du Journal.`,
  };
}

/**
 * A first entry returns early because it has no held position to draw. The lines further down
 * assert that a reinforcement has a quantity, an average and a stop.
 */
function followStep({ action, rsi, position, idea, quantity }: EntryOffer): Step {
  const title = '6 · Pyramide et suivi';
  const ending = `RSI ${figure(rsi)}. Les cas ambigus et non résolus restent dans le dénominateur et sont pénalisés comme un SL pour le score conservateur.`;
  if (action === 'entry')
    return {
      title,
      text: `Pas de pyramide à cette étape : première entrée. Un renfort demandera une nouvelle qualification et une position déjà gagnante protégée. ${ending}`,
    };
  const held = Math.abs(position.quantity!);
  return {
    title,
    text: `Renfort d’un contrat au maximum : position gagnante, SL actuel vérifié, RSI neutre et budget combiné respecté. Les cas historiques du nouvel ordre exigent aussi une progression de 0,5 ATR sur les 5 clôtures précédentes; ils ne mesurent pas la rentabilité de toute la pyramide. Vérifier les protections de l’ensemble avant validation. ${ending}`,
    lines: [
      { label: `Position actuelle ${held} ct · moyenne`, price: position.average!, color: '#82c4ff' },
      { label: 'SL actuel vérifié', price: position.stop!, color: '#ff9f78' },
      { label: `Renfort proposé +${quantity} ct`, price: idea.entry, color: '#d6a6ff' },
    ],
  };
}

/** What is shown and spoken of an offer, in its order. */
export function stepsFor(offer: BiasTradeOffer, context: StepContext): Step[] {
  // Returning early also narrows the type of the offer, so the six functions below receive an
  // entry offer. Their order matches the numbers in the titles, and stepFocus relies on it through
  // its index.
  if (offer.action === 'news-watch') return [newsStep(offer)];
  if (offer.action === 'close') return [closeStep(offer)];
  return [biasStep, entryStep, stopStep, targetStep, controlStep, followStep].map(step =>
    step(offer, context),
  );
}

/** The chart at a step: the lines told so far, and the triangle of an offer that still holds. */
export function stepFocus(
  offer: BiasTradeOffer,
  steps: readonly Step[],
  index: number,
  isCurrent: boolean,
): VisualCue {
  const { title, text } = steps[index];
  // Lines pile up from step to step. For an entry at index 2, the bias step adds nothing, then
  // come the entry line and the stop line; the target waits for index 3.
  const lines = steps.slice(0, index + 1).flatMap(step => step.lines ?? []);
  const cue = { title, summary: [text], fitLevels: true, lines, protectionLevels: [] };
  if (offer.action === 'news-watch') return { ...cue, unit: 'Actualités' };
  // A close has its whole message at index 0, so its mark shows at once, while an entry holds its
  // mark back until the bias step is passed. An offer that is no longer current has no mark.
  const isDecided = isCurrent && (index > 0 || offer.action === 'close');
  return { ...cue, unit: `${offer.minutes} min`, proposal: isDecided ? offerMark(offer) : undefined };
}
