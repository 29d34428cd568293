/*
 * Turns the levels of a trade and a pullback reading into spoken cues, each with a French text, a
 * signature and a drawing for the chart. Both cue functions give undefined when there is no
 * reading, collect their sentences for joinSentences and reuse the text as the summary of the
 * visual. A missing number takes two ways: figure speaks it as "indisponible", while averages and
 * trade levels without a finite price are left out of the drawing.
 */
import { minute } from '../../../market-time/time/clock';
import { whole } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import type { SpokenCue } from '../../arguments/spoken-forms';
import { journalPercent, journalPercentNumber } from '../../formats';
import type { FastAverageEntryReading, TouchFrequency, TradeLevelProjection } from '../../trade/types';
import type { CueAverage, CueLine } from '../../types';
import { joinSentences } from './subject';

const entryColor = '#e9f1fb';
const triggerColor = '#9ad9ff';
const levelColors = { target: '#80ddb0', stop: '#ffa0ad' } as const;

/**
 * False for undefined, NaN and both infinities, so the callers need no separate check; zero counts
 * as known.
 */
const isKnown = (value: number | undefined): value is number => Number.isFinite(value);
const figure = (value: number | undefined) => (isKnown(value) ? journalPercentNumber(value) : 'indisponible');

/** Averages as lines that the chart names. */
export function averagePriceLines(averages: readonly CueAverage[]): readonly CueLine[] {
  // Filtering comes first, so an average that has no price yet gives no line instead of one at
  // NaN.
  return averages
    .filter(({ price }) => isKnown(price))
    .map(({ family, length, price }) => ({
      label: `${family} ${length}`,
      price,
      color: family === 'EMA' ? '#ccb5ff' : '#ffdc8c',
    }));
}

function touchText(name: 'TP' | 'SL', touch: TouchFrequency | undefined): string | undefined {
  // A frequency of 0 is still told, since only a missing or non-finite one silences the sentence.
  if (!touch || !isKnown(touch.frequency)) return undefined;
  const { frequency, n, lower, upper } = touch;
  return `Touche du ${name} observée : ${journalPercent(frequency)} sur ${whole(n)} cas, intervalle Wilson 95 % de ${journalPercent(lower)} à ${journalPercent(upper)}.`;
}

function volatilitySentences({ volatility, ready }: TradeLevelProjection): (string | undefined)[] {
  // Without usable volatility a ready projection stays silent about it; one that is not ready
  // gives the reason, as it may explain why there are no levels.
  if (!volatility?.available) return [ready ? undefined : volatility?.reason];
  const { n, probTouchTP, probTouchSL } = volatility;
  // Only the first entry of each touch list is spoken, even if the projection holds more levels.
  return [
    `${n} fenêtres historiques complètes sans chevauchement, normalisées par l’ATR connu au départ.`,
    touchText('TP', probTouchTP?.[0]),
    touchText('SL', probTouchSL?.[0]),
    'Ces fréquences de touche sont distinctes du TP atteint avant le SL ; elles ne sont pas des probabilités calibrées pour le prochain trade.',
  ];
}

function outcomeText(projection: TradeLevelProjection): string {
  // An empty reason also falls back to the general sentence, because of || instead of ??.
  if (!projection.ready) return projection.reason || 'Aucun couple SL/TP admissible pour ce scénario.';
  const { entry, stop, target, basis } = projection;
  return `Entrée de référence ${figure(entry)}. SL ${figure(stop)}. TP ${figure(target)}. Ratio rendement risque ${figure(basis.actualRewardRisk)}.`;
}

