import type { MacroHorizon } from '../../calendar-macro/model/horizons';

/** The three analyses that are blended, in the order of every list. */
export const globalBlockLabels = { technical: 'Technique', fundamental: 'Fondamentaux', macro: 'Macro éco' };

/** One of the blended analyses. */
export type BlockKey = keyof typeof globalBlockLabels;

/** How much each analysis counts on one horizon. */
export interface GlobalProfile {
  key: string;
  label: string;
  weights: Record<BlockKey, number>;
  /** The technical units with their weights in per cent; "cont-N" is a moving window of N minutes. */
  units: [key: string, weight: number][];
  macro: MacroHorizon;
  /** The age of the last quote at which the units count half. */
  freshMinutes: number;
}

function profile(
  key: string,
  label: string,
  [technical, fundamental, macro]: number[],
  units: Record<string, number>,
  freshMinutes: number,
): GlobalProfile {
  return {
    key,
    label,
    weights: { technical, fundamental, macro },
    units: Object.entries(units),
    macro: key === 'long' || key === 'medium' ? key : 'short',
    freshMinutes,
  };
}

/** The horizons, in the order of their tabs. */
export const globalProfiles: readonly GlobalProfile[] = [
  profile('long', 'Long terme', [20, 45, 35], { month: 45, week: 35, '1d': 20 }, 10_080),
  profile('medium', 'Moyen terme', [30, 40, 30], { week: 40, '1d': 40, 'cont-240': 20 }, 4320),
  profile('daily', 'Daily', [50, 25, 25], { '1d': 60, 'cont-240': 25, 'cont-120': 15 }, 1440),
  profile('4h', '4 heures continu', [60, 20, 20], { 'cont-240': 60, '1d': 30, week: 10 }, 240),
  profile('2h', '2 heures continu', [65, 15, 20], { 'cont-120': 60, 'cont-240': 30, '1d': 10 }, 120),
  profile('1h', '1 heure', [70, 10, 20], { 'cont-60': 60, 'cont-120': 30, 'cont-240': 10 }, 60),
  profile('30m', '30 mins continu', [75, 10, 15], { 'cont-30': 60, 'cont-60': 30, 'cont-120': 10 }, 30),
  profile('15m', '15 minutes continu', [80, 5, 15], { 'cont-15': 60, 'cont-30': 30, 'cont-60': 10 }, 15),
  profile('5m', '5 minutes continu', [85, 5, 10], { 'cont-5': 60, 'cont-15': 30, 'cont-30': 10 }, 5),
];

/** The profile of this key; the daily one for anything else. */
export const globalProfile = (key: unknown): GlobalProfile =>
  globalProfiles.find(one => one.key === key) ?? globalProfile('daily');

/** On the long horizons the companies' accounts count alone, and the technical block isn't required. */
export const isStructural = ({ macro }: GlobalProfile): boolean => macro !== 'short';

/** The weights of the fundamental flip within a profile; the trader's own apply to its tab only. */
export const flipWeightsOf = (of: GlobalProfile) =>
  isStructural(of)
    ? { fundamentals: 100, earnings: 0, analysts: 0, news: 0, reports: 0 }
    : { fundamentals: 70, earnings: 20, analysts: 10, news: 0, reports: 0 };
