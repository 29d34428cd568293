/*
 * Puts into French words what a spoken part weighs in the bias, for display beside it. The wording
 * draws on the priority that the ranking attached to the part and falls back to the raw argument
 * when there is none; a part with neither is marked as context. The result goes into the part's
 * presentation and, where its picture is an object, also into a copy of that picture. Neither the
 * part nor its picture is changed in place.
 */
import { whole } from '../../shell/formats';
import { journalPercent, journalPercentNumber } from '../formats';
import type { JournalRow } from '../types';
import type { ArgumentPresentation, HistoricalSuccess, RankingContext, VoicePart } from './types';

const factorLabels = new Map([
  ['structure', 'Structure'],
  ['regression', 'Régression'],
  ['sma', 'SMA'],
  ['ema', 'EMA'],
  ['trendLines', 'Lignes de tendance'],
  ['bos', 'BOS'],
  ['choch', 'CHoCH'],
  ['sweep', 'Balayage de liquidité'],
  ['orderBlock', 'Order Block'],
  ['retest', 'Break & Retest'],
  ['pattern', 'Figure chartiste'],
  ['fvg', 'FVG'],
  ['ifvg', 'IFVG'],
  ['rsi', 'RSI'],
  ['bollinger', 'Bollinger'],
  ['candle', 'Séquence de bougies'],
  ['candlestick', 'Chandeliers'],
  ['fibonacci', 'Fibonacci'],
  ['vwap', 'VWAP de séance'],
]);

const context: ArgumentPresentation = {
  kind: 'context',
  label: 'Contexte · hors pondération directionnelle',
  description: 'Cette étape de contexte ne porte pas de pondération directionnelle.',
};

export interface PresentationOptions {
  /** The trader's weight of each technical factor, in per cent. */
  technical?: RankingContext['technical'];
  /** The main unit. */
  metrics?: Pick<JournalRow, 'key'>;
  /** The side that the arguments are held against. */
  side?: number;
  /**
   * Governs just the line in the picture's summary; the success text stands in the presentation
   * either way.
   */
  showHistoricalSuccess?: boolean;
}

function successText({ frequency, n, lower, upper }: HistoricalSuccess): string {
  const interval = `${journalPercent(lower)} à ${journalPercent(upper)}`;
  return `TP avant SL observé : ${journalPercent(frequency)} sur ${whole(n)} cas ; intervalle Wilson 95 % ${interval}. Fréquence historique, non calibrée pour le prochain trade.`;
}

/**
 * The sign of side times contribution decides: side -1 with 1.2 points gives -1.2, an opposition.
 * Without a side, or with side 0, there is nothing to compare, so no relation is told; a
 * contribution of exactly 0 is neutral.
 */
function relationTo(side: number | undefined, contribution: number | undefined): string | undefined {
  if (!side || contribution === undefined) return undefined;
  const support = side * contribution;
  if (!support) return 'contribution neutre';
  return support > 0 ? 'appui au sens étudié' : 'opposition au sens étudié';
}

function presentationOf(
  { argument, argumentPriority, visual }: VoicePart,
  { technical = {}, metrics, side }: PresentationOptions,
): ArgumentPresentation {
  if (!argument && !argumentPriority) return context;
  const { frameShare, contribution, signedContribution, historicalSuccess } = argumentPriority ?? {};
  // The priority's factors win over the argument's own. The set drops repeats, so a factor named
  // twice shows its weight once.
  const factors = argumentPriority?.factors ?? [...new Set(argument?.factors)];
  const cueFrame = typeof visual === 'object' ? visual.frame : undefined;
  const frame = argumentPriority?.frame ?? argument?.frame ?? cueFrame ?? metrics?.key;

  const unit = frame ? ` ${frame}` : '';
  const weights = factors.map(factor => {
    // Weights come in per cent and the formatter takes a fraction, so 9 is passed as 0.09. A
    // weight of 0 is still shown; just a missing one reads as unavailable.
    const weight = technical[factor];
    const text = weight === undefined ? 'indisponible' : journalPercent(weight / 100);
    return `${factorLabels.get(factor) ?? factor} ${text}`;
  });
  const weightText = `Pondération technique : ${weights.join(' + ') || 'non disponible'}`;
  const shareText = frameShare === undefined ? 'non disponible' : journalPercent(frameShare);
  // The contribution is already in points (1.2 stays 1.2), whereas the unit's share is a fraction
  // (0.4 reads as 40 %), hence the two formatters.
  const points = contribution === undefined ? undefined : journalPercentNumber(contribution);
  const relation = relationTo(side, signedContribution);
  const label = `${weightText} · Unité${unit} : ${shareText} · Contribution : ${points ? `${points} pts` : 'non disponible'}`;
  const effect = `Contribution au biais : ${points ? `${points} points` : 'non disponible'}${relation ? `, ${relation}` : ''}.`;
  return {
    kind: 'argument',
    label: relation ? `${label} · ${relation}` : label,
    description: `${weightText}. Poids de l’unité${unit} : ${shareText}. ${effect}`,
    success: historicalSuccess && successText(historicalSuccess),
  };
}

/**
 * Adds to a part what it weighs in the bias: as its presentation and, where it has a picture, above the picture's
 * summary. Its text stays as it is spoken. Always present the original part, never one that was presented before.
 */
export function presentJournalArgument(part: VoicePart, options: PresentationOptions = {}): VoicePart {
  const presentation = presentationOf(part, options);
  const { visual, text } = part;
  if (typeof visual !== 'object') return { ...part, presentation };
  const { label, success } = presentation;
  // A picture without a summary takes the spoken text as its own, unless that is blank, so that
  // the added label does not stand alone. A part presented before would already carry its label
  // here and get it twice.
  const own = visual.summary ?? (text?.trim() ? [text] : []);
  const summary = [label, ...own, ...(success && options.showHistoricalSuccess ? [success] : [])];
  return { ...part, presentation, visual: { ...visual, weightLabel: label, summary } };
}
