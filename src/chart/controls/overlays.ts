import { indicatorFrames } from '../../market-time/time/frames';
import { defaultDayKinds } from '../chart-data';
import type { OverlayChoice } from '../types';
import { type OverlayKind, overlayKinds } from './overlay-kinds';

/** The regression line is stored apart from the other overlays. */
export const regressionOverlay = 'Régression';

const dayKey = '1d';

/** What the chart draws until the trader chooses. */
export const defaultChartOverlays: Readonly<OverlayChoice> = { [dayKey]: [...defaultDayKinds] };

/** The stored settings that say which overlays are drawn, older ones included. */
export const overlaySettings = [
  'chartOverlays',
  'chartRegressions',
  'chartLevelOptionsSaved',
  'chartIndicatorsByUnit',
  'chartPoc',
  'chartVwap',
  'chartFvg',
  'chartIfvg',
];

/** The indicator unit of a chart unit: those of a replay have other keys. */
export function overlayUnit(chartKey: string): string {
  return { '1w': 'week', '1mo': 'month', '1s': '5s' }[chartKey] ?? chartKey;
}

/** A stored record by unit, without the entries that `isSound` refuses. */
export function storedByUnit<Entry>(
  stored: unknown,
  isSound: (entry: unknown) => entry is Entry,
): Record<string, Entry> {
  if (!stored || typeof stored !== 'object') return {};
  return Object.fromEntries(
    Object.entries(stored).filter((entry): entry is [string, Entry] => isSound(entry[1])),
  );
}

/** Tells a stored list of texts from anything else. */
export const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(text => typeof text === 'string');

/** What is stored of the overlays; the units without an entry have the usual ones. */
const overlaysOf = (stored: unknown): OverlayChoice => ({
  ...defaultChartOverlays,
  ...storedByUnit(stored, isTextList),
});

/**
 * The stored choice, brought to today's form. The single switches of the past become overlays of one unit, once:
 * `carriedOver` says that this has to be stored. `configuredKey` is the unit to which the gap switches belonged.
 */
export function migrateOverlays(
  stored: Readonly<Record<string, unknown>>,
  configuredKey: string,
): { overlays: OverlayChoice; carriedOver: boolean } {
  const overlays = overlaysOf(stored.chartOverlays);
  const add = (key: string, kinds: readonly string[]) => {
    overlays[key] = [...new Set([...(overlays[key] ?? []), ...kinds])];
  };
  const hasSwitches = stored.chartIndicatorsByUnit !== true;
  if (hasSwitches) {
    if (stored.chartPoc === true) add(dayKey, ['POC']);
    if (stored.chartVwap === true) add(dayKey, ['VWAP']);
    if (stored.chartFvg === true) add(configuredKey, ['FVG']);
    if (stored.chartIfvg === true) add(configuredKey, ['IFVG']);
  }
  // Such a list dates from before the levels of the day could be switched off.
  const lacksLevels = stored.chartLevelOptionsSaved !== true;
  if (lacksLevels) add(dayKey, defaultDayKinds);
  return { overlays, carriedOver: hasSwitches || lacksLevels };
}

/** The overlays with one more or one less on a unit, in the order of the menus. */
function withOverlay(
  overlays: OverlayChoice,
  key: string,
  kind: OverlayKind,
  chosen: boolean,
): OverlayChoice {
  const isIn = (other: OverlayKind) => (other === kind ? chosen : overlays[key]?.includes(other));
  return { ...overlays, [key]: overlayKinds.filter(other => other !== regressionOverlay && isIn(other)) };
}

/** The units with a regression line after one more or one less, in the order of the table. */
const withRegression = (units: readonly string[], key: string, chosen: boolean): readonly string[] =>
  indicatorFrames.map(frame => frame.key).filter(unit => (unit === key ? chosen : units.includes(unit)));

const regressionsOf = (stored: unknown): readonly string[] => (isTextList(stored) ? stored : []);

/** What the chart draws for each unit. The boxes of the page show it and change it here. */
export interface OverlayStore {
  /** Without the regression lines. Another record after every change. */
  readonly overlays: OverlayChoice;
  /** Keys of the units with a regression line. */
  readonly regressions: readonly string[];
  isChosen(key: string, kind: string): boolean;
  choose(key: string, kind: OverlayKind, chosen: boolean): void;
  restore(stored: Readonly<Record<string, unknown>>, configuredKey: string): void;
  /** Takes over what another window has stored. */
  follow(stored: Readonly<Record<string, unknown>>): void;
}

/** The defaults until the stored choice is there; `changed` runs after each change of the trader. */
export function createOverlayStore(calls: {
  save(changes: Record<string, unknown>): void;
  changed(key: string, kind: OverlayKind, chosen: boolean): void;
}): OverlayStore {
  let overlays: OverlayChoice = defaultChartOverlays;
  let regressions: readonly string[] = [];

  const isChosen = (key: string, kind: string) =>
    kind === regressionOverlay ? regressions.includes(key) : (overlays[key]?.includes(kind) ?? false);

  return {
    get overlays() {
      return overlays;
    },
    get regressions() {
      return regressions;
    },
    isChosen,

    choose(key, kind, chosen) {
      if (isChosen(key, kind) === chosen) return;
      if (kind === regressionOverlay) {
        regressions = withRegression(regressions, key, chosen);
        calls.save({
          chartRegressions: (stored: unknown) => withRegression(regressionsOf(stored), key, chosen),
        });
      } else {
        overlays = withOverlay(overlays, key, kind, chosen);
        calls.save({
          chartOverlays: (stored: unknown) => withOverlay(overlaysOf(stored), key, kind, chosen),
          chartLevelOptionsSaved: true,
        });
      }
      calls.changed(key, kind, chosen);
    },

    restore(stored, configuredKey) {
      const migrated = migrateOverlays(stored, configuredKey);
      ({ overlays } = migrated);
      regressions = regressionsOf(stored.chartRegressions);
      if (migrated.carriedOver)
        calls.save({
          chartOverlays: (chartOverlays: unknown) =>
            migrateOverlays({ ...stored, chartOverlays }, configuredKey).overlays,
          chartIndicatorsByUnit: true,
          chartLevelOptionsSaved: true,
        });
    },

    follow({ chartOverlays, chartRegressions }) {
      overlays = overlaysOf(chartOverlays);
      regressions = regressionsOf(chartRegressions);
    },
  };
}
