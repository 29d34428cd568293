/*
 * Runs the volatility dialog, from its form to the drawn result. `draw` reads the filters, clears
 * the view, and either refuses the selection or starts a run; the run computes a summary from the
 * chart in place or from a history through `runAnalysis`, then writes the status and shows the
 * tables. The import form works beside it and shares `knowsHistory`, which steers its failure
 * message and the opening of the file options.
 */
import type { MarketState } from '../../feeds/types';
import { whole } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { runAnalysis } from '../analysis/analysis';
import { createImportForm, type ImportedHistory } from '../history/import-form';
import type { StatisticsRecord } from '../history/record';
import { chartName, chartVolatilityRows, readChartMinutes, readChartSeconds } from '../minutes/chart-minutes';
import { importWayOut } from '../minutes/yearly-archive';
import { horizons } from '../selection/choices';
import { setupStatisticsFilters } from '../selection/filters';
import {
  createDashboardRun,
  type MarketDashboard,
  type MarketDashboardContext,
  type Run,
  selectionRefusal,
} from '../selection/run';
import type { Selection } from '../selection/selection';
import { storedMinutes } from '../selection/stored-minutes';
import { minuteVolatilityStats } from './candle-volatility';
import { volatilityStats } from './hourly-volatility';
import type { VolatilitySummary } from './ranges';
import { createVolatilityView, describeVolatility } from './volatility-view';

const noData = 'Aucune donnée disponible pour cette sélection.';

async function chartVolatility(
  state: MarketState | undefined,
  selection: Selection,
): Promise<VolatilitySummary> {
  const { width, duration, filters } = selection;
  if (width)
    return minuteVolatilityStats(selection, visit =>
      width < 1 ? readChartSeconds(state, duration, visit) : readChartMinutes(state, visit, width),
    );
  // A daily bar has no hours to filter.
  const rows = chartVolatilityRows(state, Date.now(), horizons.has(duration), !filters.hour?.size);
  return volatilityStats(rows, selection);
}

/** Without a history there are only the packed years of minutes. */
function volatilityOfHistory(
  record: StatisticsRecord | undefined,
  selection: Selection,
  { signal, say }: Run,
) {
  // Hourly rows can serve widths of 60 and more, or no width at all. A width of 15 needs minutes,
  // while 120 does not.
  const needsMinutes = (selection.width ?? 60) < 60;
  if (!needsMinutes && !record) throw new Error(`${noData} ${importWayOut}`);
  // A record may hold its hourly rows without the file. That is enough for whole hours, but
  // minutes can be read only from the file.
  if (needsMinutes && record && !record.file)
    throw new Error('Réimporte ton fichier OHLC pour accéder aux unités en minutes.');
  const { minutes, progress } = storedMinutes(record);
  // The first check above guarantees a record whenever minutes are not needed, which is what makes
  // `record!` hold.
  const input = needsMinutes ? minutes : { rows: record!.rows };
  const report = (reached: number) => say(progress(reached));
  return runAnalysis<VolatilitySummary>({ type: 'volatility', input, selection }, report, signal);
}

/**
 * Absent parts become false or 0, and `filter(Boolean)` removes them: with 0 ignored lines, that
 * sentence disappears instead of announcing zero.
 */
function describeImport({ name, rows, valid, ignored }: ImportedHistory, kept: boolean): string {
  return [
    `${name} · ${rows[0]?.[0]} au ${rows.at(-1)?.[0]} · ${counted(valid, 'bougie lue')}.`,
    ignored && `${whole(ignored)} ligne(s) ignorée(s).`,
    !kept && 'Utilisable pour cette session. L’enregistrement local a échoué.',
  ]
    .filter(Boolean)
    .join(' ');
}

