import { recognitionLabels } from '../../journal/statistics/scenarios';
import { forecastHorizons } from '../search/query';
import type { RecognitionCategory } from '../search/types';

/** What the trader chose; each scenario says whether it takes part in the projection. */
export interface RecognitionSettings extends Record<RecognitionCategory, boolean> {
  /** Minutes of future. */
  horizon: number;
  /** Candles compared; 0 for those on screen. */
  length: number;
  sameSession: boolean;
  draw: boolean;
  sidebarFilter: RecognitionCategory | 'all';
}

/** The settings of a newcomer. */
export const defaultSettings: RecognitionSettings = {
  horizon: 10,
  length: 0,
  sameSession: true,
  draw: true,
  continuation: true,
  correction: true,
  reversal: true,
  neutral: true,
  sidebarFilter: 'all',
};

const choices: Partial<Record<string, readonly unknown[]>> = {
  horizon: forecastHorizons,
  length: [0, 20, 30, 60, 120],
  sidebarFilter: ['all', ...Object.keys(recognitionLabels)],
};

/** Stored settings; a field that holds anything but one of its choices keeps its default. */
export function readSettings(stored: unknown): RecognitionSettings {
  const sound = Object.entries(stored ?? {}).filter(
    ([name, value]) => name in defaultSettings && (choices[name] ?? [true, false]).includes(value),
  );
  return { ...defaultSettings, ...Object.fromEntries(sound) };
}
