/*
 * Connects the form of the historical volume view to its analysis. `render` reads the filters,
 * hides the old results, and then refuses the selection or starts a run. Chart volumes are
 * computed in place by `chartVolume`, while stored histories go through `runAnalysis` with their
 * minutes. The import form has its own status line and is cancelled when the dialog closes.
 */
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { runAnalysis } from '../analysis/analysis';
import { createImportForm } from '../history/import-form';
import { chartName, readChartMinutes, readChartSeconds } from '../minutes/chart-minutes';
import { sessionLength } from '../minutes/session-minutes';
import { horizons } from '../selection/choices';
import { setupStatisticsFilters } from '../selection/filters';
import {
  createDashboardRun,
  type MarketDashboardContext,
  type Run,
  selectionRefusal,
} from '../selection/run';
import type { Selection } from '../selection/selection';
import { storedMinutes } from '../selection/stored-minutes';
import { historicalVolumeStats, volumesOf } from './historical-volume';
import { createVolumeView, describeVolume } from './history-view';
import type { VolumeHistoryResult } from './volume-tally';

/** The volumes of the shown market's closed candles; a trailing window takes closed sessions only. */
export function chartVolume(
  state: MarketState | undefined,
  selection: Selection,
): Promise<VolumeHistoryResult> {
  // A trailing window overrides any width with a full session. Otherwise the chosen width applies,
  // or 1 minute when there is none, and a width below 1 reads seconds.
  const width = horizons.has(selection.duration) ? sessionLength : (selection.width ?? 1);
  return historicalVolumeStats(selection, visit =>
    width < 1
      ? readChartSeconds(state, selection.duration, volumesOf(visit))
      : readChartMinutes(state, volumesOf(visit), width),
  );
}

/** Connects the view "Analyse historique du volume". */
export function setupHistoricalVolume(dialog: HTMLElement, { history, getState }: MarketDashboardContext) {
  const part = <Kind extends HTMLElement>(key: string) => $<Kind>(`volume-history-${key}`)!;
  const source = part<HTMLSelectElement>('source');
  const file = part<HTMLInputElement>('file');
  const zone = part<HTMLSelectElement>('zone');
  const filters = setupStatisticsFilters('volume-history', part('selection'));
  const showVolume = createVolumeView();
  const runs = createDashboardRun(dialog, part('status'), 'Impossible de charger les volumes.');

  async function analyse(selection: Selection, run: Run): Promise<[name: string, VolumeHistoryResult]> {
    if (source.value === 'chart') {
      const state = getState();
      return [chartName(state), await chartVolume(state, selection)];
    }
    const record = await run.wait(history.statisticsHistory({ source: source.value }));
    // Volumes are summed from minutes, so a record without its file is not enough here. The other
    // sources may go on without a record; `storedMinutes` then receives undefined.
    if (source.value === 'file' && !record?.file)
      throw new Error('Importe le TXT ou CSV OHLCV pour analyser son volume.');
    const { minutes, progress } = storedMinutes(record);
    const report = (reached: number) => run.say(progress(reached));
    return [
      record?.name ?? 'NQ continu ajusté · 1 minute',
      await runAnalysis<VolumeHistoryResult>({ type: 'volume', minutes, selection }, report, run.signal),
    ];
  }

  function render(): void {
    const selection = filters.read();
    part('file-fields').hidden = source.value !== 'file';
    // Hidden before the refusal check and before the run, so old figures never stand beside new
    // settings. They return only when a result counts something.
    part('results').hidden = true;
    const refusal = selectionRefusal(selection, source.value);
    if (refusal) {
      runs.refuse(refusal);
      return;
    }
    void runs.start(async run => {
      run.say('Analyse du volume…');
      const [name, result] = await run.wait(analyse(selection, run));
      // The status is written even for an empty result, while the tables then stay hidden.
      run.say(describeVolume(name, result));
      if (result.total) showVolume(result, selection);
    });
  }

  const importer = createImportForm(history, {
    file,
    zone,
    button: part('import'),
    status: part('import-status'),
    noFile: 'Sélectionne le TXT ou CSV extrait de l’archive.',
    progress: (_, percent) => `Importation · ${percent} %`,
    // `kept` tells whether the import was stored; if not, the message says that the file lasts for
    // this session.
    done: ({ name }, kept) => (kept ? name : `${name} · Disponible pour cette session`),
  });
  part('import').addEventListener('click', () => void importer.start());
  dialog.addEventListener('close', importer.cancel);
  part('form').addEventListener('submit', render);
  part('form').addEventListener('change', ({ target }) => {
    // The file and its zone matter to the import alone, so changing them does not restart the
    // analysis. Nor does a change made while the panel is hidden.
    if (!part('panel').hidden && target !== file && target !== zone) render();
  });
  part('reset').addEventListener('click', () => {
    filters.reset();
    // Fields set by script raise no change event of their own, hence the explicit call.
    render();
  });
  // The caller decides when to render and when to cancel a run; nothing is analysed during setup.
  return { render, cancel: runs.cancel };
}
