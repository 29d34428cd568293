/*
 * Runs the performance dialog: each change of a filter reads the controls again, empties the
 * tables and starts a new calculation. Periods of seconds come straight from the candles of the
 * chart, while longer ones wait for hourly rows, which also feed the week and year calendars. Both
 * ways end in `showPeriods`, which fills the table and the distribution and hands back the status
 * text. Opening the dialog is simply a first `render`.
 */
import { secondFrames } from '../../market-time/time/frames';
import { whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { importPlace } from '../history/import-place';
import type { StatisticsRecord } from '../history/record';
import { createLongTable } from '../long-table';
import { chartName, chartVolatilityRows } from '../minutes/chart-minutes';
import { importWayOut } from '../minutes/yearly-archive';
import {
  createDashboardRun,
  datesRefusal,
  type MarketDashboard,
  type MarketDashboardContext,
  secondsRefusal,
} from '../selection/run';
import { calendarResults } from './calendar';
import {
  marketPerformance,
  type PerformanceRow,
  performanceDays,
  performancePeriods,
  secondPerformance,
} from './periods';
import { calendarRow, drawPerformanceDistribution, periodRow } from './tables';

/**
 * The select type is a default that suffices where only `value`, `disabled` or `hidden` is used;
 * the dialog needs its own type.
 */
const part = <Kind extends HTMLElement = HTMLSelectElement>(name: string) => $<Kind>(`performance-${name}`)!;

const noData = 'Aucune donnée pour cette période.';

/** The hours of the chosen source. Without any, the failure says what to import. */
async function sourceHours(
  { history, getState }: MarketDashboardContext,
  source: string,
): Promise<Pick<StatisticsRecord, 'name' | 'rows'>> {
  // The chart needs no import, so this source never reaches the failure below.
  if (source === 'chart')
    return { name: chartName(getState()), rows: chartVolatilityRows(getState(), Date.now(), true) };
  const record = await history.statisticsHistory({ source });
  if (record) return record;
  throw new Error(
    source === 'file'
      ? `Importe d’abord un fichier OHLC dans ${importPlace()} → Données pour les statistiques.`
      : `${noData} ${importWayOut}`,
  );
}

/** Connects "Perfo Stat": how far the market moved over each period. */
export function setupPerformance(context: MarketDashboardContext): MarketDashboard {
  const dialog = part<HTMLDialogElement>('dialog');
  const runs = createDashboardRun(
    dialog,
    part('status'),
    'Impossible de charger les données de performance.',
  );
  // The order of the names must match the destructuring on the next line.
  const tables = ['results', 'weeks', 'years'].map(name => createLongTable(part(name)));
  const [results, weeks, years] = tables;

  // Without rows it returns before drawing, and the distribution stays hidden as `render` left it.
  function showPeriods(name: string, rows: readonly PerformanceRow[]): string {
    if (!rows.length) return noData;
    results.show(rows, periodRow);
    drawPerformanceDistribution(rows);
    part('distribution').hidden = false;
    return `${name} · ${whole(rows.length)} période(s)`;
  }

  function render(): void {
    const [source, period, mode, from, to] = ['source', 'period', 'mode', 'from', 'to'].map(
      name => part(name).value,
    );
    // Undefined for a day or more, so this one value decides between the two ways of calculating.
    const seconds = secondFrames.find(({ key }) => key === period)?.size;
    // A candle of seconds has no rolling form and fills no calendar, so both controls give way.
    part('mode').disabled = part('calendars').hidden = Boolean(seconds);
    part('distribution').hidden = true;
    // Clearing comes before the check of the dates, so refused dates don't leave earlier results
    // on view.
    for (const table of tables) table.clear();
    const wrongDates = datesRefusal(from, to);
    if (wrongDates) {
      runs.refuse(wrongDates);
      return;
    }
    void runs.start(async ({ say, wait }) => {
      say('Calcul des performances…');
      if (seconds) {
        const state = context.getState();
        // The size is in seconds and becomes a fraction of a minute: 30 gives 0.5.
        const refusal = secondsRefusal(seconds / 60, source);
        say(refusal || showPeriods(chartName(state), secondPerformance(state, period, from, to)));
        return;
      }
      const { name, rows } = await wait(sourceHours(context, source));
      // The calendars depend on the dates but not on the chosen period or mode, and are filled
      // even if no period ends within the dates.
      const calendar = calendarResults(performanceDays(rows), from, to);
      weeks.show(calendar.weeks, calendarRow);
      years.show(calendar.years, calendarRow);
      say(showPeriods(name, marketPerformance(rows, period, mode === 'rolling', from, to)));
    });
  }

  part('period').replaceChildren(
    ...secondFrames.map(({ key, label }) => new Option(label, key)),
    ...[...performancePeriods].map(([key, { label }]) => new Option(label, key)),
  );
  // A select can only take a value it has an option for, so this follows the filling.
  part('period').value = 'day';
  part('filters').addEventListener('change', render);
  part('filters').addEventListener('submit', event => {
    event.preventDefault();
    render();
  });
  // The export reads the tables, so they must be whole before its own listener runs.
  const completeTables = () => {
    for (const table of tables) table.complete();
  };
  // Capturing listeners run ahead of ordinary ones on the same button, even when added later.
  dialog.querySelector('.dashboard-pdf-export')!.addEventListener('click', completeTables, { capture: true });
  return { open: render };
}
