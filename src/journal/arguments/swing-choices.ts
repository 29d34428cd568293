/*
 * Turns failed extremes and broken swing levels into chart choices with text, picture, speech and
 * a signature. For a break, the state is worded first and handed to both the text and the speech,
 * and the speech also becomes the summary of the picture. A false breakout replaces the break that
 * shares its breach, so both lists are merged per row before the choices of several rows are
 * ranked. Sides are signs: above zero for a high, below zero for a low.
 */
import { visualCue } from '../analysis/visual-cues';
import { ratioFormat, spokenPrice, swingBreakMove, swingPrice } from '../formats';
import { activeFailedExtremes, type FailedExtremeSignal } from '../readings/failed-extremes';
import { sameReentryBreach } from '../readings/range-reentries';
import type { SwingBreakReading } from '../readings/swing-breaks';
import type { ChartChoice, CueLine, JournalRow } from '../types';
import { realtimeTrend } from '../words';
import { rangeReentryChoice, type SwingChoice, spokenSwingMove, structureArgument } from './reentry-choices';

const earlierColor = '#b7cbe0';
const triggerColor = '#ffd776';
const riseColor = '#79e4ba';
const fallColor = '#ff9eab';

function failedExtremeChoice(row: JournalRow, signal: FailedExtremeSignal): ChartChoice {
  const { key, field, direction, price, previous, confirmation, invalidation, confirmed, time, bar } = signal;
  const isHigh = field === 'h';
  const landmark = isHigh ? 'plus haut' : 'plus bas';
  const label = `Échec de nouveau ${landmark}`;
  const reversal = `retournement ${realtimeTrend(direction)} potentiel`;
  const title = `${label} · ${reversal}`;
  // A falling signal is confirmed below one level and invalidated above the other; a rising one
  // swaps the two words. With direction -1 the speech says "sous" the confirmation and "au-dessus
  // de" the invalidation.
  const [beyond, back] = direction < 0 ? ['sous', 'au-dessus de'] : ['au-dessus de', 'sous'];
  const closing = confirmed
    ? 'Cassure structurelle confirmée à la clôture'
    : 'Confirmation à attendre à la clôture';
  const speech = [
    `${label}. ${isHigh ? 'Sommet' : 'Creux'} à ${spokenPrice(price)}, précédent à ${spokenPrice(previous)}.`,
    `Signal de ${reversal}.`,
    `${closing} ${beyond} ${spokenPrice(confirmation)}.`,
    `Invalidation ${back} ${spokenPrice(invalidation)}.`,
  ].join(' ');
  const english = `Fail to make a new ${isHigh ? 'high' : 'low'}`;
  const lines: CueLine[] = [
    {
      price: previous,
      label: `${isHigh ? 'Plus haut' : 'Plus bas'} précédent`,
      color: earlierColor,
    },
    {
      price,
      label: `Échec du ${isHigh ? 'sommet' : 'creux'}`,
      color: direction > 0 ? riseColor : fallColor,
    },
    {
      price: confirmation,
      label: confirmed ? 'Confirmation clôturée' : 'Confirmation à franchir',
      color: triggerColor,
    },
  ];
  // The signature takes in the confirmation state and both levels, so the same failure gets a new
  // one when it is confirmed or when a level moves.
  return {
    key,
    text: `${title} · ${english} · ${confirmed ? 'cassure confirmée' : 'confirmation en attente'}`,
    visual: visualCue(row, title, { candle: bar, fitLevels: true, summary: [speech], lines }),
    direction,
    speech,
    kind: 'structure',
    audioSection: 'swingFailure',
    time,
    signature: [row.key, key, time, confirmed, confirmation, invalidation].join(':'),
    argument: { factors: ['structure'], frame: row.key },
  };
}

/** The swings of a unit that failed to exceed the one before them, while the price hasn't passed that one. */
export function failedExtremeChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row?.structureFailures) return [];
  return activeFailedExtremes(row.structureFailures, row.reference).map(signal =>
    failedExtremeChoice(row, signal),
  );
}

