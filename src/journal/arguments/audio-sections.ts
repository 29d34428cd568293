/*
 * Defines the sections of the report that a trader can filter and finds the section of any spoken
 * part. The menu groups are flattened once, at load, into a map that yields the list of keys,
 * answers which sections are realtime and checks keys that come from outside. The lookup goes from
 * the most explicit hint of a part to the vaguest, through tables of exact names, then prefixes,
 * then the contents of its picture.
 */
import type { VisualCue } from '../types';
import type { VoicePart } from './types';

/** One kind of analysis that the trader may leave out of the reading. Its key is stored: it never changes. */
export interface AudioSection {
  /**
   * The lookup tables below name sections by this key, so a key added or changed there must also
   * exist in the menu.
   */
  key: string;
  label: string;
  /** Also announced in real time. */
  realtime?: true;
}

/** The sections of the report as the filter menu shows them. */
export const journalAudioGroups: readonly { title: string; sections: readonly AudioSection[] }[] = [
  {
    title: 'Rapport et trade',
    sections: [
      { key: 'setup', label: 'Qualification du setup A / B / C', realtime: true },
      { key: 'trend', label: 'Analyse des unités du Daily à l’intraday', realtime: true },
      { key: 'trade', label: 'Idée de trade, durée, TP, SL et nombre de contrats', realtime: true },
      { key: 'risk', label: 'Taille de position et détail du risque / VaR' },
      { key: 'session', label: 'Session et statistiques horaires', realtime: true },
      { key: 'regime', label: 'Rupture du régime prix-volume', realtime: true },
      { key: 'entry', label: 'Analyse de l’entrée et des moyennes rapides' },
      { key: 'levels', label: 'Supports, résistances et niveaux TP / SL' },
      { key: 'conclusion', label: 'Consensus du Journal' },
      { key: 'closing', label: 'Décision finale · Long, Short ou Attendre' },
    ],
  },
  {
    title: 'Bougies et indicateurs',
    sections: [
      { key: 'candles', label: 'Bougies, séquences et retournements récents', realtime: true },
      { key: 'candlestick', label: 'Figures de chandeliers' },
      { key: 'averages', label: 'SMA / EMA et alignements', realtime: true },
      { key: 'regression', label: 'Régression linéaire' },
      { key: 'fibonacci', label: 'Fibonacci' },
      { key: 'vwap', label: 'VWAP', realtime: true },
      { key: 'rsi', label: 'RSI et divergences', realtime: true },
      { key: 'bollinger', label: 'Bandes de Bollinger' },
      { key: 'stretch', label: 'Survente et écarts extrêmes' },
      { key: 'elliott', label: 'Vagues d’Elliott' },
      { key: 'squeeze', label: 'TTM Squeeze', realtime: true },
      { key: 'volatility', label: 'Volatilité' },
      { key: 'volume', label: 'Volume', realtime: true },
    ],
  },
  {
    title: 'Structure et zones',
    sections: [
      { key: 'swingFailure', label: 'Échec de nouveau plus haut / plus bas' },
      { key: 'swingBreaks', label: 'Nouveaux plus hauts / plus bas et rachats', realtime: true },
      { key: 'structure', label: 'Structure HH / HL / LH / LL', realtime: true },
      { key: 'trendLines', label: 'Lignes de tendance', realtime: true },
      { key: 'patterns', label: 'Figures chartistes', realtime: true },
      { key: 'range', label: 'Position et bornes du range', realtime: true },
      { key: 'retest', label: 'Break & Retest', realtime: true },
      { key: 'bos', label: 'BOS · cassure de structure', realtime: true },
      { key: 'choch', label: 'CHoCH · changement de caractère', realtime: true },
      { key: 'liquidity', label: 'Balayages de liquidité', realtime: true },
      { key: 'fvg', label: 'FVG' },
      { key: 'ifvg', label: 'IFVG' },
      { key: 'orderBlock', label: 'Order Blocks · rachat / revente', realtime: true },
    ],
  },
  {
    title: 'Marchés et prévisions',
    sections: [
      { key: 'confluence', label: 'Confluence entre unités' },
      { key: 'intermarket', label: 'Corrélations et leaders du Nasdaq-100' },
      { key: 'macro', label: 'VIX et Dollar Index' },
      { key: 'news', label: 'Nouvelles et alertes économiques', realtime: true },
      { key: 'recognition', label: 'Chart Recognition · prévision du graphique' },
      { key: 'forecast', label: 'POT · probabilité de toucher un prix', realtime: true },
    ],
  },
];

/**
 * Keys must be unique across all groups: a second section with the same key would replace the
 * first in this map. Insertion order is kept, which gives the exported list the order of the menu.
 */
const sections = new Map(
  journalAudioGroups.flatMap(group => group.sections.map(section => [section.key, section] as const)),
);

/** The keys of all sections, in the order of the menu. */
export const journalAudioSections: readonly string[] = [...sections.keys()];

/** Whether a way of reading offers a section; the silent one offers all. */
export function journalSectionInMode(key: string, mode?: 'audio' | 'arguments' | 'realtime'): boolean {
  // An unknown key has no section here and is refused, as is a section without the flag, such as
  // `risk`.
  if (mode === 'realtime') return sections.get(key)?.realtime === true;
  // Here the key is not checked against the menu: `macro` is refused for `audio`, and anything
  // else passes.
  return mode !== 'audio' || key !== 'macro';
}

