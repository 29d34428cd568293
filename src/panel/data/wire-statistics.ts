/*
 * Connects the two statistics dashboards, breakouts and averages, with the market on display and
 * the kept histories. Each select, each opening and each panel pass leads to one of two render
 * functions, which hand the current market and the chart's unit to a report. In a detached window
 * the breakout report draws what the main window sent, and its choices come from the address. The
 * menu, the opening buttons and the detach button are wired in the main window alone.
 */
import { frames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { createAverageReport } from '../../statistics/averages/average-report';
import { createBreakoutReport } from '../../statistics/breakout/breakout-report';
import { followHistory } from '../../statistics/history/followed-history';
import { createStatisticsHistory, type StatisticsHistory } from '../../statistics/history/history';
import { createHistoryMenu } from '../../statistics/history/history-menu';
import { createBreakoutView } from '../../tables-alerts/detached/breakout-snapshot';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The long histories that the trader gave for the statistics. */
    statisticsHistory?: StatisticsHistory;
  }
}

/** The choices of the breakout statistics by their name in the address of a window of their own. */
const breakoutChoices = {
  unite: 'unit',
  direction: 'direction',
  minutes: 'minutes',
  donnees: 'source',
  periode: 'period',
  mesure: 'measure',
};
/**
 * Each name completes an element id, such as average-stat-kind.
 */
const averageChoices = ['kind', 'length', 'unit', 'direction', 'source', 'period', 'measure'];

const select = (id: string) => $<HTMLSelectElement>(id)!;

/** Connects the statistics menu with the kept histories, the two dashboards and their window and PDF buttons. */
export function wireStatistics(panel: Panel): void {
  const { mode, displayMarket } = panel;
  // A window of its own has no chart, but it knows the unit that the last one had.
  let storedUnit = '5m';
  const chartUnit = () => panel.chart?.unitKey() ?? storedUnit;
  panel.settings.add({
    name: 'statistics unit',
    keys: ['chartFrame'],
    // A stored unit that frames doesn't list is ignored and the one before stays.
    restore({ chartFrame }) {
      storedUnit = frames.find(({ key }) => key === chartFrame)?.key ?? storedUnit;
    },
  });
  // The wait for the archive is handed over as a function, so it looks up nqArchive when called;
  // without an archive it resolves at once.
  const history = createStatisticsHistory(async () => panel.nqArchive?.waitForHistoricalNqArchive());
  panel.statisticsHistory = history;
  const { applyStatisticsHistory, archive } = createHistoryMenu(history);

  // Makes new options on each call: an element has one parent, so appending the same ones to the
  // second select would take them out of the first.
  const units = () => frames.map(({ key, label }) => new Option(label, key));
  select('breakout-unit').append(...units());
  select('average-stat-unit').append(...units());
  // renderBreakout is passed here before the report it calls exists, so it must not run until the
  // line below has finished.
  const breakoutView = createBreakoutView(displayMarket, renderBreakout);
  const drawBreakoutReport = createBreakoutReport({ history, archive, redraw: renderBreakout });
  const drawAverageCrossReport = createAverageReport({ history, archive, redraw: renderAverageStats });
  function renderBreakout(): void {
    drawBreakoutReport(mode.detached ? breakoutView.received() : displayMarket(), chartUnit());
  }
  function renderAverageStats(): void {
    drawAverageCrossReport(displayMarket(), chartUnit());
  }
  for (const name of Object.values(breakoutChoices))
    select(`breakout-${name}`).addEventListener('change', renderBreakout);
  for (const name of averageChoices)
    select(`average-stat-${name}`).addEventListener('change', renderAverageStats);

  panel.detachedViews?.set('breakout', {
    ...breakoutView,
    // Draws first and applies the kept histories afterwards, so the window isn't blank while they
    // load.
    start() {
      const chosen = new URLSearchParams(location.search);
      for (const [parameter, name] of Object.entries(breakoutChoices)) {
        const choice = select(`breakout-${name}`);
        // The chart's unit goes in first and stays unless the address names a valid one: with a
        // stored 15m, unite=2m leaves 15m when 2m isn't an option.
        if (name === 'unit') choice.value = chartUnit();
        const value = chosen.get(parameter);
        // Assigning a value that has no option would leave the select empty. A missing parameter
        // is null, matches no option and keeps the default.
        if ([...choice.options].some(option => option.value === value)) choice.value = value!;
      }
      $<HTMLDialogElement>('breakout-dialog')!.show();
      renderBreakout();
      void applyStatisticsHistory();
    },
  });
  if (mode.detached) return;
  for (const name of ['breakout', 'average-stat']) followHistory(select(`${name}-source`));

  const menu = $<HTMLDialogElement>('stat-menu-dialog')!;
  $('chart-open-stat-menu')!.addEventListener('click', () => {
    menu.showModal();
    void applyStatisticsHistory();
  });
  // The menu makes room before the dialog of the pressed button opens.
  menu.querySelector('.stat-menu-shortcuts')!.addEventListener(
    'click',
    ({ target }) => {
      // A click beside the buttons finds no match and leaves the menu open. Listening in the
      // capture phase puts this before the button's own listener, which opens the next dialog.
      if ((target as Element).closest('button[aria-controls]')) menu.close();
    },
    { capture: true },
  );

  const dashboards = [
    ['chart-open-breakout', 'breakout-dialog', 'breakout-unit', renderBreakout],
    ['chart-open-average-stats', 'average-stats-dialog', 'average-stat-unit', renderAverageStats],
  ] as const;
  for (const [opener, id, unit, draw] of dashboards) {
    const dialog = $<HTMLDialogElement>(id)!;
    $(opener)!.addEventListener('click', () => {
      // Setting a value from code fires no change event, so the drawing has to be called. Each
      // opening returns the dashboard to the chart's unit.
      select(unit).value = chartUnit();
      draw();
      dialog.showModal();
    });
    // A closed dialog costs nothing in a pass; its opening button draws it afresh.
    panel.pass?.add(passOrder.dialogs, id, () => {
      if (dialog.open) draw();
    });
  }

  if (mode.android) return;
  makeToolDetachable($<HTMLDialogElement>('average-stats-dialog')!, ['chart-open-average-stats']);
  const detach = $<HTMLButtonElement>('detach-breakout')!;
  detach.hidden = false;
  detach.addEventListener('click', async () => {
    // Turns the selects into the parameters that start() reads back, such as unite: '5s'.
    const choices = Object.entries(breakoutChoices).map(([parameter, name]) => [
      parameter,
      select(`breakout-${name}`).value,
    ]);
    // Off until the call has finished, so that a second click can't ask for the same window twice.
    detach.disabled = true;
    await panel.detachTable?.('breakout', Object.fromEntries(choices));
    detach.disabled = false;
  });
}