const strengthNames = { weak: 'faible', moderate: 'modérée', strong: 'forte' } as const;

/** The words that differ between a new high and a new low. */
const sideWords = {
  high: {
    landmark: 'plus haut',
    reversal: 'baissier',
    exhaustion: 'haussier',
    shift: 'baissière',
    beyond: 'sous',
    recovery: 'Rejet',
    reclaim: 'Retour sous le sommet précédent',
  },
  low: {
    landmark: 'plus bas',
    reversal: 'haussier',
    exhaustion: 'baissier',
    shift: 'haussière',
    beyond: 'au-dessus de',
    recovery: 'Rachat',
    reclaim: 'Creux précédent repris',
  },
} as const;

const wordsOf = (side: number) => (side > 0 ? sideWords.high : sideWords.low);

/** The market answers the new extreme: a reversal is under way or done. */
const isAnswered = ({ phase, confirmed }: SwingBreakReading) => phase === 'watch' || confirmed;

/**
 * The order of the cases matters: a confirmed reversal wins over a pending one, and both win over
 * an unfinished candle. For a new high with its opposite edge at 100, both reversal texts name a
 * close "sous" 100.
 */
function breakState(signal: SwingBreakReading): string {
  const { side, phase, confirmed, provisional, oppositeEdge } = signal;
  const { reversal, exhaustion, shift, beyond } = wordsOf(side);
  const trigger = `${beyond} ${swingPrice(oppositeEdge)}`;
  if (confirmed) return `Changement de structure ${reversal} confirmé en clôture ${trigger}`;
  if (isAnswered(signal))
    return `Épuisement ${exhaustion} possible · Bascule ${shift} à confirmer par une clôture ${trigger}`;
  if (provisional) return 'En cours · Clôture à confirmer';
  return `Cassure ${phase === 'holding' ? 'maintenue' : 'non maintenue'} en clôture`;
}

/**
 * The signs are set here from the side: a new high passes its extension as it is and its recovery
 * negated, a new low does the reverse.
 */
function breakText(signal: SwingBreakReading, state: string): string {
  const { side, previous, extreme, extension, ratio, strength, recovered, reclaimed, provisional } = signal;
  const { landmark, recovery, reclaim } = wordsOf(side);
  const parts = [
    `Nouveau ${landmark} ${swingPrice(extreme)} vs ${swingPrice(previous)}`,
    swingBreakMove(side * extension, previous),
    `Force ${strengthNames[strength]} (${ratioFormat(ratio)}× l’amplitude moyenne)`,
  ];
  if (isAnswered(signal)) {
    parts.push(`${recovery} de ${swingBreakMove(-side * recovered, extreme)}`);
    if (reclaimed) parts.push(`${reclaim} ${provisional ? 'en cours' : 'en clôture'}`);
    else if (provisional) parts.push('Réaction en cours');
  }
  return [...parts, state].join(' · ');
}

/**
 * Follows the text in full sentences, but leaves out the ratio and the note of a running reaction,
 * and passes the recovery without a sign.
 */
function breakSpeech(signal: SwingBreakReading, state: string): string {
  const { side, previous, extreme, extension, strength, recovered, reclaimed, provisional } = signal;
  const { landmark, recovery, reclaim } = wordsOf(side);
  const sentences = [
    `Nouveau ${landmark} à ${spokenPrice(extreme)}.`,
    `Écart de ${spokenSwingMove(side * extension, previous, true)} sur le niveau précédent.`,
    `Force ${strengthNames[strength]}.`,
  ];
  if (isAnswered(signal)) {
    sentences.push(`${recovery} de ${spokenSwingMove(recovered, extreme)}.`);
    if (reclaimed) sentences.push(`${reclaim} ${provisional ? 'en cours de bougie' : 'en clôture'}.`);
  }
  // The separators inside the state become full stops, so a state of two parts is spoken as two
  // sentences.
  return [...sentences, `${state.replaceAll(' · ', '. ')}.`].join(' ');
}

