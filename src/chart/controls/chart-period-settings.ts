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
  save(values: Record<string, unknown>): void;
  changed(): void;
}

/** Connects the fields with the periods of the median, the ADX and the stochastic of a unit. */
export function setupPeriodIndicatorSettings({ store, unitKey, save, changed }: PeriodSettingsContext) {
  const field = (id: string) => $<HTMLInputElement>(`chart-${id}`)!;
  const medianPeriod = field('median-period');
  const adxPeriod = field('adx-period');
  const adxDI = field('adx-di');
  const stochasticFields = {
    period: field('stochastic-period'),
    smoothK: field('stochastic-smooth-k'),
    smoothD: field('stochastic-smooth-d'),
  };
  let settings = normalizedPeriodSettings(undefined);
  let edited = false;

  function sync(): void {
    const key = unitKey();
    for (const [family, overlay] of [
      ['median', medianOverlay],
      ['adx', adxOverlay],
      ['stochastic', stochasticOverlay],
    ])
      $(`chart-${family}-settings`)!.hidden = !store.isChosen(key, overlay);
    const { median, adx, stochastic } = settings;
    medianPeriod.value = String((median[key] ?? medianDefaults).period);
    const { period, showDI } = adx[key] ?? usualAdx;
    adxPeriod.value = String(period);
    adxDI.checked = showDI;
    const slow = stochastic[key] ?? stochasticDefaults;
    stochasticFields.period.value = String(slow.period);
    stochasticFields.smoothK.value = String(slow.smoothK);
    stochasticFields.smoothD.value = String(slow.smoothD);
  }

  /** Changes one family of the chosen unit; what isn't sound keeps its value. */
  function onChange<Family extends keyof PeriodSettings>(
    family: Family,
    read: (key: string) => PeriodSettings[Family][string],
  ): void {
    $(`chart-${family}-settings`)!.addEventListener('change', () => {
      const key = unitKey();
      if (!isUnit(key)) return;
      edited = true;
      settings = { ...settings, [family]: { ...settings[family], [key]: read(key) } };
      sync();
      save({ [chartPeriodSettingsKey]: settings });
      changed();
    });
  }
  onChange('median', key => ({
    period: normalizeMedianPeriod(medianPeriod.value, settings.median[key]?.period),
  }));
  onChange('adx', key => ({
    period: normalizeADXPeriod(adxPeriod.value, settings.adx[key]?.period),
    showDI: adxDI.checked,
  }));
  onChange('stochastic', key => {
    const { period, smoothK, smoothD } = stochasticFields;
    const typed = {
      period: period.valueAsNumber,
      smoothK: smoothK.valueAsNumber,
      smoothD: smoothD.valueAsNumber,
    };
    return normalizeStochasticSettings(typed, settings.stochastic[key]);
  });

  /** Takes over what another window has stored. */
  function follow(saved: unknown): void {
    const next = normalizedPeriodSettings(saved);
    if (JSON.stringify(next) === JSON.stringify(settings)) return;
    settings = next;
    sync();
    changed();
  }

  return {
    /** The settings as they stand; another record after every change. */
    read: () => settings,
    sync,
    follow,
    /** Brings back the stored settings, unless the trader was quicker. */
    restore(saved: unknown): void {
      if (!edited) follow(saved);
    },
  };
}
