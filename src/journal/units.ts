import { secondFrames } from '../market-time/time/frames';
import { sessions } from '../market-time/time/named-sessions';
import type { PassBias } from './pass/record';
import type { UnitWeights } from './types';

/** A unit of the journal. */
export interface CommentaryFrame {
  key: string;
  label: string;
  isShort: boolean;
  /** The unit with which its stretch is compared. */
  higher?: string;
}

/** The units that the journal analyses, in its order. */
export const commentaryFrames: readonly CommentaryFrame[] = [
  { key: 'week', label: 'Weekly', isShort: false },
  { key: '1d', label: 'Daily', isShort: false, higher: 'week' },
  { key: 'last-4h', label: '4 h continu', isShort: false, higher: '1d' },
  { key: 'last-2h', label: '2 h continu', isShort: false, higher: '1d' },
  { key: 'last-1h', label: '1 h continu', isShort: false, higher: 'last-4h' },
  { key: 'last-30m', label: '30 min continu', isShort: false, higher: 'last-2h' },
  { key: '15m', label: '15 min', isShort: true, higher: 'last-1h' },
  { key: '5m', label: '5 min', isShort: true, higher: 'last-1h' },
  { key: '1m', label: '1 min', isShort: true, higher: '5m' },
  ...secondFrames.map(({ key, label }) => ({ key, label, isShort: true, higher: '1m' })),
];

/** Keys of the units of some seconds. */
export const secondKeys: ReadonlySet<string> = new Set(secondFrames.map(({ key }) => key));

/** Names of the long units that are analysed only where a horizon or a comparison needs them. */
export const supplementalNames: Readonly<Record<string, string>> = {
  'last-168h': '1 semaine continu',
  'last-48h': '2 J continu',
  'last-24h': '1 J continu',
  'last-month': '1 mois continu',
  'last-2-weeks': '2 semaines continues',
  'two-weeks': '2 semaines',
  month: '1 mois',
};

/** Names of the horizons for which a trade's bias can be asked, in their order. */
export const horizonLabels: Readonly<Record<string, string>> = {
  ...Object.fromEntries(secondFrames.map(({ key, label }) => [key, label])),
  '1m': '1 min',
  '5m': '5 min',
  '15m': '15 min',
  '30m': '30 min',
  '1h': '1 h',
  '2h': '2 h',
  '4h': '4 h',
  '1d': '1 jour',
  week: '1 semaine',
};

const frameNames = new Map([
  ...commentaryFrames.map(({ key, label }) => [key, label] as const),
  // The past occurrences of a session are analysed like the bars of a unit.
  ...sessions.map(({ label }, index) => [`session:${index}`, label] as const),
]);

/** The name of a unit or a horizon; its key when it has none. */
export function frameName(key: string): string {
  return frameNames.get(key) ?? supplementalNames[key] ?? horizonLabels[key] ?? key;
}

/** The name of a unit as it is spoken: "5 minutes", "4 heures en continu". */
export function spokenFrame(label: string): string {
  if (label === 'Daily') return 'Journalier';
  if (label === 'Weekly') return 'Hebdomadaire';
  return label
    .replace(/(\d+) min\b/, (_, count) => `${count} minute${count === '1' ? '' : 's'}`)
    .replace(/(\d+) s\b/, '$1 secondes')
    .replace(/(\d+) h\b/, (_, count) => `${count} heure${count === '1' ? '' : 's'}`)
    .replace(/ continu$/, ' en continu');
}

/** The units that are read from the longest to the shortest. */
export const journalTopDownFrames: readonly string[] = [
  ...['1d', 'last-4h', 'last-2h', 'last-1h', 'last-30m', '15m', '5m', '1m'],
];

/** The ladder on which a unit is compared with the one below and the one above. */
export const confluenceFrames: readonly string[] = [
  ...['5s', '10s', '15s', '30s', '1m', '5m', '15m'],
  ...['last-30m', 'last-1h', 'last-2h', 'last-4h', '1d', 'week', 'last-month'],
];

/** The neighbours of the long units that have none on that ladder. */
export const rollingConfluenceFrames: Readonly<Record<string, readonly string[]>> = {
  'last-24h': ['last-4h', 'last-48h'],
  'last-48h': ['last-24h', 'last-168h'],
  'last-168h': ['last-48h', 'last-month'],
  'last-2-weeks': ['last-168h', 'last-month'],
  'two-weeks': ['week', 'month'],
  month: ['two-weeks', 'week'],
};

const chartKeys: Partial<Record<string, string>> = { '1w': 'week', '1mo': 'month' };

const secondHorizon = (key: string): UnitWeights => ({ [key]: 4, '1m': 3, '5m': 2, '15m': 1 });

/** The units of each horizon by rank. The first one is the horizon's own unit. */
export const outlookHorizons: Readonly<Record<string, UnitWeights>> = {
  '5s': secondHorizon('5s'),
  '10s': secondHorizon('10s'),
  '15s': secondHorizon('15s'),
  '30s': secondHorizon('30s'),
  '1m': { '1m': 4, '5m': 3, '15m': 2, 'last-30m': 1 },
  '5m': { '5m': 4, '1m': 3, '15m': 2, 'last-30m': 1 },
  '15m': { '15m': 4, '5m': 3, '1m': 1, 'last-30m': 2, 'last-1h': 1 },
  '30m': { 'last-30m': 4, '15m': 3, '5m': 1, 'last-1h': 2, 'last-2h': 1 },
  '1h': { 'last-1h': 4, 'last-30m': 3, '15m': 1, 'last-2h': 2, 'last-4h': 1 },
  '2h': { 'last-2h': 4, 'last-1h': 3, 'last-30m': 1, 'last-4h': 2, '1d': 1 },
  '4h': { 'last-4h': 4, 'last-2h': 3, 'last-1h': 1, '1d': 2, week: 1 },
  '1d': { '1d': 4, 'last-4h': 3, week: 2, 'last-2h': 1 },
  week: { week: 4, '1d': 3, 'last-4h': 2, 'last-2h': 1 },
  'last-24h': { 'last-24h': 4, 'last-4h': 3, 'last-2h': 2, 'last-1h': 1 },
  'last-48h': { 'last-48h': 4, '1d': 3, 'last-4h': 2, 'last-2h': 1 },
  'last-168h': { 'last-168h': 4, week: 3, '1d': 2, 'last-4h': 1 },
  'last-month': { 'last-month': 4, week: 3, '1d': 2, 'last-4h': 1 },
  'last-2-weeks': { 'last-2-weeks': 4, 'last-168h': 3, week: 2, '1d': 1 },
  'two-weeks': { 'two-weeks': 4, week: 3, '1d': 2, 'last-4h': 1 },
  month: { month: 4, 'two-weeks': 3, week: 2, '1d': 1 },
};

/** The horizon that a unit of the chart stands for. */
export function horizonForChartFrame(chartKey: string): string | undefined {
  const key = chartKeys[chartKey] ?? chartKey;
  if (key in outlookHorizons) return key;
  return Object.keys(outlookHorizons).find(horizon => Object.keys(outlookHorizons[horizon])[0] === key);
}

/** The unit that speaks for a pass without one of its own. */
export const usualUnit = '15m';

/** The unit whose past is studied: the main one, or in the general horizon the heaviest one that turns. */
export function studyUnit({ mainKey, plan }: PassBias): string {
  if (mainKey !== undefined) return mainKey;
  const [turning] = (plan.recap ?? [])
    .filter(({ row }) => row?.shortReversal?.active)
    .toSorted((a, b) => b.weight - a.weight);
  return turning?.key ?? usualUnit;
}