/**
 * Exact live keys, several of which may share a section, as the three session ones do. These
 * values are returned without a check against the menu, so a misspelt one would yield a section
 * that no filter knows.
 */
const sectionsByLiveKey = new Map([
  ['setup-qualification', 'setup'],
  ['voiceFastAverageEntry', 'entry'],
  ['selected-trend', 'trend'],
  ['voiceLevelAnalysis', 'levels'],
  ['trade-call', 'trade'],
  ['voiceFormingCandle', 'candles'],
  ['conclusion', 'conclusion'],
  ['voiceCandleSequence', 'candles'],
  ['recognition-conclusion', 'recognition'],
  ['voiceRecent', 'candles'],
  ['future-outlook', 'forecast'],
  ['voiceFibonacci', 'fibonacci'],
  ['closing-trade', 'closing'],
  ['voiceFoundation', 'averages'],
  ['voiceForecast', 'forecast'],
  ['voiceVwap', 'vwap'],
  ['voiceSizing', 'risk'],
  ['voiceOrderBlock', 'orderBlock'],
  ['voiceSession', 'session'],
  ['voiceMacroMarkets', 'macro'],
  ['voiceSessionBias', 'session'],
  ['voiceSwingFailure', 'swingFailure'],
  ['voiceSessionOdds', 'session'],
  ['voiceSwingBreakHigh', 'swingBreaks'],
  ['voiceRegime', 'regime'],
  ['voiceSwingBreakLow', 'swingBreaks'],
  ['voicePositionContext', 'trade'],
]);

/**
 * Matching is case-sensitive, hence both `SMA` and `sma`. A kind that already equals a section
 * key, such as `vwap`, needs no entry, because the lookup tries the kind as a section key right
 * after this table.
 */
const sectionsByKind = new Map([
  ['candle', 'candles'],
  ['candle-sequence', 'candles'],
  ['reversal', 'candles'],
  ['failure-high', 'swingFailure'],
  ['failure-low', 'swingFailure'],
  ['candlestick', 'candlestick'],
  ['averages', 'averages'],
  ['SMA', 'averages'],
  ['EMA', 'averages'],
  ['sma', 'averages'],
  ['ema', 'averages'],
  ['pattern', 'patterns'],
  ['trends', 'trendLines'],
  ['squeeze-risk', 'squeeze'],
  ['BOS', 'bos'],
  ['CHoCH', 'choch'],
  ['Liquidity Sweeps', 'liquidity'],
  ['sweep', 'liquidity'],
  ['FVG', 'fvg'],
  ['IFVG', 'ifvg'],
  ['regime-shift', 'regime'],
]);

/**
 * For names that carry a variable ending: `distance:20` belongs to `averages`. The first matching
 * prefix wins, so a longer prefix would have to stand before a shorter one that it begins with.
 * `block:` does not cover `block-reaction:`, which therefore has its own row.
 */
const sectionsByPrefix = [
  ['block:', 'orderBlock'],
  ['block-reaction:', 'orderBlock'],
  ['rsi', 'rsi'],
  ['stretch:', 'stretch'],
  ['distance:', 'averages'],
  ['perfect:', 'averages'],
  ['open-test:', 'session'],
  ['candlestick:', 'candlestick'],
] as const;

/**
 * Returns undefined for a key that the menu lacks, so that the `??` chain below moves on to its
 * next hint.
 */
const known = (key: string | undefined) => (key !== undefined && sections.has(key) ? key : undefined);

/** The section of a picture by what it shows. */
function sectionOfCue(cue: VisualCue): string | undefined {
  // A cue can carry several overlays, and the first test that holds decides.
  if (cue.regression) return 'regression';
  if (cue.candlestick) return 'candlestick';
  if (cue.rsiDivergence) return 'rsi';
  if (cue.pattern) return 'patterns';
  // The length matters: a structure cue of a unit without swings still carries an empty list of
  // pivots, which must not count.
  if (cue.pivots?.length) return 'structure';
  if (cue.trends?.length) return 'trendLines';
  if (cue.averages?.length) return 'averages';
  if (cue.vwap) return 'vwap';
  // Candles come last because they often accompany another overlay: a cue with a candle and a
  // pattern belongs to `patterns`. A cue with price lines alone gives undefined.
  return cue.candle || cue.candles ? 'candles' : undefined;
}

/** The section that a part of the report belongs to. */
export function journalAudioSection({ audioSection, liveKey = '', kind, key, visual }: VoicePart): string {
  // The kind hides the key: when a kind is given but matches nothing, the key is not tried in its
  // place.
  const type = kind ?? key ?? '';
  // The order is the rule: an explicit section wins if the menu has it, then the live key, then
  // the kind or key, then the picture. With `report:vwap:5` as live key, the second piece `vwap`
  // is a known section and ends the search; with an unknown second piece the search goes on to the
  // kind. The last fallback gives every part a section, so a part that nothing identifies is
  // filtered together with `trend`.
  return (
    known(audioSection) ??
    sectionsByLiveKey.get(liveKey) ??
    (liveKey.startsWith('report:') ? known(liveKey.split(':')[1]) : undefined) ??
    sectionsByKind.get(type) ??
    known(type) ??
    sectionsByPrefix.find(([prefix]) => type.startsWith(prefix))?.[1] ??
    (typeof visual === 'object' ? sectionOfCue(visual) : undefined) ??
    'trend'
  );
}