/** Tells how the stop and the targets of a trade were placed. */
export function adaptiveLevelsCue(
  projection: TradeLevelProjection | undefined,
  frame: string,
): SpokenCue | undefined {
  if (!projection) return undefined;
  const { horizonMs, atr, side, wick, volatility, basis, ready } = projection;
  // Both are in milliseconds: a horizon of 1 800 000 is told as 30 minutes.
  const horizon = isKnown(horizonMs) ? `${figure(horizonMs / minute)} minutes` : 'horizon indisponible';
  // Parts that do not apply stay in the list as false or undefined. The wick is told only with a
  // finite anchor, which is named as a low for side 1 and as a high otherwise.
  const text = joinSentences([
    `Placement SL et TP sur ${horizon}.`,
    isKnown(atr) && `ATR Wilder 14 : ${figure(atr)} points sur l’unité ${frame}.`,
    wick &&
      isKnown(wick.anchor) &&
      `${counted(wick.count, 'bougie clôturée récente')} : ${side === 1 ? 'plus bas' : 'plus haut'} de référence ${figure(wick.anchor)}, buffer ${figure(wick.bufferPoints)} points.`,
    outcomeText(projection),
    basis?.description,
    ...volatilitySentences(projection),
  ]);
  // Levels are read only once the projection is ready; until then nothing is drawn, even if the
  // entry is known.
  const lines: CueLine[] = ready
    ? [
        { label: 'Entrée de référence', price: projection.entry, color: entryColor },
        ...projection.levels.map(({ tag, price, kind }) => ({ label: tag, price, color: levelColors[kind] })),
      ]
    : [];
  // A projection that is not ready keeps its entry alone. The missing stop and target join as
  // empty places, as in "20000:::1800000", so the later fields keep their position in the
  // signature.
  const { entry, stop, target } = ready ? projection : { entry: projection.entry };
  // The signature is made of chosen fields and not of the text: a new ATR that moves no level
  // leaves it unchanged.
  return {
    text,
    signature: [entry, stop, target, horizonMs, wick?.lastTime, volatility?.n, basis?.method].join(':'),
    visual: {
      title: 'Placement SL / TP · ATR, mèches et volatilité',
      frame,
      summary: [text],
      fitLevels: true,
      lines: lines.filter(({ price }) => isKnown(price)),
    },
  };
}

const actions = new Map([
  [1, 'd’achat'],
  [-1, 'de vente'],
]);

/**
 * The title looks a state up here without a fallback, so a new state of the reading needs its name
 * in this table.
 */
const stateNames = {
  confirmed: 'rejet confirmé',
  approach: 'approche',
  extended: 'écart excessif',
  broken: 'zone invalidée',
  waiting: 'à confirmer',
  misaligned: 'alignement 20 en attente',
} as const;

/** Tells where a pullback on the fast averages stands. */
export function fastAverageEntryCue(
  analysis: FastAverageEntryReading | undefined,
  frame: string,
): SpokenCue | undefined {
  if (!analysis?.available) return undefined;
  const { side, state, speech, confirmedAt, bar, averages, trendAverages, candidate } = analysis;
  // Without a candidate both are undefined and leave empty places in the signature.
  const { triggerPrice, triggerReached } = candidate ?? {};
  const text = joinSentences([
    `Recherche ${actions.get(side) ?? 'd’entrée'} sur EMA et SMA 9 et 10, unité ${frame}.`,
    speech,
    'Ce contrôle de repli ne possède pas de taux de réussite historique propre calibré.',
  ]);
  const lines = averagePriceLines([...averages, ...trendAverages]);
  // Built even without a candidate, when it has no price; the choice of lines below then leaves it
  // out.
  const trigger = { label: 'Déclencheur conditionnel', price: triggerPrice!, color: triggerColor };
  // Reaching the trigger changes the signature even while state and price stay the same.
  return {
    text,
    signature: [state, side, confirmedAt, triggerPrice, triggerReached].join(':'),
    visual: {
      title: `${side === 1 ? 'LONG' : 'SHORT'} · Repli EMA/SMA 9–10 · ${stateNames[state]}`,
      frame,
      candle: bar,
      lines: candidate ? [...lines, trigger] : lines,
      fitLevels: true,
      summary: [text],
    },
  };
}
