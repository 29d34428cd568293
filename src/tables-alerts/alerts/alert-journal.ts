import type { AlertEntry, PinnedAlertHistory, ReplayAlertLog } from '../../feeds/alert-records';
import { perfectSmaLabels } from '../../market-time/indicators/average-trend';
import { chartPatterns } from '../../market-time/structure/patterns';
import { sessionClock } from '../../market-time/time/clock';
import { aggregateDayFrames, frames, rollingAlertFrames } from '../../market-time/time/frames';
import type { Frame } from '../../market-time/types';
import type { TimeframeChoice } from './timeframe-options';

/** The entries that any alert log keeps. */
export const alertLogLimit = 500;
/** The alerts of a composite rule, and the pinned alerts shown. */
export const pinnedAlertLimit = 10;

/** The type of the alerts of the trader's own rules. */
export const compositeAlertType = 'Alerte personnalisée';

/** The type of the alarms of a position in danger. No choice of the trader silences them. */
export const protectionAlertType = 'Position à vérifier';
/** The type of the alerts about important headlines. */
export const publishedNewsType = 'Nouvelle importante';
/** The type of the reminders before publications. */
export const publicationReminderType = 'Rappel de publication';

/** Every unit that raises alerts, under the label that its alerts carry. */
export const alertFrames: readonly Frame[] = [...frames, ...rollingAlertFrames, ...aggregateDayFrames];
/** The same units as a select offers them: their alerts are found by the label. */
export const alertFrameChoices: readonly TimeframeChoice[] = alertFrames.map(({ key, label, rolling }) => ({
  key,
  label,
  rolling,
  value: label,
}));

/** Older entries that stay beside the newest, because the trader was told of them. */
const toldLimit = 250;

/** What the trader is told once. A lively minute raises hundreds of alerts, which must not push it out of the log. */
const toldOnce = new Set<string | undefined>([publishedNewsType, publicationReminderType, 'TP/SL']);

/**
 * The entries, newest first, that a log keeps: the newest ones, and behind them older alerts that the trader asked for.
 * He looks for those long after their flash.
 */
export function keptAlerts(entries: AlertEntry[], isChosen: (entry: AlertEntry) => boolean): AlertEntry[] {
  if (entries.length <= alertLogLimit) return entries;
  const told = entries
    .slice(alertLogLimit)
    .filter(entry => toldOnce.has(entry.type) || isChosen(entry))
    .slice(0, toldLimit);
  return [...entries.slice(0, alertLogLimit), ...told];
}

/** Ends an alert's period once; tells whether it did. */
export function endAlertPeriod(entry: AlertEntry, time: number): boolean {
  if (entry.endTime !== undefined || !Number.isFinite(entry.time) || !(time >= entry.time && time < Infinity))
    return false;
  entry.endTime = time;
  return true;
}

/** The New York date and minute of a time: 2024-03-08T09:30. */
export function alertLocalMinute(time: number | undefined): string | undefined {
  if (time === undefined || !(Math.abs(time) <= 8.64e15)) return undefined;
  const { date, minute } = sessionClock(time);
  const part = (value: number) => String(value).padStart(2, '0');
  return `${date}T${part(Math.floor(minute / 60))}:${part(minute % 60)}`;
}

type Named = Pick<AlertEntry, 'type' | 'direction' | 'kind' | 'indicator'> & { name?: string };

/** The side that an alert speaks for. */
export function alertDirection({ type, name = '', direction }: Named): 'bull' | 'bear' | '' {
  if (direction === 'bull' || direction === 'bear') return direction;
  // The trader names his rules as he likes: an arrow in such a name says nothing.
  if (type === compositeAlertType) return '';
  const pattern = chartPatterns.find(known => known.name === name);
  if (pattern) return pattern.direction > 0 ? 'bull' : 'bear';
  if (name === perfectSmaLabels.up || name === 'Nouveau high' || /↑|\bbull\b/i.test(name)) return 'bull';
  if (name === perfectSmaLabels.down || name === 'Nouveau low' || /↓|\bbear\b/i.test(name)) return 'bear';
  return '';
}

