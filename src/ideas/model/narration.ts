/*
 * Puts into French sentences how an idea is entered and what its stop and target rest on. The
 * entry text depends on the order type and the policy's own reason. The level text starts from the
 * adaptive levels, adds their volatility, and gives touch frequencies for the chosen pair once
 * enough windows back them.
 */
import type { ReadyLevels, TradeIdea, TradeLevel } from '../../journal/trade/types';
import { decimal } from '../../shell/formats';
import { joinParts } from './formats';

/** Where the stop and the target of an idea come from. */
export interface AdaptiveOrigin {
  adaptive?: ReadyLevels;
  /** Which of its three pairs, from 1. */
  adaptivePair?: number;
}

const figure = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });
/**
 * The limit is inclusive: 30 windows are enough for a percentage, 29 are not.
 */
const fewestWindows = 30;

/** How an idea is entered and why, in French; empty for an entry that no policy chose. */
export function entryOrderNarration({
  entry,
  orderType,
  entryPolicy,
}: Pick<TradeIdea, 'entry' | 'orderType' | 'entryPolicy'>): string {
  if (!entryPolicy) return '';
  const opening =
    orderType === 'market'
      ? 'Ordre au marché proposé après confirmation immédiate ; prix d’entrée indicatif'
      : 'Ordre limite proposé après repli ou rebond ; prix d’entrée';
  return joinParts(' ', [`${opening} ${figure(entry)}.`, entryPolicy.reason]);
}

function touchSentence(name: string, level: TradeLevel | undefined): string {
  // The touch sample has its own count, so one level can show a percentage while the other says it
  // has none. A frequency of 0.425 is shown as 42.5 percent, with two decimals.
  const touch = level?.probTouch;
  return touch && touch.n >= fewestWindows
    ? `Toucher ce ${name} : ${figure(touch.frequency * 100)} % sur ${touch.n} fenêtres.`
    : `Fréquence de toucher ce ${name} indisponible.`;
}

function volatilitySentences({ volatility, levels }: ReadyLevels, pair: number): string[] {
  if (!volatility.available || volatility.n < fewestWindows) {
    // The final period goes because the sentence below adds its own; an empty or absent reason
    // falls back to the general one.
    const reason = volatility.reason?.replace(/\.$/, '') || 'échantillon comparable insuffisant';
    return [
      `Volatilité historique à l’horizon indisponible : ${reason}. Aucun pourcentage de toucher n’est inventé.`,
    ];
  }
  // A level must match both the kind and the pair number. Without a match, `touchSentence` gets
  // undefined and reports the frequency as unavailable.
  const level = (wanted: string) => levels.find(({ kind, index }) => kind === wanted && index === pair);
  return [
    `Volatilité à l’horizon : ${volatility.n} fenêtres historiques complètes.`,
    touchSentence('TP', level('target')),
    touchSentence('SL', level('stop')),
    'Toucher le TP ou le SL ne mesure pas le TP avant SL ; ces fréquences descriptives ne sont pas calibrées pour le prochain trade.',
  ];
}

/** What the stop and the target of an idea rest on, in French. */
export function adaptiveLevelNarration({ adaptive, adaptivePair = 1 }: AdaptiveOrigin): string {
  if (!adaptive) return 'Base adaptative indisponible ; aucune fréquence de volatilité n’est fournie.';
  const atr = Number.isFinite(adaptive.atr) ? `${figure(adaptive.atr)} points` : 'indisponible';
  return joinParts(' ', [
    `Protections : ATR 14 ${atr}, mèches des trois dernières clôtures et buffer.`,
    adaptive.basis.description,
    ...volatilitySentences(adaptive, adaptivePair),
  ]);
}