/**
 * An unfinished candle has no direction, whatever its phase. A confirmed reversal points against
 * the break: a new high with side 1 gives -1. A break that holds keeps its side, and "watch" and
 * "unheld" give 0 without a confirmation.
 */
function breakDirection({ side, phase, confirmed, provisional }: SwingBreakReading): number {
  if (provisional) return 0;
  if (confirmed) return -side;
  return phase === 'holding' ? side : 0;
}

function swingBreakChoice(row: JournalRow, signal: SwingBreakReading): SwingChoice {
  const { side, phase, confirmed, provisional, previous, extreme, bar, oppositeEdge } = signal;
  const { landmark } = wordsOf(side);
  const state = breakState(signal);
  const text = breakText(signal, state);
  const speech = breakSpeech(signal, state);
  const lines: CueLine[] = [
    { price: previous, label: `Ancien ${landmark}`, color: earlierColor },
    { price: extreme, label: `Nouveau ${landmark}`, color: side > 0 ? riseColor : fallColor },
  ];
  if (isAnswered(signal)) {
    const label = `Seuil ${confirmed ? 'franchi' : 'à franchir'} en clôture`;
    lines.push({ price: oppositeEdge, label, color: triggerColor });
  }
  // The time is that of the reaction where there is one, while the signature keeps the time of the
  // bar, so a later reaction time alone doesn't make it new. A provisional or unheld break carries
  // no argument; a closed "watch" does, even at direction 0.
  return {
    key: side > 0 ? 'swing-break-high' : 'swing-break-low',
    text,
    visual: visualCue(row, text, { candle: bar, fitLevels: true, summary: [speech], lines }),
    direction: breakDirection(signal),
    speech,
    audioSection: 'swingBreaks',
    side,
    phase,
    time: signal.reactionTime ?? bar.time,
    signature: [row.key, side, bar.time, extreme, phase, provisional, signal.reclaimed].join(':'),
    argument: provisional || phase === 'unheld' ? undefined : structureArgument(row),
  };
}

/** The false breakouts of a unit, then its new highs and lows; a breach is told once. */
export function swingBreakChoices(row: JournalRow | undefined): readonly SwingChoice[] {
  if (!row) return [];
  const { rangeReentries = [], swingBreaks = [] } = row;
  // Drops a break when a reentry of the same row tells of the same breach; the reentries come
  // first in the result.
  const breaks = swingBreaks.filter(
    signal => !rangeReentries.some(reentry => sameReentryBreach(signal, reentry)),
  );
  return [
    ...rangeReentries.map(reentry => rangeReentryChoice(row, reentry)),
    ...breaks.map(signal => swingBreakChoice(row, signal)),
  ];
}

/**
 * Higher goes first. A reentry still forming, at 2.5, ranks above a watched break but below a
 * reversal.
 */
const priorities: Readonly<Record<SwingChoice['phase'], number>> = {
  reentry: 4,
  reversal: 3,
  'reentry-forming': 2.5,
  watch: 2,
  holding: 1,
  unheld: 0,
};

/** The most telling broken extreme of all units, and the best one of the other side. */
export function selectedSwingBreaks(rows: readonly JournalRow[]): readonly SwingChoice[] {
  // The time decides only between equal ranks, the newest first; a choice without a time counts as
  // 0.
  const choices = rows
    .flatMap(swingBreakChoices)
    .sort((a, b) => priorities[b.phase] - priorities[a.phase] || (b.time ?? 0) - (a.time ?? 0));
  const [best] = choices;
  // With no choices the callback never runs, so "best" isn't read while undefined, and the slice
  // gives an empty list.
  const other = choices.find(({ side }) => side !== best.side);
  return other ? [best, other] : choices.slice(0, 1);
}
