/*
 * Builds the recognition of one page around a single mutable state object, which the comparison,
 * the file reading and the summaries all receive. Settings and the on/off switch are written to
 * shared storage values, and their callbacks bring the new value into the state and react to it.
 * Stored choices are read as soon as the object is set up, and the searches that settings and
 * switch start from here wait until that reading has ended. Results and progress land in the
 * state, and `changed` tells the page to paint again.
 */
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { sameJson } from '../../shell/values/same-json';
import type { RecognitionZone } from '../file/stamps';
import type { RecognitionForecast, RecognitionReport, RecognitionSummary } from '../forecast/types';
import { createComparison } from './comparison';
import { type FileSourceNeeds, importFile, referenceKey, restoreFile, stopReading } from './file-source';
import type { SearchRequest } from './run-search';
import { type RecognitionSettings, readSettings } from './settings';
import type { RecognitionView } from './snapshot';
import {
  type Asked,
  dropResult,
  initialState,
  type RecognitionState,
  startOver,
  stillValid,
  stopSearch,
} from './state';
import { audioSummary, chartProjection, scenarioSummary } from './summaries';

/** Compares the chart, or a file of candles, with the archive. It knows no element. */
export interface ChartRecognition {
  readonly state: Readonly<RecognitionState>;
  readonly enabled: boolean;
  readonly settings: RecognitionSettings;
  /** Settles once the stored choices are read. */
  readonly restored: Promise<void>;
  capture(view: RecognitionView): void;
  archiveChanged(): void;
  forecast(asked: Asked): RecognitionForecast | undefined;
  scenarioSummary(asked: Asked): RecognitionSummary | undefined;
  audioSummary(asked: Asked): RecognitionReport;

  search(): void;
  /** Searches the chart and draws the answer, whatever the source was. */
  calculate(horizon: number): void;
  choose(change: Partial<RecognitionSettings>): void;
  chooseSource(source: RecognitionState['source']): void;
  setRecognitionEnabled(enabled: boolean): void;
  setSidebarVisible(visible: boolean): void;
  setSettingsOpen(open: boolean): void;
  importFile(file: File, zone: RecognitionZone): Promise<void>;
  cancelImport(): void;
}

/** What the controller needs; `changed` is called after every change of its state. */
export interface RecognitionNeeds extends FileSourceNeeds {
  storage: StorageArea;
  request: SearchRequest;
}

/** What a search depends on. */
const queryFields = ['horizon', 'length', 'sameSession'] as const;
/**
 * Anything but a stored `false` counts as on, so a missing record gives true.
 */
const isOn = (stored: unknown) => stored !== false;

