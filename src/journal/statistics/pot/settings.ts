import type { StoredSettings } from '../../../shell/settings';
import { potFrames, potHorizons } from './horizons';

/** The choices of the POT panel as they are stored. */
export interface PotSettings {
  enabled: boolean;
  frame: string;
  /** Value of a horizon. */
  horizon: string;
  side: 1 | -1;
  /** Ticks between two levels of the ladder; empty for automatic. */
  spacing: string;
  showChart: boolean;
}

/** The choices of a trader who changed nothing. */
const potDefaults: Readonly<PotSettings> = {
  enabled: false,
  frame: '5m',
  horizon: '5',
  side: 1,
  spacing: '',
  showChart: true,
};

/** The ticks between two levels; nothing for automatic. */
export function readSpacing(text: unknown): number | undefined {
  return typeof text === 'string' && /^\d+$/.test(text) && Number(text) > 0 ? Number(text) : undefined;
}

/** Reads stored choices; each that isn't sound is left at its default. */
export function parsePotSettings(stored: unknown): PotSettings {
  const { enabled, frame, horizon, side, spacing, showChart } = (stored ?? {}) as StoredSettings;
  return {
    enabled: enabled === true,
    frame: potFrames.find(({ key }) => key === frame)?.key ?? potDefaults.frame,
    horizon: potHorizons.find(({ value }) => value === horizon)?.value ?? potDefaults.horizon,
    side: side === -1 ? -1 : 1,
    spacing: readSpacing(spacing) === undefined ? '' : String(spacing),
    showChart: showChart !== false,
  };
}
