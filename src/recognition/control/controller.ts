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
  request: SearchRequest;
}

const storedKeys = [
  'chartRecognitionSettings',
  'chartRecognitionEnabled',
  'chartRecognitionSidebarVisible',
  referenceKey,
];

/** The chart recognition of one page. */
export function setupChartRecognition(needs: RecognitionNeeds): ChartRecognition {
  const { storage, changed } = needs;
  const state = initialState();
  const comparison = createComparison(state, needs);
  /** What the trader chose in this window: a stored value that arrives later yields to it. */
  const chosen: Record<string, unknown> = {};

  function save(values: Record<string, unknown>): void {
    Object.assign(chosen, values);
    storage.set(values).catch(() => {});
    changed();
  }

  function restore(stored: Record<string, unknown>): void {
    const known = { ...stored, ...chosen };
    state.settings = readSettings(known.chartRecognitionSettings);
    state.enabled = known.chartRecognitionEnabled !== false;
    state.sidebarVisible = known.chartRecognitionSidebarVisible !== false;
    restoreFile(state, stored[referenceKey]);
    state.ready = true;
    changed();
  }

  function keepSettings(change: Partial<RecognitionSettings>): void {
    state.settings = { ...state.settings, ...change };
    save({ chartRecognitionSettings: state.settings });
  }

  function turnOn(): void {
    const { view, current, source, ready } = state;
    state.enabled = state.sidebarVisible = true;
    state.direction = comparison.shape().snapshot?.referenceDirection;
    const kept =
      view && stillValid(state, current, { market: view.state, frame: view.unitKey, now: view.now });
    if (kept) Object.assign(state, { attempted: true, status: kept.status });
    else {
      startOver(state);
      if (ready && (source === 'file' || view?.bars?.length)) comparison.search();
    }
    save({ chartRecognitionEnabled: true, chartRecognitionSidebarVisible: true });
  }

  function turnOff(): void {
    state.enabled = state.attempted = false;
    stopSearch(state);
    stopReading(state, 'Lecture annulée. La dernière référence mémorisée est conservée.');
    save({ chartRecognitionEnabled: false });
  }

  return {
    state,
    get enabled() {
      return state.enabled;
    },
    get settings() {
      return state.settings;
    },
    restored: storage.get(storedKeys).then(restore, () => restore({})),
    capture: comparison.capture,
    search: comparison.search,
    forecast: asked => (state.enabled && state.settings.draw ? chartProjection(state, asked) : undefined),
    scenarioSummary: asked => scenarioSummary(state, asked),
    audioSummary: asked => audioSummary(state, asked, comparison),
    setRecognitionEnabled: enabled => (enabled ? turnOn() : turnOff()),

    archiveChanged() {
      if (state.attempted || state.current)
        state.status = 'Archive NQ mise à jour. La prochaine comparaison utilisera les nouvelles données.';
      startOver(state);
      state.live = undefined;
      changed();
    },
    calculate(horizon) {
      state.source = 'chart';
      keepSettings({ horizon, draw: true });
      comparison.search();
    },
    choose(change) {
      keepSettings(change);
      const changesQuery = 'horizon' in change || 'length' in change || 'sameSession' in change;
      if (changesQuery && (state.settingsOpen || state.attempted)) comparison.search();
    },
    chooseSource(source) {
      state.source = source;
      dropResult(state);
      if (state.settingsOpen) comparison.search();
      changed();
    },
    setSidebarVisible(visible) {
      state.sidebarVisible = visible;
      save({ chartRecognitionSidebarVisible: visible });
    },
    setSettingsOpen(open) {
      state.settingsOpen = open;
      changed();
    },
    async importFile(file, zone) {
      if ((await importFile(state, { file, zone }, needs)) && state.settingsOpen) comparison.search();
    },
    cancelImport() {
      stopReading(state, 'Lecture annulée.');
      changed();
    },
  };
}