/** The chart recognition of one page. */
export function setupChartRecognition(needs: RecognitionNeeds): ChartRecognition {
  const { storage, changed } = needs;
  const state = initialState();
  const comparison = createComparison(state, needs);
  const settings = createSharedValue(storage, 'chartRecognitionSettings', readSettings, followSettings);
  const enabled = createSharedValue(storage, 'chartRecognitionEnabled', isOn, followSwitch);
  /** Each window keeps its own sidebar while it is open. */
  const sidebar = createSharedValue(storage, 'chartRecognitionSidebarVisible', isOn, () => {});

  /** Takes over the settings of all windows. */
  function followSettings(): void {
    const before = state.settings;
    // `calculate` writes the same values to the state before it stores them, so this comparison
    // stops a second search for a change that is already in force.
    if (sameJson(before, settings.value)) return;
    state.settings = settings.value;
    const changesQuery = queryFields.some(name => before[name] !== state.settings[name]);
    // A change of `draw`, `sidebarFilter` or a scenario only repaints. A change of horizon from 10
    // to another value searches again, but only if the panel is open or a search was already
    // attempted, and not before the stored values are read.
    if (state.ready && changesQuery && (state.settingsOpen || state.attempted)) comparison.search();
    changed();
  }

  function followSwitch(): void {
    if (enabled.value === state.enabled) return;
    if (enabled.value) turnOn();
    else turnOff();
    changed();
  }

  function showSidebar(visible: boolean): void {
    // Set here at once, because the sidebar's callback is empty and would not bring the value into
    // the state.
    state.sidebarVisible = visible;
    void sidebar.change(() => visible);
  }

  async function restore(): Promise<void> {
    // `allSettled` lets one failed read pass without rejecting `restored` or holding back the
    // others. The first entry is the stored file.
    const [stored] = await Promise.allSettled([
      storage.get(referenceKey),
      ...[settings, enabled, sidebar].map(({ load }) => load()),
    ]);
    state.sidebarVisible = sidebar.value;
    if (stored.status === 'fulfilled') restoreFile(state, stored.value[referenceKey]);
    // Set after the file is restored, so that whoever sees `ready` also sees the imported
    // reference.
    state.ready = true;
    changed();
  }

  function turnOn(): void {
    const { view, current, source, ready } = state;
    state.enabled = true;
    // Must come before `stillValid`, which compares this direction with that of the result.
    // Without a snapshot it is undefined, and the trend then rules nothing out.
    state.direction = comparison.shape().snapshot?.referenceDirection;
    const kept =
      view && stillValid(state, current, { market: view.state, frame: view.unitKey, now: view.now });
    // `turnOff` cleared `attempted` but left the result in place, so a result that still holds is
    // shown again with its own closing words and no new search.
    if (kept) Object.assign(state, { attempted: true, status: kept.status });
    else {
      startOver(state);
      // A file can be searched without a view, whereas the chart needs at least one bar.
      if (ready && (source === 'file' || view?.bars?.length)) comparison.search();
    }
  }

  function turnOff(): void {
    state.enabled = state.attempted = false;
    // Ends the search but keeps `current`, which `turnOn` may take up again.
    stopSearch(state);
    stopReading(state, 'Lecture annulée. La dernière référence mémorisée est conservée.');
  }

  return {
    state,
    // Getters, because both fields are replaced in the state later and a plain copy would stay at
    // its first value.
    get enabled() {
      return state.enabled;
    },
    get settings() {
      return state.settings;
    },
    restored: restore(),
    capture: comparison.capture,
    search: comparison.search,
    forecast: asked => (state.enabled && state.settings.draw ? chartProjection(state, asked) : undefined),
    scenarioSummary: asked => scenarioSummary(state, asked),
    audioSummary: asked => audioSummary(state, asked, comparison),
    setRecognitionEnabled(wanted) {
      if (wanted) showSidebar(true);
      // `state.enabled` is left alone here: `followSwitch` needs to see the difference to run
      // `turnOn` or `turnOff`.
      void enabled.change(() => wanted);
    },

    archiveChanged() {
      if (state.attempted || state.current)
        state.status = 'Archive NQ mise à jour. La prochaine comparaison utilisera les nouvelles données.';
      startOver(state);
      // `startOver` drops only `current`. The chart result kept behind a file comes from the old
      // archive too, so it goes separately.
      state.live = undefined;
      changed();
    },
    calculate(horizon) {
      state.source = 'chart';
      // The horizon must be in the state before the search starts, since `runSearch` reads it from
      // there and storing is not awaited.
      state.settings = { ...state.settings, horizon, draw: true };
      void settings.change(before => ({ ...before, horizon, draw: true }));
      comparison.search();
    },
    choose: change => void settings.change(before => ({ ...before, ...change })),
    chooseSource(source) {
      state.source = source;
      // Leaves `live` alone, so the chart's result outlasts a switch to the file.
      dropResult(state);
      if (state.settingsOpen) comparison.search();
      changed();
    },
    setSidebarVisible(visible) {
      showSidebar(visible);
      changed();
    },
    setSettingsOpen(open) {
      state.settingsOpen = open;
      changed();
    },
    async importFile(file, zone) {
      // Calls the imported function, not this method. It gives false for a failed or replaced
      // read, and then no search starts.
      if ((await importFile(state, { file, zone }, needs)) && state.settingsOpen) comparison.search();
    },
    cancelImport() {
      stopReading(state, 'Lecture annulée.');
      changed();
    },
  };
}