/** Connects the dialog "Analyse de la volatilité H–L". */
export function setupVolatility({ history, getState }: MarketDashboardContext): MarketDashboard {
  const dialog = $('volatility-dialog')!;
  const form = $('volatility-form')!;
  const source = $<HTMLSelectElement>('volatility-source')!;
  const fileOptions = $<HTMLDetailsElement>('volatility-file-options')!;
  const importButton = $<HTMLButtonElement>('volatility-import')!;
  const filters = setupStatisticsFilters('volatility', $('volatility-settings-selection')!);
  const runs = createDashboardRun(
    dialog,
    $('volatility-status')!,
    'Impossible de charger les données de volatilité.',
  );
  const view = createVolatilityView();
  // True once a file history has been found or imported. A lookup for the file source can set it
  // back to false.
  let knowsHistory = false;

  // For the file source a missing record is an error. For other sources it is passed on as
  // undefined, which `volatilityOfHistory` accepts when minutes are needed.
  async function chosenHistory({ wait }: Run): Promise<StatisticsRecord | undefined> {
    const record = await wait(history.statisticsHistory({ source: source.value }));
    if (source.value !== 'file') return record;
    knowsHistory = Boolean(record);
    if (!record) throw new Error('Choisis un fichier TXT ou CSV de bougies OHLC.');
    return record;
  }

  async function analyse(selection: Selection, run: Run): Promise<[name: string, VolatilitySummary]> {
    if (source.value === 'chart') {
      // The state is read once, so the name and the figures describe the same chart.
      const state = getState();
      return [chartName(state), await chartVolatility(state, selection)];
    }
    const record = await chosenHistory(run);
    return [record?.name ?? 'NQ historique ajusté', await volatilityOfHistory(record, selection, run)];
  }

  function draw(): void {
    fileOptions.hidden = source.value !== 'file';
    const selection = filters.read();
    // Clearing comes before the refusal check, so a refused selection does not leave the previous
    // result under the new settings.
    view.clear();
    const refusal = selectionRefusal(selection, source.value);
    if (refusal) {
      runs.refuse(refusal);
      return;
    }
    void runs.start(async run => {
      run.say('Analyse des données…');
      const [name, summary] = await run.wait(analyse(selection, run));
      run.say(summary.total ? describeVolatility(name, summary) : noData);
      // With no counted period the view stays cleared and the status carries the message alone.
      if (summary.total) view.show(summary, selection);
    });
  }

  const importer = createImportForm(history, {
    file: $<HTMLInputElement>('volatility-file')!,
    zone: $<HTMLSelectElement>('volatility-file-zone')!,
    button: importButton,
    status: $('volatility-import-status')!,
    noFile: 'Choisis d’abord le fichier TXT ou CSV extrait.',
    progress: (name, percent) => `Lecture de ${name} · ${percent} %`,
    done: describeImport,
    // Evaluated when an import fails, so it promises the earlier file only if one is known at that
    // moment.
    failed: reason => (knowsHistory ? `${reason} Le fichier précédent reste disponible.` : reason),
    cancelled: 'Importation interrompue.',
  });
  importButton.addEventListener('click', async () => {
    // A failed or cancelled import must not reset the flag: an earlier history may still be there.
    if (await importer.start()) knowsHistory = true;
  });
  dialog.addEventListener('close', importer.cancel);
  source.addEventListener('change', () => {
    // Opens the import options for someone who picks the file source before a file is known;
    // afterwards they keep the state the user left.
    if (source.value === 'file' && !knowsHistory) fileOptions.open = true;
  });
  form.addEventListener('change', draw);
  form.addEventListener('submit', draw);
  $('volatility-reset')!.addEventListener('click', () => {
    filters.reset();
    // A value set by script fires no change event by itself, so the redraw is asked for here.
    draw();
  });
  // The export reads the tables, so they must be whole before its own listener runs.
  dialog.querySelector('.dashboard-pdf-export')!.addEventListener('click', view.complete, { capture: true });
  // Opening runs the analysis again, so the result follows the chart and the settings as they are
  // then.
  return { open: draw };
}