/** How an alert is coloured. */
export function alertTone(entry: Named): 'bull' | 'bear' | 'neutral' | 'volatility' | '' {
  if (entry.type === publishedNewsType && entry.direction === 'neutral') return 'neutral';
  const direction = alertDirection(entry);
  if (direction) return direction;
  return entry.kind === 'volatility' || entry.name === 'Volatilité anormale' ? 'volatility' : '';
}

/** The indicator families by which alerts are filtered, with their labels. */
export const alertIndicators: readonly (readonly [key: string, label: string])[] = [
  ['sma', 'SMA'],
  ['ema', 'EMA'],
  ['rsi', 'RSI'],
  ['bollinger', 'Bollinger'],
  ['fibonacci', 'Fibonacci'],
  ['volume', 'Volume'],
  ['volatility', 'Volatilité'],
  ['patterns', 'Figures chartistes'],
  ['levels', 'Ouverture / Haut / Bas'],
  ['mode', 'Mode'],
  ['poc', 'POC'],
  ['vwap', 'VWAP'],
  ['fvg', 'FVG'],
  ['ifvg', 'IFVG'],
  ['blocks', 'Order Blocks'],
  ['structure', 'BOS / CHoCH'],
  ['liquidity', 'BSL / SSL / Liquidity Sweeps'],
  ['trend-lines', 'Lignes de tendance'],
  ['regression', 'Régression'],
  ['channel', 'Canal H/L'],
  ['support', 'Support / Résistance'],
  ['candlesticks', 'Chandeliers japonais'],
  ['targets', 'TP / SL'],
  ['news', 'Nouvelles importantes'],
  ['publications', 'Rappels de publication'],
  ['custom', 'Alertes conditionnelles'],
  ['other', 'Autres'],
];

const familyOfType: Record<string, string | undefined> = {
  [publishedNewsType]: 'news',
  [publicationReminderType]: 'publications',
  [compositeAlertType]: 'custom',
};

// The first text that fits decides, so "SMA 20 > 50 · Volume" would be an average.
const familyOfText: readonly (readonly [pattern: RegExp, family: string])[] = [
  [/tp\s*\/\s*sl/i, 'targets'],
  [/\bema\b/i, 'ema'],
  [/\bsma\b/i, 'sma'],
  [/\brsi\b/i, 'rsi'],
  [/bollinger/i, 'bollinger'],
  [/fibonacci/i, 'fibonacci'],
  [/volatilit[ée]/i, 'volatility'],
  [/\bvolume\b/i, 'volume'],
];

/** The indicator family of an alert. */
export function alertIndicator({ type = '', name = '', indicator }: Named): string {
  const ofType = familyOfType[type];
  if (ofType) return ofType;
  if (alertIndicators.some(([key]) => key === indicator)) return indicator!;
  if (name === perfectSmaLabels.up || name === perfectSmaLabels.down) return 'sma';
  const ofText = familyOfText.find(([pattern]) => pattern.test(`${type} ${name}`));
  if (ofText) return ofText[1];
  if (chartPatterns.some(pattern => pattern.name === name)) return 'patterns';
  return /\b(nouveau high|nouveau low|open|ouverture)\b/i.test(`${type} ${name}`) ? 'levels' : 'other';
}

/** Starts a pinned history without alerts. */
export function createPinnedAlertHistory(): PinnedAlertHistory {
  const rules = new Map<string, { entry: AlertEntry; order: number }[]>();
  let order = 0;
  return {
    add(entry) {
      const { ruleId } = entry;
      if (!ruleId) return;
      const known = rules.get(ruleId) ?? [];
      rules.set(ruleId, [{ entry, order: ++order }, ...known].slice(0, pinnedAlertLimit));
    },
    read(ruleIds) {
      const found = [...new Set(ruleIds)].flatMap(id => rules.get(id) ?? []);
      found.sort((a, b) => b.order - a.order);
      return found.slice(0, pinnedAlertLimit).map(({ entry }) => entry);
    },
    retain(ruleIds) {
      for (const id of rules.keys()) if (!ruleIds.has(id)) rules.delete(id);
    },
  };
}

/** The empty log of a new replay. */
export function createReplayAlertLog(): ReplayAlertLog {
  return { alerts: [], alertTotal: 0, alertDirty: true, conditionalAlerts: createPinnedAlertHistory() };
}
