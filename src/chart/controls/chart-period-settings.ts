import { medianDefaults, medianOverlay, normalizeMedianPeriod } from '../../market-time/indicators/median';
import {
  normalizeStochasticSettings,
  type StochasticSettings,
  stochasticDefaults,
  stochasticOverlay,
} from '../../market-time/indicators/stochastic';
import { indicatorFrames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import { isRecord } from '../../shell/values/records';
import { adxDefaults, adxOverlay, normalizeADXPeriod } from '../indicators/adx';
import { type OverlayStore, storedByUnit } from './overlays';
import { connectUnitFields, type UnitFieldsContext } from './unit-fields';

/** The stored setting of the periods. */
export const chartPeriodSettingsKey = 'chartPeriodIndicatorsV1';

/** How the ADX of a unit is worked out and drawn. */
export interface AdxSettings {
  period: number;
  /** The directional indicators are drawn too. */
  showDI: boolean;
}

/** The periods of the indicators by unit; a unit without an entry has the usual ones. */
export interface PeriodSettings {
  readonly median: Readonly<Record<string, { period: number }>>;
  readonly adx: Readonly<Record<string, AdxSettings>>;
  readonly stochastic: Readonly<Record<string, StochasticSettings>>;
}

/** The settings of a unit without one of its own. */
export const usualAdx: Readonly<AdxSettings> = { ...adxDefaults, showDI: true };

const isUnit = (key: string) => indicatorFrames.some(frame => frame.key === key);

function soundEntries<Entry>(saved: unknown, normalize: (entry: Record<string, unknown>) => Entry) {
  const entries = Object.entries(storedByUnit(saved, isRecord)).filter(([key]) => isUnit(key));
  return Object.fromEntries(entries.map(([key, entry]) => [key, normalize(entry)]));
}

/** The sound part of a stored value. */
export function normalizedPeriodSettings(saved: unknown): PeriodSettings {
  const { median, adx, stochastic } = (saved ?? {}) as Record<keyof PeriodSettings, unknown>;
  return {
    median: soundEntries(median, ({ period }) => ({ period: normalizeMedianPeriod(period) })),
    adx: soundEntries(adx, ({ period, showDI }) => ({
      period: normalizeADXPeriod(period),
      showDI: showDI !== false,
    })),
    stochastic: soundEntries(stochastic, entry => normalizeStochasticSettings(entry)),
  };
}

/** What the period settings need. */
export interface PeriodSettingsContext {
  store: Pick<OverlayStore, 'isChosen'>;
  /** The unit chosen in the menu. */
  unitKey(): string;
  save(changes: Record<string, unknown>): void;
  changed(): void;
}

/** Connects the fields with the periods of the median, the ADX and the stochastic of a unit. */
export function setupPeriodIndicatorSettings({ store, unitKey, save, changed }: PeriodSettingsContext) {
  const field = (id: string) => $<HTMLInputElement>(`chart-${id}`)!;
  let settings = normalizedPeriodSettings(undefined);
  let edited = false;

  /** Connects the fields of one family. Gives what shows the chosen unit in them. */
  function connect<Family extends keyof PeriodSettings>(
    family: Family,
    overlay: string,
    fields: Pick<UnitFieldsContext<PeriodSettings[Family][string]>, 'inputs' | 'usual' | 'sound'>,
  ): () => void {
    const section = $(`chart-${family}-settings`)!;
    const showFields = connectUnitFields<PeriodSettings[Family][string]>({
      ...fields,
      section,
      unitKey,
      read: key => settings[family][key] as PeriodSettings[Family][string] | undefined,
      choose(key, change) {
        if (!isUnit(key)) return;
        edited = true;
        const withUnit = (all: PeriodSettings): PeriodSettings => ({
          ...all,
          [family]: { ...all[family], [key]: change(all[family][key]) },
        });
        settings = withUnit(settings);
        save({ [chartPeriodSettingsKey]: (stored: unknown) => withUnit(normalizedPeriodSettings(stored)) });
        changed();
      },
    });
    return () => {
      section.hidden = !store.isChosen(unitKey(), overlay);
      showFields();
    };
  }

  const families = [
    connect('median', medianOverlay, {
      inputs: { period: field('median-period') },
      usual: medianDefaults,
      sound: ({ period }, before) => ({ period: normalizeMedianPeriod(period, before.period) }),
    }),
    connect('adx', adxOverlay, {
      inputs: { period: field('adx-period'), showDI: field('adx-di') },
      usual: usualAdx,
      sound: ({ period, showDI }, before) => ({
        period: normalizeADXPeriod(period, before.period),
        showDI,
      }),
    }),
    connect('stochastic', stochasticOverlay, {
      inputs: {
        period: field('stochastic-period'),
        smoothK: field('stochastic-smooth-k'),
        smoothD: field('stochastic-smooth-d'),
      },
      usual: stochasticDefaults,
      sound: normalizeStochasticSettings,
    }),
  ];
  const sync = () => families.forEach(show => void show());

  /** Takes over what is stored. */
  function take(saved: unknown): void {
    settings = normalizedPeriodSettings(saved);
  }

  return {
    /** The settings as they stand; another record after every change. */
    read: () => settings,
    sync,
    take,
    /** Brings back the stored settings, unless the trader was quicker. */
    restore(saved: unknown): void {
      if (!edited) take(saved);
    },
  };
}
